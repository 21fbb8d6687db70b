/*
 * Adds the governance service to the shell's dependencies as an optional, lazy member, and builds
 * its request rows from the shared definitions.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { governanceRequests } from "../../shared/governance/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopGovernanceService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly governance?: Lazy<DesktopGovernanceService>;
  }
}

export const governanceRows = requestRows(governanceRequests, "governance");
