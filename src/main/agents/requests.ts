import { agentsRequests } from "../../shared/agents/requests.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import { requestRows } from "../requestRows.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly agents?: Lazy<GroupService<typeof agentsRequests>>;
  }
}

export const agentsRows = requestRows(agentsRequests, "agents");
