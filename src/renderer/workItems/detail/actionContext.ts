/*
 * Defines what form actions receive from the detail page, and logs their failures in one format.
 * The context extends the bare target, so a helper that needs just the controller and the two ids
 * can take either.
 */
import type { WorkCollaborationSnapshot } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { Translate } from "@corvane/localization";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";

export interface DetailTarget {
  readonly controller: DesktopBridgeApi["workItems"];
  readonly workspaceId: string;
  readonly workItemId: string;
}

/** The page as a form action finds it. */
export interface ActionContext extends DetailTarget {
  readonly workspaceSlug: string;
  readonly t: Translate;
  /**
   * Undefined until the item has loaded, so an action has to allow for that.
   */
  readonly item: WorkItemDetail | undefined;
  readonly resources: WorkItemResources;
  readonly returnHref?: string | undefined;
  readonly showItem: (item: WorkItemDetail) => void;
  /**
   * Takes just the parts that changed.
   */
  readonly showResources: (change: Partial<WorkItemResources>) => void;
  readonly showCollaboration: (snapshot: WorkCollaborationSnapshot) => void;
  readonly onWorkItemsChanged?: (() => unknown) | undefined;
  readonly onExecutionAttentionChange?: (() => unknown) | undefined;
}

/**
 * Logs the failure's code with the ids instead of the failure itself. Details are spread last and
 * would replace a standard entry of the same name.
 */
export function reportFailure(
  code: string,
  failure: unknown,
  { workspaceId, workItemId }: DetailTarget,
  details?: object,
): void {
  console.warn(`[desktop] ${code}`, { failure: failureCode(failure), workItemId, workspaceId, ...details });
}
