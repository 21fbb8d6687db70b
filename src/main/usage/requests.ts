/*
 * Binds the shared usage request definitions to the `usage` dependency, which it adds to the shell
 * as an optional, lazily made service.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { usageRequests } from "../../shared/usage/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopUsageService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly usage?: Lazy<DesktopUsageService>;
  }
}

export const usageRows = requestRows(usageRequests, "usage");
