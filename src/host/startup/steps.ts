import { setImmediate as nextTurn } from "node:timers/promises";
import { graphics } from "./graphics.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { schemes } from "./schemes.ts";
import { startDesktop } from "./startDesktop.ts";
import { openWindow } from "./window.ts";

/** Their code is read once the browser has been started, which takes longer. */
const services: StartStep = {
  name: "services",
  async run(host) {
    await nextTurn();
    const { services: list } = await import("./services.ts");
    await startDesktop(host, list);
  },
};

/** Start-up, in its order: what decides whether and how there is a window, and then all else. */
export const steps: readonly StartStep[] = [graphics, schemes, openWindow, services];
