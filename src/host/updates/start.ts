/*
 * Puts the update services on the host without loading their code, and later loads the updater in
 * a step of its own after the window.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { hostSupervision } from "../hostProgram/start.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbench } from "../workbench/start.ts";

export const updates: StartStep = {
  name: "updates",
  after: [hostSupervision, workbench],
  run(host) {
    // The updater and the preferences both go through this one value, so they belong to the same
    // set of updates.
    const all = lazy(async () => (await import("./updates.ts")).createDesktopUpdates(host));
    host.services.updater = lazy(async () => (await all.load()).updater);
    host.services.interruptedWork = async () =>
      (await import("./interruptedWork.ts")).readInterruptedWork(host);
    host.services.updatePreferences = lazy(async () => (await all.load()).scheduler);
  },
};

/** Checks go on whether or not a page asks for the state. */
export const updateSchedule: StartStep = {
  name: "update schedule",
  after: [updates],
  afterWindow: "calm",
  async run(host) {
    // Loading is enough here: it runs the creation of the updates. The result isn't needed.
    await host.services.updater?.load();
  },
  contain: (failure) => void recordDesktopError("DESKTOP_AUTO_UPDATE_CHECK_FAILED", failure),
};
