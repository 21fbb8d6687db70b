/*
 * Binds the run requests to the lazily loaded service under `runs`, by method name alone since no
 * rows are passed.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { runsRequests } from "../../shared/runs/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopRunsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly runs?: Lazy<DesktopRunsService>;
  }
}

export const runsRows = requestRows(runsRequests, "runs");
