/*
 * Declares the companion and its memory as optional, lazily loaded services of the shell, and
 * builds the request rows that name them by those keys.
 */
import { companionMemoryRequests, digitalCompanionRequests } from "../../shared/digitalCompanion/requests.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { CompanionTodoAuthorization } from "../externalTodos/members.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import { requestRows } from "../requestRows.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    /**
     * Partial, because a companion may lack whole groups of operations; invoking one of those
     * fails with `IPC_CAPABILITY_UNAVAILABLE`.
     */
    readonly digitalCompanion?: Lazy<
      Partial<GroupService<typeof digitalCompanionRequests> & CompanionTodoAuthorization>
    >;
    readonly companionMemory?: Lazy<GroupService<typeof companionMemoryRequests>>;
  }
}

export const companionMemoryRows = requestRows(companionMemoryRequests, "companionMemory");
export const digitalCompanionRows = requestRows(digitalCompanionRequests, "digitalCompanion");
