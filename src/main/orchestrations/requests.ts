import type { Lazy } from "../../shared/async/lazy.ts";
import { orchestrationsRequests } from "../../shared/orchestrations/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopOrchestrationService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly orchestrations?: Lazy<DesktopOrchestrationService>;
  }
}

export const orchestrationsRows = requestRows(orchestrationsRequests, "orchestrations");
