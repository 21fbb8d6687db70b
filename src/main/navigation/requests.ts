/*
 * Builds the navigation request rows and, by module augmentation, gives the shell's dependencies
 * an optional, lazily created navigation service.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { navigationRequests } from "../../shared/navigation/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopNavigationService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly navigation?: Lazy<DesktopNavigationService>;
  }
}

export const navigationRows = requestRows(navigationRequests, "navigation");
