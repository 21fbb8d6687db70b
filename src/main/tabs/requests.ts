/*
 * Adds the optional, lazy tabs service to the shell's dependencies and builds the rows that tie
 * the shared tab requests to it.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { tabsRequests } from "../../shared/tabs/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { AccountWorkspaceTabs } from "./accountTabs.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly tabs?: Lazy<AccountWorkspaceTabs>;
  }
}

export const tabsRows = requestRows(tabsRequests, "tabs");
