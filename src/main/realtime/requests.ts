/*
 * Adds the optional, lazily loaded realtime service to the desktop shell's dependencies and builds
 * the rows for its requests under the same key.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import { realtimeRequests } from "../../shared/realtime/requests.ts";
import { requestRows } from "../requestRows.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly realtime?: Lazy<GroupService<typeof realtimeRequests>>;
  }
}

export const realtimeRows = requestRows(realtimeRequests, "realtime");
