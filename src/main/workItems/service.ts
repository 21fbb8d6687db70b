/*
 * Joins the work item operations of the neighbouring modules into one object over a single core.
 * Grouped operations are built from the core and spread in, while single functions are bound to it
 * so that callers leave it out. If two groups shared a method name, the later one would win.
 */
import { workItemCollaboration } from "./collaboration/collaboration.ts";
import { loadMentionRoster } from "./collaboration/mentionRoster.ts";
import type { WorkItemsCore } from "./context.ts";
import { workItemDelegations } from "./delegations.ts";
import { workItemApprovals, workItemExecutions, workItemHumanRequests } from "./executions.ts";
import { workItemListings } from "./listings.ts";
import { loadResources } from "./resources.ts";
import { workItemStructure } from "./structure.ts";
import { updateWorkItem } from "./update.ts";

/** Keeps no state. Pages get records of the current workspace only, and never a token or a signed URL. */
export const createDesktopWorkItemsService = (core: WorkItemsCore) => ({
  ...workItemListings(core),
  ...workItemStructure(core),
  ...workItemDelegations(core),
  ...workItemExecutions(core),
  ...workItemApprovals(core),
  ...workItemHumanRequests(core),
  ...workItemCollaboration(core),
  loadResources: loadResources.bind(undefined, core),
  update: updateWorkItem.bind(undefined, core),
  loadMentionRoster: loadMentionRoster.bind(undefined, core),
});

/**
 * Derived from the factory, so it follows the groups without a second edit.
 */
export type DesktopWorkItemsService = ReturnType<typeof createDesktopWorkItemsService>;
