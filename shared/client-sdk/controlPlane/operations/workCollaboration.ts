/*
 * Declares the calls around a work item's discussion and its delegations, in two tables. Those of
 * the first use boundOperation on routes without a tenant or workspace; those of the second use
 * operation and list tenantId and workspaceId themselves. Previewing, creating, replying to and
 * updating a comment share one body, so a change to its schema reaches all four. Updating and
 * deleting a comment list expectedVersion beside the id, whereas accepting, cancelling and
 * reworking a delegation carry it in the body.
 */
import * as z from "zod/mini";
import type { OrchestrationEntryInputs } from "../../messages/orchestrationInputs.ts";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import { boundedString, count, line, list, multiline, parsedBy, uuid } from "../../validation/schemas.ts";
import { isPlainText, isRecord } from "../../validation/values.ts";
import type {
  AgentTrigger,
  CollaborationPage,
  CommentPreview,
  WorkComment,
  WorkCommentItem,
  WorkItemSubscription,
  WorkOrchestrationRun,
  WorkTimelineEntry,
} from "../../workItems/collaboration.ts";
import {
  COMMENT_BLOCK_KINDS,
  MAX_COMMENT_ATTACHMENTS,
  MAX_COMMENT_BLOCK_LENGTH,
  MAX_COMMENT_BLOCKS,
  MAX_COMMENT_LENGTH,
  MAX_COMMENT_MENTIONS,
} from "../../workItems/comments.ts";
import type { DelegationPlan, WorkDelegation, WorkDelegationPage } from "../../workItems/delegations.ts";
import { parseTaskExecutionIntent } from "../../workItems/taskCollaboration.ts";
import { parseWorkExecutionLocationOverride, WORK_ACTOR_TYPES } from "../../workItems/vocabulary.ts";
import { body, boundOperation, operation } from "../operation.ts";

/**
 * Needs only the item's id. The decision retry extends it to ".../decisions/{eventId}:retry", so
 * the action follows the id after a colon, not a slash.
 */
const ITEM = "/v1/work-items/{workItemId}";
/**
 * Existing comments are addressed without their work item, while creating and replying go through
 * ITEM. A reply therefore lists both workItemId and commentId.
 */
const COMMENT = "/v1/work-comments/{commentId}";
const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
/**
 * A template with a substitution is typed as plain string unless marked "as const"; with it, the
 * placeholder names stay part of the type.
 */
const DELEGATION = `${WORKSPACE}/work-delegations/{delegationId}` as const;

/** Strings stay as they were sent, since the origin assertion covers them. */
const commentSchema = z.lazy(() =>
  z.object({
    executionIntent: z.optional(parsedBy(parseTaskExecutionIntent)),
    submissionId: z.optional(uuid),
    cloudPreparationId: z.optional(uuid),
    executionLocationOverride: z.optional(parsedBy(parseWorkExecutionLocationOverride)),
    blocks: list(
      z.object({
        kind: z.enum(COMMENT_BLOCK_KINDS),
        text: boundedString(MAX_COMMENT_BLOCK_LENGTH).check(z.refine(isPlainText)),
      }),
      MAX_COMMENT_BLOCKS,
    ),
    /** What its author has typed of it, where that is known. */
    userText: z.optional(boundedString(MAX_COMMENT_LENGTH)),
    mentions: list(z.object({ type: z.enum(WORK_ACTOR_TYPES), targetId: uuid }), MAX_COMMENT_MENTIONS),
    attachmentIds: list(uuid, MAX_COMMENT_ATTACHMENTS),
    orchestrationInputs: z.optional(z.custom<OrchestrationEntryInputs>(isRecord)),
    originAssertion: z.optional(originAssertionSchema),
  }),
);

/**
 * The type of the parsed result, so executionIntent has the type its parser returns rather than
 * that of the raw input. It follows the schema and needs no separate upkeep.
 */
export type CommentBody = z.infer<typeof commentSchema>;

/**
 * The result of both creating a comment and replying to one. Updating returns the bare
 * WorkComment, as it has no triggers to report.
 */
export interface CreatedComment {
  readonly comment: WorkComment;
  readonly agentTriggers: readonly AgentTrigger[];
}

/**
 * An entry in currentDecisions may also stand among the entries of the page, so code that merges
 * the two has to expect the same entry twice. The field is optional, and its absence has to be
 * handled.
 */
export interface TimelineResponse extends CollaborationPage<WorkTimelineEntry> {
  /** The failed starts of agents that can still be retried, whichever page they are on. */
  readonly currentDecisions?: readonly WorkTimelineEntry[];
}

/**
 * One body for four calls. A field that only one of them needs has to be optional in the schema,
 * or the other three would have to send it as well.
 */
const commentBody = body(commentSchema);
/**
 * Only workItemId fills a placeholder of the comment and timeline routes; cursor and limit have no
 * place in the path.
 */
const paged = ["workItemId", "cursor", "limit"] as const;

