import type { WorkItemsCore } from "../../main/workItems/context.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";

export const workItemsCore = serviceToken<Lazy<WorkItemsCore>>("DESKTOP_WORK_ITEMS_UNAVAILABLE");

/** Provided by whoever caches a workspace's projects; called after each project write. */
export const projectsChanged = serviceToken<(workspaceId: string) => void>("DESKTOP_WORK_ITEMS_UNAVAILABLE");
