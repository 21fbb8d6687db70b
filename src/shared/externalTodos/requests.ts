/*
 * Declares the calls for to-dos of other systems in four tables: a member's own to-dos, their
 * authorization, the administration of applications, and automatic approval. All four use the
 * group name "productSettings", and no method name occurs in two of them; keep it so when adding
 * one. Arguments are positional, so their order here is the order in which callers give them.
 * Where a call changes versioned settings or an application, the version is an argument of its own
 * beside the change. The fields of an application and of a workflow operation come from the
 * neighbouring modules, which hold the rules that span several fields.
 */
import type {
  AutoApprovalActivityPage,
  AutoApprovalActivityQuery,
  AutoApprovalAdminMutation,
  AutoApprovalAdminSettings,
  AutoApprovalDesktopPending,
  AutoApprovalDesktopView,
  AutoApprovalMutation,
  AutoApprovalOverview,
  AutoApprovalScanResult,
  AutoApprovalSettings,
  AutoApprovalTrialInput,
  AutoApprovalTrialResult,
  AutoApprovalWorkflowPage,
  AutoApprovalWorkflowQuery,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import type {
  CreatedTodoApplication,
  UnifiedTodoApplication,
  UnifiedTodoCredential,
  UnifiedTodoLogPage,
  UnifiedTodoOverview,
  UnifiedTodoSettings,
  UnifiedTodoSuggestionLogPage,
} from "@corvane/client-sdk/externalTodos/centre.ts";
import type {
  AuthorizedExternalTodoPage,
  ExternalTodo,
  ExternalTodoAuthorizationResult,
} from "@corvane/client-sdk/externalTodos/records.ts";
import type {
  ExternalTodoActionResult,
  ExternalTodoWorkflowDetail,
  WorkflowLogPage,
  WorkflowNode,
  WorkflowRuleField,
  WorkflowTarget,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  byDefault,
  flag,
  integer,
  oneOf,
  optional,
  request,
  requestGroup,
  spread,
  text,
  uncheckedRecord,
} from "../ipc/contract.ts";
import { applicationInput, applicationUpdate } from "./applicationInput.ts";
import { actionsOnly, markReadOnOpen, workflowLogQuery, workflowOperation } from "./workflowFields.ts";

/**
 * These readers are shared by the tables below, so that the same key is read by the same rule in
 * each call. A change to one of them reaches every call that lists it.
 */
const workspaceId = text("workspaceId");
const todoId = text("todoId");
/**
 * Required wherever it stands alone as an argument. Only the list of to-dos wraps it in
 * `byDefault`, with an empty text for a page that names no application.
 */
const applicationId = text("applicationId");
/**
 * Used by the two lookups of a workflow's fields and nodes. Both set their own names through `as`,
 * so renaming the methods doesn't rename those, and each such name has to stay distinct.
 */
const workflowTypeId = text("workflowTypeId");
/**
 * Limited to the locales that the localization package lists. It goes along when a source is
 * opened, a suggestion is generated or an authorization begins; the other calls here don't carry a
 * language.
 */
const locale = oneOf("locale", supportedLocales);

/** A member's to-dos of other systems. */
export const externalTodoRequests = requestGroup("productSettings", {
  listExternalTodos: request(
    workspaceId,
    spread(
      byDefault("ALL", oneOf("status", ["ALL", "PENDING", "COMPLETED"])),
      byDefault("", applicationId),
      byDefault("", text("query")),
      byDefault(1, integer("page")),
      byDefault(10, integer("pageSize")),
      byDefault(false, flag("forceAuthorizationCheck")),
      optional(oneOf("sort", ["due"])),
    ),
  ).returns<AuthorizedExternalTodoPage>(),
  synchronizeExternalTodos: request(workspaceId),
  getExternalTodo: request(workspaceId, todoId).returns<ExternalTodo>(),
  getExternalTodoWorkflowDetail: request(
    workspaceId,
    todoId,
    actionsOnly,
    markReadOnOpen,
  ).returns<ExternalTodoWorkflowDetail>(),
  getExternalTodoWorkflowLog: request(workspaceId, todoId, workflowLogQuery).returns<WorkflowLogPage>(),
  listExternalTodoRejectTargets: request(workspaceId, todoId).returns<readonly WorkflowTarget[]>(),
  processExternalTodo: request(workspaceId, todoId, workflowOperation).returns<ExternalTodoActionResult>(),
  openExternalTodoSource: request(workspaceId, todoId, locale),
  generateExternalTodoApprovalSuggestion: request(workspaceId, todoId, locale).returns<ExternalTodo>(),
});

export const externalTodoAuthorizationRequests = requestGroup("productSettings", {
  beginExternalTodoAuthorization: request(
    workspaceId,
    applicationId,
    locale,
  ).returns<ExternalTodoAuthorizationResult>(),
  revokeExternalTodoAuthorization: request(workspaceId, applicationId),
});

/**
 * Spread into both log calls, so `request(...logPage)` takes the workspace, the page and the page
 * size in that order. `as const` keeps this a tuple; as a plain array it would lose which type
 * belongs to which position.
 */
const logPage = [workspaceId, integer("page"), integer("pageSize")] as const;

/** For owners and administrators. */
export const unifiedTodoRequests = requestGroup("productSettings", {
  getUnifiedTodoOverview: request(workspaceId).returns<UnifiedTodoOverview>(),
  listUnifiedTodoLogs: request(...logPage).returns<UnifiedTodoLogPage>(),
  loadUnifiedTodoLogPayload: request(workspaceId, text("logId")).returns<string>(),
  listUnifiedTodoSuggestionLogs: request(...logPage).returns<UnifiedTodoSuggestionLogPage>(),
  updateUnifiedTodoSettings: request(
    workspaceId,
    integer("version"),
    spread(
      flag("enabled"),
      integer("logRetentionDays"),
      text("suggestionModelProvider"),
      text("suggestionModel"),
    ),
  ).returns<UnifiedTodoSettings>(),
  createUnifiedTodoApplication: request(workspaceId, applicationInput).returns<CreatedTodoApplication>(),
  updateUnifiedTodoApplication: request(
    workspaceId,
    applicationId,
    integer("version"),
    applicationUpdate,
  ).returns<UnifiedTodoApplication>(),
  deleteUnifiedTodoApplication: request(workspaceId, applicationId, integer("version")),
  rotateUnifiedTodoCredential: request(workspaceId, applicationId).returns<UnifiedTodoCredential>(),
});

/** Queries and changes are parsed by the host, which keeps their schemas out of the bridge. */
export const autoApprovalRequests = requestGroup("productSettings", {
  getAutoApprovals: request(workspaceId).returns<AutoApprovalOverview>(),
  getAutoApprovalDesktopPending: request(workspaceId).returns<AutoApprovalDesktopPending>(),
  connectAutoApprovalDesktop: request(workspaceId, text("requestId")).returns<AutoApprovalDesktopView>(),
  getAutoApprovalActivity: request(
    workspaceId,
    applicationId,
    uncheckedRecord<AutoApprovalActivityQuery>("query"),
  ).returns<AutoApprovalActivityPage>(),
  answerAutoApprovalQuestion: request(workspaceId, text("requestId"), text("response")),
  trialAutoApproval: request(
    workspaceId,
    applicationId,
    uncheckedRecord<AutoApprovalTrialInput>("request"),
  ).returns<AutoApprovalTrialResult>(),
  getAutoApprovalWorkflowFields: request(workspaceId, applicationId, workflowTypeId)
    .as("get-auto-approval-fields")
    .returns<readonly WorkflowRuleField[]>(),
  getAutoApprovalWorkflowNodes: request(workspaceId, applicationId, workflowTypeId)
    .as("get-auto-approval-nodes")
    .returns<readonly WorkflowNode[]>(),
  getAutoApprovalWorkflows: request(
    workspaceId,
    applicationId,
    uncheckedRecord<AutoApprovalWorkflowQuery>("query"),
  ).returns<AutoApprovalWorkflowPage>(),
  updateAutoApproval: request(
    workspaceId,
    applicationId,
    integer("version"),
    uncheckedRecord<AutoApprovalMutation>("mutation"),
  ).returns<AutoApprovalSettings>(),
  scanAutoApproval: request(workspaceId, applicationId).returns<AutoApprovalScanResult>(),
  getAutoApprovalAdmin: request(workspaceId, applicationId).returns<AutoApprovalAdminSettings>(),
  updateAutoApprovalAdmin: request(
    workspaceId,
    applicationId,
    integer("version"),
    uncheckedRecord<AutoApprovalAdminMutation>("mutation"),
  ).returns<AutoApprovalAdminSettings>(),
});
