/*
 * Ties the shared quick create requests to the service under the "quickCreate" key, and merges
 * that optional key into the shell's dependencies type.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { quickCreateRequests } from "../../shared/quickCreate/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopQuickCreateService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly quickCreate?: Lazy<DesktopQuickCreateService>;
  }
}

export const quickCreateRows = requestRows(quickCreateRequests, "quickCreate");
