import type { Lazy } from "../../shared/async/lazy.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import { realtimeRequests } from "../../shared/realtime/requests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requestRows, requireService } from "../requestRows.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly realtime?: Lazy<GroupService<typeof realtimeRequests>>;
  }
}

export const realtimeRows = requestRows(realtimeRequests, (all: DesktopShellDependencies) =>
  requireService(all, "realtime"),
);
