/*
 * Turns the shared request tables for orchestrations and unsent edits into rows, each tied to a
 * service by name.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { orchestrationsRequests } from "../../shared/orchestrations/requests.ts";
import { unsentEditsRequests } from "../../shared/orchestrations/unsentEditsRequests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopOrchestrationService } from "./service.ts";
import type { UnsentEditsService } from "./unsentEdits.ts";

/**
 * Adds to the interface at type level only. The two property names are the same strings that
 * requestRows receives below, so renaming one means renaming both.
 */
declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly orchestrations?: Lazy<DesktopOrchestrationService>;
    readonly unsentEdits?: Lazy<UnsentEditsService>;
  }
}

export const orchestrationsRows = requestRows(orchestrationsRequests, "orchestrations");

export const unsentEditsRows = requestRows(unsentEditsRequests, "unsentEdits");
