/*
 * Declares the tokens under which work item services are provided to the host and fetched from it.
 * Three of them carry lazy holders, so a consumer awaits load to get the service itself. The
 * implementations are imported as types, so using a token loads none of them.
 */
import type { WorkItemAttachmentsService } from "../../main/workItems/attachments/service.ts";
import type { WorkItemsCore } from "../../main/workItems/context.ts";
import type { DesktopWorkItemsService } from "../../main/workItems/service.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";

export const workItemsCore = serviceToken<Lazy<WorkItemsCore>>("DESKTOP_WORK_ITEMS_UNAVAILABLE");
export const workItemsService = serviceToken<Lazy<DesktopWorkItemsService>>("DESKTOP_WORK_ITEMS_UNAVAILABLE");
export const workItemAttachmentsService = serviceToken<Lazy<WorkItemAttachmentsService>>(
  "DESKTOP_WORK_ITEMS_UNAVAILABLE",
);

/** Provided by whoever caches a workspace's projects; called after each project write. */
export const projectsChanged = serviceToken<(workspaceId: string) => void>("DESKTOP_WORK_ITEMS_UNAVAILABLE");
