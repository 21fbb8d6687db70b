import { entryInputsIntentText } from "../messages/orchestrationInputs.ts";
import type { DesktopRequestIntent, IntentValue } from "../runtimeIdentity/canonical.ts";
import type { WorkCollaborationInput } from "./collaboration.ts";
import type { CommentBlock, CommentMention } from "./comments.ts";
import type { WorkItemUpdateInput } from "./records.ts";
import { taskCollaborationIntent, taskExecutionIntentDigest } from "./taskCollaboration.ts";
import { isInactiveWorkStatus, type WorkActor } from "./vocabulary.ts";

/**
 * Which requests need an origin assertion, and what it covers. The desktop applies these to what it sends
 * and the control plane to what it receives, so no label, order or separator may change.
 */

export type IntentDigest = (values: DesktopRequestIntent) => string;
type Patch = WorkItemUpdateInput<WorkActor>;
type Actors = readonly WorkActor<string>[];

export const assigneesIntentText = (assignees: Actors): string =>
  assignees.map(({ type, id }) => `${type}:${id}`).join("|");

/** Chains each field that has a value onto the digest, in order. */
export const linkIntent = (
  digest: IntentDigest,
  base: string,
  links: Readonly<Record<string, IntentValue>>,
): string =>
  Object.entries(links).reduce(
    (previous, [label, value]) => (value === undefined ? previous : digest([previous, label, value])),
    base,
  );

const givenAssignees = ({ assignee, assignees }: Patch) => assignees ?? (assignee && [assignee]);

export function workItemUpdateIntent(
  digest: IntentDigest,
  workspaceId: string,
  workItemId: string,
  expectedVersion: number,
  patch: Patch,
): string {
  const assignees = givenAssignees(patch);
  const payload = digest([
    "WORK_ITEM_UPDATE",
    workItemId,
    expectedVersion,
    patch.title,
    patch.description,
    patch.status,
    patch.priority,
    assignees && assigneesIntentText(assignees),
    patch.projectId,
    undefined,
    false,
    patch.clearStartDate === true,
    patch.clearDueDate === true,
    patch.startDate,
    patch.dueDate,
    undefined,
    patch.acceptanceCriteria?.join("|"),
  ]);
  return digest([
    workspaceId,
    linkIntent(digest, payload, {
      clearAssignee: patch.clearAssignee || undefined,
      desensitizationEnabled: patch.desensitizationEnabled,
      executionLocationPreference: patch.executionLocationPreference,
      taskCollaboration: patch.taskCollaboration && taskCollaborationIntent(patch.taskCollaboration),
    }),
  ]);
}

/** Whether `updateStartsExecution` can hold at all; a plain edit needs no look at the item. */
export const updateMayStartExecution = (patch: Patch): boolean =>
  !isInactiveWorkStatus(patch.status) && (givenAssignees(patch) ?? patch.status) !== undefined;

/** A conversation's agent stays as long as the item is with people. */
export const keepsConversation = (assignees: Actors): boolean =>
  assignees.length > 0 && assignees.every(({ type }) => type === "MEMBER");

export function updateStartsExecution(
  current: {
    readonly status: string;
    readonly assignees?: Actors | undefined;
    readonly conversationExecutorId?: string | undefined;
  },
  patch: Patch,
): boolean {
  if (!updateMayStartExecution(patch) || isInactiveWorkStatus(patch.status ?? current.status)) return false;
  const assigned = current.assignees ?? [];
  const target = patch.clearAssignee ? [] : (givenAssignees(patch) ?? assigned);
  const key = (assignees: Actors) => assigneesIntentText(assignees).split("|").toSorted().join("|");
  const had = Boolean(current.conversationExecutorId);
  const keeps = had && keepsConversation(target);
  const hasExecutor = keeps || target.some(({ type }) => type !== "MEMBER");
  return (
    hasExecutor && (keeps !== had || (key(target) !== key(assigned) && !had) || current.status === "BACKLOG")
  );
}

export interface CommentRequest extends Pick<
  WorkCollaborationInput,
  | "executionIntent"
  | "submissionId"
  | "cloudPreparationId"
  | "executionLocationOverride"
  | "orchestrationInputs"
> {
  readonly blocks: readonly CommentBlock[];
  /** Nothing that the assertion covers. */
  readonly userText?: string | undefined;
  readonly mentions: readonly CommentMention[];
  readonly attachmentIds: readonly string[];
}

export function commentIntent(
  digest: IntentDigest,
  tenantId: string,
  workItemId: string,
  parentId: string | undefined,
  request: CommentRequest,
): string {
  const entryInputs = entryInputsIntentText(request.orchestrationInputs ?? {});
  const payload = digest([
    parentId === undefined ? "COMMENT_CREATE" : "COMMENT_REPLY",
    workItemId,
    parentId,
    request.blocks.map(({ kind, text }) => `${kind}:${text}`).join("|"),
    request.mentions.map(({ type, targetId }) => `${type}:${targetId}`).join("|"),
    request.attachmentIds.join("|"),
    ...(entryInputs === "" ? [] : [entryInputs]),
  ]);
  return digest([
    tenantId,
    linkIntent(digest, payload, {
      executionLocationOverride: request.executionLocationOverride,
      executionIntent: request.executionIntent && taskExecutionIntentDigest(request.executionIntent),
    }),
  ]);
}

export const approvalReauthorizationIntent = (
  digest: IntentDigest,
  tenantId: string,
  approvalId: string,
): string => digest([tenantId, digest(["EXECUTION_APPROVAL_REAUTHORIZE", approvalId])]);

export function executionRetryIntent(
  digest: IntentDigest,
  tenantId: string,
  label: "EXECUTION_RETRY" | "EXECUTION_REEXECUTE",
  attemptId: string,
  request: {
    readonly reason: string;
    readonly executionLocationOverride?: string | undefined;
    readonly resultsReviewed?: boolean | undefined;
  },
): string {
  const reviewed = label === "EXECUTION_RETRY" && request.resultsReviewed ? [true] : [];
  return digest([
    tenantId,
    digest([label, attemptId, request.reason, request.executionLocationOverride, ...reviewed]),
  ]);
}
