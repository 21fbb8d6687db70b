import type { OrchestrationEntryInputs } from "../messages/orchestrationInputs.ts";
import type { Omission } from "../results/omissions.ts";
import type { CommentBlock, CommentMention } from "./comments.ts";
import type { TaskExecutionIntent } from "./taskCollaboration.ts";
import type { WorkExecutionLocationOverride } from "./vocabulary.ts";

export interface CommentAttachment {
  readonly fileId: string;
  readonly fileName: string;
  readonly mediaType: string;
}

export interface WorkComment {
  /** Of an agent's comment: the execution whose result it is. */
  readonly answerSource?: { readonly attemptId: string } | undefined;
  readonly id: string;
  readonly workItemId: string;
  readonly authorId: string;
  readonly authorName?: string | undefined;
  readonly authorType?: "MEMBER" | "AGENT" | "DIGITAL_EMPLOYEE" | undefined;
  readonly authorStatus?: "ACTIVE" | "REMOVED" | undefined;
  readonly parentId?: string | undefined;
  readonly depth: number;
  readonly blocks: readonly CommentBlock[];
  /** Only for its author: what they have typed of it, unless that is all and names no address. */
  readonly userText?: string | undefined;
  readonly mentions: readonly CommentMention[];
  readonly version: number;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** It stays, without content, to hold its replies. */
  readonly deleted: boolean;
  readonly attachments: readonly CommentAttachment[];
}

export interface CommentResolution {
  readonly id: string;
  readonly threadRootId: string;
  readonly resolvedBy: string;
  readonly resolvedAt: string;
  readonly active: boolean;
}

export interface CommentReaction {
  readonly code: string;
  readonly actorIds: readonly string[];
}

export interface WorkOrchestrationRun {
  readonly orchestrationId: string;
  readonly startedAt?: string | undefined;
  readonly inputSummary?: Readonly<Record<string, unknown>> | undefined;
  readonly runId?: string | undefined;
  readonly status: string;
  readonly resultSummary?: string | undefined;
  readonly errorMessage?: string | undefined;
  readonly outputPayload?: string | undefined;
  /** What that lacks. */
  readonly omissions?: readonly Omission[] | undefined;
  readonly pendingWorkItemId?: string | undefined;
  readonly executionState?: string | undefined;
  readonly nodeCount: number;
  readonly completedNodeCount: number;
  readonly nodes: readonly {
    readonly id: string;
    readonly componentKey: string;
    readonly name: string;
    readonly status: string;
  }[];
}

export interface WorkCommentItem {
  /** The executions that it started. */
  readonly executionRequests?:
    | readonly { readonly agentId: string; readonly attemptId: string }[]
    | undefined;
  readonly comment: WorkComment;
  readonly resolution?: CommentResolution | undefined;
  readonly reactions: readonly CommentReaction[];
  readonly orchestrationRuns?: readonly WorkOrchestrationRun[] | undefined;
}

/** Each with what its entry's `summary` holds. Values are as stored, for the page to translate. */
export type WorkTimelineType =
  | "WORK_ITEM_CREATED" // the title
  | "TITLE_CHANGED" // the new title
  | "DESCRIPTION_CHANGED"
  | "ACCEPTANCE_CRITERIA_CHANGED"
  | "STATUS_CHANGED" // the new status
  | "PRIORITY_CHANGED" // the new priority
  | "ASSIGNEE_CHANGED" // the names, empty for none
  | "PROJECT_CHANGED" // the project's name
  | "PARENT_CHANGED" // the parent's identifier, empty for none
  | "START_DATE_CHANGED" // the date, empty for none
  | "DUE_DATE_CHANGED"
  | "LABEL_ATTACHED" // the label's name
  | "LABEL_DETACHED"
  | "WORK_CHILD_LINKED" // the child's identifier
  | "WORK_CHILD_UNLINKED"
  | "DEPENDENCY_LINKED" // the blocker's identifier
  | "DEPENDENCY_UNLINKED"
  | "ATTACHMENT_ADDED" // the file's name
  | "ATTACHMENT_REMOVED"
  | "HUMAN_DECISION_RECORDED" // the decision
  | "DELEGATION_ACCEPTED" // the delegate's name
  | "DELEGATION_CANCELLED"
  | "DELEGATION_REWORK_REQUESTED"
  | "COLLABORATION_DECISION_FAILED" // an error code; the actor is the agent; "retryDecision" tries again
  | "COLLABORATION_DECISION_RETRIED";

