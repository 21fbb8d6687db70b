import type { FileRecord } from "../controlPlane/operations/files.ts";
import type { TextKind } from "../text/textKind.ts";
import type { TaskCollaborationOptions } from "./taskCollaboration.ts";
import type { WorkItemUserTexts } from "./userTexts.ts";
import type { HumanDecision, WorkActor, WorkExecutionLocation } from "./vocabulary.ts";

/** Work items as pages get them. A newer control plane may send statuses and types beyond `vocabulary.ts`. */

export interface WorkItemAssignee extends WorkActor<string> {
  readonly displayType?: string | undefined;
  readonly displayName?: string | undefined;
  /** "ACTIVE", "REMOVED" or, of an agent, "ARCHIVED". */
  readonly memberStatus?: string | undefined;
}

export interface DesktopWorkItem {
  readonly taskCollaboration?: TaskCollaborationOptions | undefined;
  readonly id: string;
  /** Such as "TEAM-42". */
  readonly identifier: string;
  readonly title: string;
  readonly status: string;
  readonly priority: string;
  readonly executionLocationPreference: WorkExecutionLocation;
  readonly desensitizationEnabled?: boolean | undefined;
  /** The agent that works on the item for its human assignees. */
  readonly conversationExecutorId?: string | undefined;
  /** The first assignee; in a detail without any, the project's owner. */
  readonly assignee?: WorkItemAssignee | undefined;
  readonly assignees?: readonly WorkItemAssignee[] | undefined;
  readonly parentId?: string | undefined;
  readonly createdAt?: string | undefined;
  readonly updatedAt: string;
  readonly description?: string | undefined;
  readonly descriptionKind?: TextKind | undefined;
  /** "2027-03-01T23:59", without a zone. */
  readonly dueDate?: string | undefined;
  readonly projectId?: string | undefined;
  readonly projectName?: string | undefined;
  readonly originType?: string | undefined;
  readonly originId?: string | undefined;
  readonly createdBy?: string | undefined;
  readonly creatorLabel?: string | undefined;
  readonly creatorStatus?: string | undefined;
  /**
   * Of "UPDATE", "MOVE", which is for its project, "COMMENT" and "DELETE", and, while an orchestration waits for an
   * answer, of "DECIDE", "ANSWER" and "ASSIGN", which only hands the request on.
   */
  readonly allowedActions: readonly string[];
}

/** What an orchestration asks a person to approve. */
export interface WorkItemHumanDecision {
  readonly status: "PENDING" | HumanDecision;
  readonly prompt?: string | undefined;
  readonly comment?: string | undefined;
  readonly decidedBy?: string | undefined;
  readonly decidedAt?: string | undefined;
}

/** The file with an item's whole text, of which the description is only the beginning. */
export interface WorkItemFullText extends Pick<FileRecord, "id" | "fileName" | "length"> {
  /** How many characters the description lacks. */
  readonly missing: number;
}

export interface WorkItemDetail extends DesktopWorkItem {
  readonly tenantId: string;
  readonly number: number;
  readonly manualRank: number;
  readonly version: number;
  readonly createdAt: string;
  readonly startDate?: string | undefined;
  readonly acceptanceCriteria: readonly string[];
  /** By the reader. What others have written is empty. */
  readonly userTexts?: WorkItemUserTexts | undefined;
  /** The agents of `taskCollaboration`. */
  readonly collaborators?: readonly WorkItemAssignee[] | undefined;
  readonly humanDecision?: WorkItemHumanDecision | undefined;
  readonly fullText?: WorkItemFullText | undefined;
}

export interface WorkItemPage<Item = DesktopWorkItem> {
  readonly items: readonly Item[];
  readonly nextCursor?: string | undefined;
}

export interface WorkItemLabel {
  readonly id: string;
  readonly tenantId: string;
  readonly name: string;
  /** "#rrggbb". */
  readonly color: string;
  readonly version: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface WorkItemFile extends FileRecord {
  /** The comments that refer to it. */
  readonly commentIds?: readonly string[] | undefined;
  readonly canManage?: boolean | undefined;
}

export type WorkItemParentRelation = Pick<
  DesktopWorkItem,
  "id" | "identifier" | "title" | "status" | "allowedActions"
>;

export interface WorkItemDependencies {
  readonly blockers: readonly WorkItemDetail[];
  readonly blocked: readonly WorkItemDetail[];
}

export interface WorkItemParentChange {
  readonly id: string;
  readonly expectedVersion: number;
  readonly parentId?: string | undefined;
}

export interface WorkItemUpdateInput<Assignee extends WorkActor = WorkActor<"MEMBER">> {
  readonly status?: string | undefined;
  readonly taskCollaboration?: TaskCollaborationOptions | undefined;
  readonly executionLocationPreference?: WorkExecutionLocation | undefined;
  readonly title?: string | undefined;
  readonly description?: string | undefined;
  readonly priority?: string | undefined;
  readonly assignee?: Assignee | undefined;
  readonly assignees?: readonly Assignee[] | undefined;
  readonly clearAssignee?: boolean | undefined;
  readonly desensitizationEnabled?: boolean | undefined;
  readonly projectId?: string | undefined;
  readonly clearStartDate?: boolean | undefined;
  readonly startDate?: string | undefined;
  readonly clearDueDate?: boolean | undefined;
  readonly dueDate?: string | undefined;
  readonly acceptanceCriteria?: readonly string[] | undefined;
  /** Of the texts that it changes. */
  readonly userTexts?: WorkItemUserTexts | undefined;
}

export interface WorkItemMention {
  readonly workItemId: string;
  readonly commentId: string;
  readonly authorId: string;
  readonly mentionedAt: string;
  readonly needsResponse: boolean;
}

export interface WorkItemActivity {
  readonly workItemId: string;
  readonly eventId: string;
  readonly actorId: string;
  readonly type: string;
  readonly occurredAt: string;
  readonly summary: string;
}

export interface TaskCompletionNotice {
  readonly eventId: string;
  readonly workItemId: string;
  readonly occurredAt: string;
}
