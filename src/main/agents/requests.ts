/*
 * Builds the request rows for `agents` and declares that name as an optional, lazily held service
 * among the shell's dependencies.
 */
import { agentsRequests } from "../../shared/agents/requests.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopAgentsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly agents?: Lazy<DesktopAgentsService>;
  }
}

export const agentsRows = requestRows(agentsRequests, "agents");
