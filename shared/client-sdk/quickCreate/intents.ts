/*
 * Derives from a request the digest that stands for what it asks, and tells whether it needs an
 * execution origin. Both request intents digest a fixed list of fields, wrap the optional parts
 * round that one after another, and finish with the workspace or tenant. Values count by position
 * and steps by order, so two sides agree only while they run the same sequence.
 */
import type {
  WorkItemCreateRequest,
  WorkItemFinalizeRequest,
} from "../controlPlane/operations/workItemCreation.ts";
import { assigneesIntentText, linkIntent, type IntentDigest } from "../workItems/intents.ts";
import { taskCollaborationIntent } from "../workItems/taskCollaboration.ts";
import { isInactiveWorkStatus } from "../workItems/vocabulary.ts";
import type { WorkDevelopmentInput } from "./development.ts";
import type { QuickCreateOrchestrationEntryInput } from "./records.ts";

/** The desktop applies these to what it sends and the control plane to what it receives. */

export const requestedAssignees = ({ assignee, assignees }: WorkItemCreateRequest) =>
  assignees ?? (assignee && [assignee]);

/**
 * An inactive status or the cloud sandbox rules an origin out before anything else is looked at.
 * After that, task collaboration decides alone where it is present, whatever the assignees are.
 */
export function requiresExecutionOrigin(request: WorkItemCreateRequest): boolean {
  if (request.executionLocationOverride === "CLOUD_SANDBOX" || isInactiveWorkStatus(request.status))
    return false;
  const { taskCollaboration } = request;
  if (taskCollaboration) return taskCollaboration.immediateExecution && !taskCollaboration.attachmentsPending;
  // `createQuickWorkItemRequest` keeps a deferred assignee out of this list, so a deferred start
  // doesn't by itself require an origin.
  return (
    request.conversationExecution === true ||
    (requestedAssignees(request) ?? []).some(({ type }) => type !== "MEMBER")
  );
}

export function orchestrationEntryInputIntent(
  digest: IntentDigest,
  { orchestrationId, snapshotId, input, fields }: QuickCreateOrchestrationEntryInput,
): string {
  // Sorting makes the digest independent of the order in which the fields were filled in, and the
  // plain comparison keeps it independent of the locale. Fields `{ b: "2", a: "1" }` contribute 2,
  // "a", "1", "b", "2".
  const sorted = Object.entries(fields).toSorted(([one], [other]) => (one < other ? -1 : 1));
  return digest([orchestrationId, snapshotId, input, sorted.length, ...sorted.flat()]);
}

/**
 * Without an input the base passes through unchanged, so the step leaves no trace in other
 * requests.
 */
const withDevelopment = (digest: IntentDigest, base: string, input: WorkDevelopmentInput | undefined) =>
  input ? digest([base, "development", input.repositoryRef, input.baseCommit, input.inputFileId]) : base;

export function workItemCreateIntent(
  digest: IntentDigest,
  workspaceId: string,
  request: WorkItemCreateRequest,
): string {
  const { taskCollaboration, deferredExecution: deferred, orchestrationEntryInput: entry } = request;
  const assignees = requestedAssignees(request);
  // The constant entries hold their positions; taking one out would shift those behind it.
  const base = digest([
    "WORK_ITEM_CREATE",
    request.title,
    request.description,
    request.status,
    request.priority,
    assignees && assigneesIntentText(assignees),
    request.projectId,
    undefined,
    request.startDate,
    request.dueDate,
    request.parentId,
    undefined,
    request.acceptanceCriteria?.join("|"),
    request.originType,
    request.originId,
    false,
  ]);
  let linked = linkIntent(digest, base, {
    desensitizationEnabled: request.desensitizationEnabled,
    conversationExecution: request.conversationExecution,
    executionLocationPreference: request.executionLocationPreference,
    taskCollaboration: taskCollaboration && taskCollaborationIntent(taskCollaboration),
    executionLocationOverride: request.executionLocationOverride,
  });
  // Wraps the digest so far, and must stay before the development step, which wraps this result in
  // turn.
  if (deferred) {
    const { assignee, conversationExecution } = deferred;
    linked = digest([linked, "deferredExecution", assignee.type, assignee.id, conversationExecution]);
  }
  // With the workspace in the outer digest, equal requests in two workspaces have different
  // intents.
  return digest([
    workspaceId,
    linkIntent(digest, withDevelopment(digest, linked, request.development), {
      orchestrationEntryInput: entry && orchestrationEntryInputIntent(digest, entry),
    }),
  ]);
}

export function workItemFinalizeIntent(
  digest: IntentDigest,
  tenantId: string,
  workItemId: string,
  request: WorkItemFinalizeRequest,
): string {
  const { assignee, orchestrationEntryInput: entry, attachmentGenerationDigest } = request;
  // The expected version takes part, so finalising the same item at another version is another
  // intent.
  const base = digest([
    "WORK_ITEM_FINALIZE",
    workItemId,
    request.creationKey,
    request.expectedVersion,
    assignee.type,
    assignee.id,
    request.conversationExecution,
    request.executionLocationOverride,
    entry && orchestrationEntryInputIntent(digest, entry),
  ]);
  return digest([
    tenantId,
    linkIntent(digest, withDevelopment(digest, base, request.development), { attachmentGenerationDigest }),
  ]);
}