/**
 * Adding a reaction sends its code in a body, but removing one lists "code" as a plain parameter
 * beside commentId. Subscribing and unsubscribing are the entries here with an explicit VIEWER
 * role.
 */
export const workCollaborationOperations = {
  listWorkItemCommentsV1: boundOperation(`GET ${ITEM}/comments`, ...paged).returns<
    CollaborationPage<WorkCommentItem>
  >(),
  listWorkItemTimelineV1: boundOperation(`GET ${ITEM}/timeline`, ...paged).returns<TimelineResponse>(),
  listWorkItemSubscribersV1: boundOperation(`GET ${ITEM}/subscribers`, "workItemId").returns<
    readonly WorkItemSubscription[]
  >(),
  listWorkItemOrchestrationRunsV1: boundOperation(`GET ${ITEM}/orchestration-runs`, "workItemId").returns<
    readonly WorkOrchestrationRun[]
  >(),
  previewWorkItemCommentV1: boundOperation(
    `POST ${ITEM}/comments:preview`,
    "workItemId",
    commentBody,
  ).returns<CommentPreview>(),
  createWorkItemCommentV1: boundOperation(`POST ${ITEM}/comments`, "workItemId", commentBody)
    .creates()
    .returns<CreatedComment>(),
  replyWorkItemCommentV1: boundOperation(
    `POST ${ITEM}/comments/{commentId}/replies`,
    "workItemId",
    "commentId",
    commentBody,
  )
    .creates()
    .returns<CreatedComment>(),
  /** Starts no agent. */
  updateCommentV1: boundOperation(
    `PUT ${COMMENT}`,
    "commentId",
    "expectedVersion",
    commentBody,
  ).returns<WorkComment>(),
  deleteCommentV1: boundOperation(`DELETE ${COMMENT}`, "commentId", "expectedVersion"),
  /** Both act on the comment's whole thread. */
  resolveCommentV1: boundOperation(`POST ${COMMENT}:resolve`, "commentId"),
  unresolveCommentV1: boundOperation(`POST ${COMMENT}:unresolve`, "commentId"),
  addCommentReactionV1: boundOperation(
    `POST ${COMMENT}/reactions`,
    "commentId",
    body(z.lazy(() => z.object({ code: line(16) }))),
  ),
  removeCommentReactionV1: boundOperation(`DELETE ${COMMENT}/reactions`, "commentId", "code"),
  subscribeWorkItemV1: boundOperation(`PUT ${ITEM}/subscription`, "workItemId").role("VIEWER"),
  unsubscribeWorkItemV1: boundOperation(`DELETE ${ITEM}/subscription`, "workItemId").role("VIEWER"),
  retryTaskCollaborationDecisionV1: boundOperation(
    `POST ${ITEM}/decisions/{eventId}:retry`,
    "workItemId",
    "eventId",
  ),
};

/**
 * The plain list adds "limit" to these names, and the paged one adds "page" and "pageSize" instead
 * of the cursor that comments use.
 */
const ofItem = ["tenantId", "workspaceId", "workItemId"] as const;
/**
 * Matches the placeholders of DELEGATION in their order; accept, cancel and rework spread it.
 */
const delegation = ["tenantId", "workspaceId", "delegationId"] as const;
/**
 * The reason is not optional, so accepting needs one just as cancelling does. Reworking has its
 * own body, with an instruction in place of the reason and an idempotencyKey.
 */
const reasonBody = body(z.lazy(() => z.object({ expectedVersion: count, reason: multiline(500, 1) })));

/** Lists put the newest first. */
export const workDelegationOperations = {
  listWorkItemDelegationsV1: operation(
    `GET ${WORKSPACE}/work-items/{workItemId}/delegations`,
    ...ofItem,
    "limit",
  ).returns<readonly WorkDelegation[]>(),
  pageWorkItemDelegationsV1: operation(
    `GET ${WORKSPACE}/work-items/{workItemId}/delegation-pages`,
    ...ofItem,
    "page",
    "pageSize",
  ).returns<WorkDelegationPage>(),
  getDelegationPlanV1: operation(
    `GET ${WORKSPACE}/work-delegation-plans/{planId}`,
    "tenantId",
    "workspaceId",
    "planId",
  ).returns<DelegationPlan>(),
  acceptDelegationV1: operation(
    `POST ${DELEGATION}:accept`,
    ...delegation,
    reasonBody,
  ).returns<WorkDelegation>(),
  cancelDelegationV1: operation(
    `POST ${DELEGATION}:cancel`,
    ...delegation,
    reasonBody,
  ).returns<WorkDelegation>(),
  reworkDelegationV1: operation(
    `POST ${DELEGATION}:rework`,
    ...delegation,
    body(
      z.lazy(() =>
        z.object({ expectedVersion: count, instruction: multiline(4000, 1), idempotencyKey: line(200) }),
      ),
    ),
  ).returns<{ readonly delegation: WorkDelegation }>(),
};
