import { setImmediate as nextTurn } from "node:timers/promises";
import { graphics } from "./graphics.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { schemes } from "../network/schemes.ts";
import { installerGuard } from "../updates/previousInstall.ts";
import { startDesktop } from "./startDesktop.ts";
import { openWindow } from "./window.ts";

/** Steps whose code is loaded only after the browser, which takes longest, has been launched. */
const deferred = (name: string, load: () => Promise<{ steps: readonly StartStep[] }>): StartStep => ({
  name,
  async run(host) {
    await nextTurn();
    await startDesktop(host, (await load()).steps);
  },
});

/** Start-up, in order: what decides whether and how there is a window, and then everything else. */
export const steps: readonly StartStep[] = [
  installerGuard,
  graphics,
  schemes,
  openWindow,
  deferred("window set-up", () => import("./windowSetup.ts")),
  deferred("services", () => import("./services.ts")),
];
