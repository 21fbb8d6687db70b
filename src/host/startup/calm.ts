import { setTimeout as delay } from "node:timers/promises";
import type { StartStep } from "../lifecycle/host.ts";

/** After the workspace has been drawn, its first page loads what it shows. */
const FIRST_PAGE_MS = 500;
/** For a window that shows no workspace. */
const LATEST_MS = 4000;

/** Keeps the processor free for the window until it shows a workspace. */
export const calm: StartStep = {
  name: "calm",
  run(host) {
    const quit = Promise.withResolvers<void>();
    const shown = Promise.withResolvers<void>();
    host.quit.atOnce.push(() => quit.resolve());
    host.workspaceShown = () => void delay(FIRST_PAGE_MS, undefined, { ref: false }).then(shown.resolve);
    host.calm = Promise.race([shown.promise, quit.promise, delay(LATEST_MS, undefined, { ref: false })]);
  },
};
