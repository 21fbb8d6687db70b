/*
 * Adds an optional meetings service to the shell's dependencies and builds the rows that lead
 * requests to it.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import { meetingsRequests } from "../../shared/meetings/requests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requestRows } from "../requestRows.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly meetings?: Lazy<GroupService<typeof meetingsRequests>>;
  }
}

/**
 * A shell without the service still has the rows; looking the service up is what throws.
 */
function meetingsOf({ meetings }: DesktopShellDependencies) {
  if (!meetings) throw new Error("MEETING_UNAVAILABLE");
  return meetings;
}

export const meetingsRows = requestRows(meetingsRequests, meetingsOf);