export interface WorkTimelineEntry {
  readonly eventId: string;
  /** A `WorkTimelineType`, or one of a newer control plane. */
  readonly type: string;
  readonly actorId: string;
  readonly occurredAt: string;
  readonly summary: string;
  readonly actorName?: string | undefined;
  readonly actorKind?: string | undefined;
}

/** The first page holds the latest entries and the cursor leads to earlier ones; each page is oldest first. */
export interface CollaborationPage<Item> {
  readonly items: readonly Item[];
  readonly hasMore: boolean;
  readonly nextCursor?: string | undefined;
}

/** As a cursor: that list has no further pages, so it is not requested. */
export const COLLABORATION_DONE_CURSOR = "__done__";

export interface WorkItemSubscription {
  readonly workItemId: string;
  readonly actorId: string;
  readonly automatic: boolean;
  readonly reason?: string | null | undefined;
  readonly subscribedAt: string;
  readonly channelsEnabled?: boolean | undefined;
}

export interface WorkCollaborationSnapshot {
  readonly comments: CollaborationPage<WorkCommentItem>;
  readonly timeline: CollaborationPage<WorkTimelineEntry>;
  readonly subscribers: readonly WorkItemSubscription[];
  readonly orchestrationRuns: readonly WorkOrchestrationRun[];
  readonly currentActorId: string;
}

export interface CommentPreview {
  readonly blocks: readonly CommentBlock[];
  readonly visibleMentions: readonly CommentMention[];
  readonly authorizedAgentTriggers: readonly string[];
  readonly deniedAgentTriggers: readonly string[];
}

/** After "ALREADY_RUNNING" the agent takes the comment up once its present run has succeeded. */
export const AGENT_TRIGGER_OUTCOMES = ["DISPATCHED", "ALREADY_RUNNING", "SKIPPED", "DENIED"] as const;

export interface AgentTrigger {
  readonly agentId: string;
  readonly outcome: (typeof AGENT_TRIGGER_OUTCOMES)[number];
  readonly reasonCode?: string | undefined;
}

export const COLLABORATION_COMMANDS = [
  "preview",
  "create",
  "reply",
  "update",
  "delete",
  "resolve",
  "unresolve",
  "react",
  "unreact",
  "subscribe",
  "unsubscribe",
  "retryDecision",
] as const;

export interface WorkCollaborationInput {
  readonly command: (typeof COLLABORATION_COMMANDS)[number];
  readonly decisionEventId?: string | undefined;
  /** For "reply", the parent. */
  readonly commentId?: string | undefined;
  readonly expectedVersion?: number | undefined;
  readonly blocks?: readonly CommentBlock[] | undefined;
  /** What its author has typed of it, where that is known. */
  readonly userText?: string | undefined;
  readonly attachmentIds?: readonly string[] | undefined;
  readonly executionIntent?: TaskExecutionIntent | undefined;
  readonly orchestrationInputs?: OrchestrationEntryInputs | undefined;
  readonly reactionCode?: string | undefined;
  readonly executionLocationOverride?: WorkExecutionLocationOverride | undefined;
  /** One UUID per draft, so that sending it again makes no second comment. */
  readonly submissionId?: string | undefined;
  readonly cloudPreparationId?: string | undefined;
}

export interface WorkCollaborationResult {
  readonly kind: "success";
  readonly preview?: CommentPreview;
  readonly agentTriggers?: readonly AgentTrigger[];
}

export interface MentionRosterEntry {
  readonly id: string;
  readonly name: string;
  readonly avatarObjectId?: string | undefined;
  readonly onlineState?: string | undefined;
  readonly roleTitle?: string | undefined;
}

export type MentionRoster = Readonly<
  Record<
    "members" | "agents" | "digitalEmployees" | "squads" | "orchestrations",
    readonly MentionRosterEntry[]
  >
>;
