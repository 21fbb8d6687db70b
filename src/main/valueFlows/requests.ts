/*
 * Binds the shared value flow request definitions to the `valueFlows` dependency, which it adds to
 * the shell as an optional, lazily made service.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { valueFlowsRequests } from "../../shared/valueFlows/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopValueFlowService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly valueFlows?: Lazy<DesktopValueFlowService>;
  }
}

export const valueFlowsRows = requestRows(valueFlowsRequests, "valueFlows");
