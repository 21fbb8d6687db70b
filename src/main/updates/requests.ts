/*
 * Maps the update requests to the updater, the scheduler and a lookup of interrupted work.
 * Reading, checking and downloading go straight to the updater, while new preferences take the way
 * through the scheduler.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { updatesRequests } from "../../shared/updates/requests.ts";
import type { InterruptedWork } from "../../shared/updates/types.ts";
import { requestRows, requireService, sessionIndependent } from "../requestRows.ts";
import type { DesktopUpdateScheduler } from "./scheduler.ts";
import type { DesktopUpdater } from "./updater.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly updater?: Lazy<DesktopUpdater>;
    readonly interruptedWork?: () => Promise<InterruptedWork>;
    /** Saves preferences and plans the automatic checks anew. */
    readonly updatePreferences?: Lazy<DesktopUpdateScheduler>;
  }
}

export const updatesRows = sessionIndependent(
  requestRows(updatesRequests, "updater", {
    state: (updater) => () => updater.snapshot(),
    configure: (_updater, { dependencies }) => {
      // `updater.configure` alone would neither save the preferences nor set the timer anew.
      const scheduler = requireService(dependencies, "updatePreferences");
      return async (preferences) => (await scheduler.load()).configure(preferences);
    },
    interruptedWork: (_updater, { dependencies }) => requireService(dependencies, "interruptedWork"),
    // No mode is passed, so checks and downloads asked for here count as interactive and show
    // their failures.
    check: (updater) => (channel) => updater.check(channel),
    download: (updater) => () => updater.download(),
  }),
);
