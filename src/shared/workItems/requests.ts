import type { StepFile } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import type { ExecutionMessagePage } from "@corvane/client-sdk/executions/records.ts";
import type {
  MentionRoster,
  WorkCollaborationResult,
  WorkCollaborationSnapshot,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import type {
  DelegationPlan,
  WorkDelegation,
  WorkDelegationPage,
} from "@corvane/client-sdk/workItems/delegations.ts";
import type {
  WorkItemApprovalDetails,
  WorkItemExecution,
  WorkItemHumanRequest,
  WorkItemHumanRequestDraft,
  WorkItemRetryResult,
  WorkItemStopResult,
} from "@corvane/client-sdk/workItems/executions.ts";
import type { WorkMonitorPage } from "@corvane/client-sdk/workItems/monitor.ts";
import { parseWorkMonitorQuery, type WorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import type {
  TaskCompletionNotice,
  WorkItemActivity,
  WorkItemDependencies,
  WorkItemDetail,
  WorkItemLabel,
  WorkItemMention,
  WorkItemPage,
} from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import {
  HUMAN_DECISIONS,
  MY_WORK_SCOPES,
  parseWorkExecutionLocationOverride,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import {
  argument,
  flag,
  integer,
  oneOf,
  optional,
  orNone,
  parsed,
  request,
  requestGroup,
  text,
  type Field,
} from "../ipc/contract.ts";
import { readStringArrayAllowEmpty } from "../ipc/payload.ts";
import {
  collaborationCursor,
  omittable,
  readDraftAnswers,
  readLogVersions,
  readParentChanges,
  readWorkCollaborationInput,
  workItemUpdate,
} from "./payloads.ts";

const workspace = text("workspaceId");
const item = [workspace, text("workItemId")] as const;
const version = integer("expectedVersion");
const attempt = [...item, text("attemptId")] as const;
const approval = [workspace, text("approvalId")] as const;
const humanRequest = [...item, text("requestId")] as const;
const delegation = [workspace, text("delegationId"), version] as const;
const monitorQuery: Field<"query", Partial<WorkMonitorQuery>, WorkMonitorQuery> = parsed(
  "query",
  parseWorkMonitorQuery,
);

const reviewed = optional(flag("resultsReviewed"));
const resultsReviewed: typeof reviewed = {
  ...reviewed,
  put: (payload, input) => reviewed.put(payload, input === true || undefined),
};

/** Returned instead of thrown when the approval has to be re-authorised first. */
export type ApprovalResult = "LOCAL_CAPABILITY_AUTHORIZATION_REQUIRED" | undefined;

export const workItemsRequests = requestGroup("workItems", {
  search: request(workspace, monitorQuery).returns<WorkMonitorPage>(),
  list: request(workspace, optional(text("cursor"))).returns<WorkItemPage>(),
  listMine: request(
    workspace,
    oneOf("scope", MY_WORK_SCOPES),
    optional(text("cursor")),
  ).returns<WorkItemPage>(),
  listRunningWorkItemIds: request(workspace).as("list-running").returns<readonly string[]>(),
  listAwaitingApprovalWorkItemIds: request(workspace)
    .as("list-awaiting-approval")
    .returns<readonly string[]>(),
  listMentionedToMe: request(workspace).returns<readonly WorkItemMention[]>(),
  listLatestActivities: request(
    workspace,
    argument("workItemIds", (payload, key): readonly string[] =>
      readStringArrayAllowEmpty(payload, key, 500),
    ),
  ).returns<readonly WorkItemActivity[]>(),
  listTaskCompletionAttention: request(workspace).returns<readonly TaskCompletionNotice[]>(),
  markTaskCompletionAttentionViewed: request(...item).as("mark-task-completion-viewed"),
  get: request(...item).returns<WorkItemDetail>(),

  loadResources: request(
    ...item,
    optional(text("parentId")),
    optional(flag("includeRelationCandidates")),
  ).returns<WorkItemResources>(),
  setLabel: request(...item, text("labelId"), flag("attached")).returns<readonly WorkItemLabel[]>(),
  createChild: request(
    ...item,
    text("title"),
    omittable(text("projectId")),
    omittable(text("userText")),
  ).returns<WorkItemDetail>(),
  setDependency: request(...item, text("blockerId"), version, flag("linked")).returns<WorkItemDependencies>(),
  setParent: request(...item, version, omittable(text("parentId"))).returns<WorkItemDetail>(),
  setParents: request(workspace, parsed("items", readParentChanges), text("parentId")).returns<
    readonly WorkItemDetail[]
  >(),
  update: request(...item, version, workItemUpdate).returns<WorkItemDetail>(),
  decideHumanDecision: request(
    ...item,
    version,
    oneOf("decision", HUMAN_DECISIONS),
    text("comment"),
  ).returns<WorkItemDetail>(),
  duplicate: request(...item, text("titleSuffix")).returns<WorkItemDetail>(),
  delete: request(...item, version),

  listDelegations: request(...item).returns<readonly WorkDelegation[]>(),
  pageDelegations: request(...item, integer("page"), integer("pageSize")).returns<WorkDelegationPage>(),
  loadDelegationPlan: request(workspace, text("planId")).returns<DelegationPlan>(),
  cancelDelegation: request(...delegation, text("reason")).returns<WorkDelegation>(),
  acceptDelegation: request(...delegation, text("reason")).returns<WorkDelegation>(),
  reworkDelegation: request(...delegation, text("instruction")).returns<WorkDelegation>(),

  loadExecutionActivity: request(...item, optional(parsed("logVersions", readLogVersions))).returns<
    readonly WorkItemExecution[]
  >(),
  loadExecutionMessages: request(...attempt, integer("afterSeq")).returns<ExecutionMessagePage>(),
  cancelExecution: request(...attempt, text("reason")),
  cancelAllExecutions: request(...item, text("reason")).returns<WorkItemStopResult>(),
  retryExecution: request(
    ...attempt,
    text("reason"),
    optional(parsed("executionLocationOverride", parseWorkExecutionLocationOverride)),
    resultsReviewed,
  ).returns<WorkItemRetryResult>(),
  loadExecutionApproval: request(...approval).returns<WorkItemApprovalDetails>(),
  loadExecutionApprovalFiles: request(...approval).returns<readonly StepFile[]>(),
  reauthorizeExecutionApproval: request(...approval),
  approveExecution: request(
    ...approval,
    omittable(oneOf("scope", ["ONCE", "TASK"])),
  ).returns<ApprovalResult>(),
  denyExecution: request(
    ...approval,
    text("reason"),
    omittable(oneOf("mode", ["REVISION"])),
  ).returns<ApprovalResult>(),
  loadExecutionHumanRequest: request(...humanRequest).returns<WorkItemHumanRequest>(),
  loadExecutionHumanRequestDraft: request(...humanRequest).returns<WorkItemHumanRequestDraft>(),
  saveExecutionHumanRequestDraft: request(
    ...humanRequest,
    parsed("answers", readDraftAnswers),
    orNone(text("activeQuestionId")),
    version,
  ).returns<WorkItemHumanRequestDraft>(),
  resolveExecutionHumanRequest: request(...humanRequest, text("response"), text("userText")),

  loadCollaboration: request(
    ...item,
    collaborationCursor("commentCursor"),
    collaborationCursor("timelineCursor"),
  ).returns<WorkCollaborationSnapshot>(),
  loadMentionRoster: request(workspace).returns<MentionRoster>(),
  collaborate: request(
    ...item,
    parsed("input", readWorkCollaborationInput),
  ).returns<WorkCollaborationResult>(),
});
