/*
 * Builds the request rows for work items and adds their lazy service, which may be absent, to the
 * shell's dependencies.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { workItemsRequests } from "../../shared/workItems/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopWorkItemsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly workItems?: Lazy<DesktopWorkItemsService>;
  }
}

export const workItemsRows = requestRows(workItemsRequests, "workItems");
