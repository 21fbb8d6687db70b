import * as z from "zod/mini";
import {
  parseAutoApprovalAdminMutation,
  parseAutoApprovalMutation,
  parseAutoApprovalTrial,
  type AutoApprovalActivityPage,
  type AutoApprovalAdminSettings,
  type AutoApprovalDesktopPending,
  type AutoApprovalOverview,
  type AutoApprovalQuestionPage,
  type AutoApprovalScanSummary,
  type AutoApprovalSettings,
  type AutoApprovalTrialResult,
  type AutoApprovalWorkflowPage,
  type AutoApprovalWorkflowQuery,
  type ParsedActivityQuery,
} from "../../externalTodos/autoApproval.ts";
import {
  unifiedTodoApplicationSchema,
  unifiedTodoSettingsSchema,
  type CreatedTodoApplication,
  type UnifiedTodoApplication,
  type UnifiedTodoCredential,
  type UnifiedTodoLogPage,
  type UnifiedTodoOverview,
  type UnifiedTodoSettings,
  type UnifiedTodoSuggestionLogPage,
} from "../../externalTodos/centre.ts";
import { todoBatchSchema, type ExternalTodo, type ExternalTodoPage } from "../../externalTodos/records.ts";
import type { WorkflowNode } from "../../externalTodos/workflow.ts";
import { boundedString, count, filled, multiline, parsedBy, trimmed } from "../../validation/schemas.ts";
import { body, entityTag, operation, query } from "../operation.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
const TODOS = `${WORKSPACE}/external-todos` as const;
const CENTRE = `${WORKSPACE}/unified-todos` as const;
const APPROVALS = `${WORKSPACE}/auto-approvals` as const;

/** A member's own to-dos, so viewers may act on them too. */
export const externalTodoOperations = {
  /**
   * `excludesVendor` "true" leaves out the items of Kelt applications, which are still summarised; "false"
   * admits those of `vendorApplicationIds`, joined by commas, or of all when it is empty. `sort` "due" puts first what
   * is due soonest, "" what came last.
   */
  listExternalTodosV1: operation(
    `GET ${TODOS}`,
    "tenantId",
    "workspaceId",
    "status",
    "applicationId",
    "query",
    "page",
    "pageSize",
    "excludesVendor",
    "vendorApplicationIds",
    "sort",
  ).returns<ExternalTodoPage>(),
  getExternalTodoV1: operation(
    `GET ${TODOS}/{todoId}`,
    "tenantId",
    "workspaceId",
    "todoId",
  ).returns<ExternalTodo>(),
  /** An empty batch opens a synchronisation. The answer's `observedAt` belongs to the next batch. */
  syncExternalTodoBatchV1: operation(
    `POST ${TODOS}/applications/{applicationId}/batches`,
    "tenantId",
    "workspaceId",
    "applicationId",
    body(todoBatchSchema),
  )
    .role("VIEWER")
    .returns<{ readonly observedAt: string }>(),
  completeExternalTodoV1: operation(
    `POST ${TODOS}/{todoId}/complete`,
    "tenantId",
    "workspaceId",
    "todoId",
    entityTag,
  )
    .role("VIEWER")
    .returns<ExternalTodo>(),
  generateExternalTodoApprovalSuggestionV1: operation(
    `POST ${TODOS}/{todoId}/approval-suggestion`,
    "tenantId",
    "workspaceId",
    "todoId",
    body(
      z.lazy(() =>
        z.object({ sourceVersion: count, workflowContext: boundedString(200_000), locale: filled(20) }),
      ),
    ),
  )
    .role("VIEWER")
    .timeout(120_000)
    .returns<ExternalTodo>(),
  getUnifiedTodoOAuthCredentialV1: operation(
    `GET ${CENTRE}/applications/{applicationId}/oauth-credential`,
    "tenantId",
    "workspaceId",
    "applicationId",
  ).returns<{ readonly clientId: string; readonly clientSecret: string }>(),
};

export const unifiedTodoOperations = {
  getUnifiedTodoCenterV1: operation(`GET ${CENTRE}`, "tenantId", "workspaceId", "query")
    .role("ADMIN")
    .returns<UnifiedTodoOverview>(),
  updateUnifiedTodoSettingsV1: operation(
    `PUT ${CENTRE}/settings`,
    "tenantId",
    "workspaceId",
    entityTag,
    body(unifiedTodoSettingsSchema),
  )
    .role("ADMIN")
    .returns<UnifiedTodoSettings>(),
  createUnifiedTodoApplicationV1: operation(
    `POST ${CENTRE}/applications`,
    "tenantId",
    "workspaceId",
    body(unifiedTodoApplicationSchema),
  )
    .role("ADMIN")
    .returns<CreatedTodoApplication>(),
  updateUnifiedTodoApplicationV1: operation(
    `PUT ${CENTRE}/applications/{applicationId}`,
    "tenantId",
    "workspaceId",
    "applicationId",
    entityTag,
    body(unifiedTodoApplicationSchema),
  )
    .role("ADMIN")
    .returns<UnifiedTodoApplication>(),
  deleteUnifiedTodoApplicationV1: operation(
    `DELETE ${CENTRE}/applications/{applicationId}`,
    "tenantId",
    "workspaceId",
    "applicationId",
    entityTag,
  ).role("ADMIN"),
  rotateUnifiedTodoCredentialV1: operation(
    `POST ${CENTRE}/applications/{applicationId}/credential`,
    "tenantId",
    "workspaceId",
    "applicationId",
  )
    .role("ADMIN")
    .returns<UnifiedTodoCredential>(),
  listUnifiedTodoIngressLogsV1: operation(`GET ${CENTRE}/logs`, "tenantId", "workspaceId", "page", "pageSize")
    .role("ADMIN")
    .returns<UnifiedTodoLogPage>(),
  getUnifiedTodoIngressLogPayloadV1: operation(
    `GET ${CENTRE}/logs/{logId}/payload`,
    "tenantId",
    "workspaceId",
    "logId",
  )
    .role("ADMIN")
    .returns<{ readonly payload: string }>(),
  listUnifiedTodoSuggestionLogsV1: operation(
    `GET ${CENTRE}/suggestion-logs`,
    "tenantId",
    "workspaceId",
    "page",
    "pageSize",
  )
    .role("ADMIN")
    .returns<UnifiedTodoSuggestionLogPage>(),
};

const APPLICATION = `${APPROVALS}/applications/{applicationId}` as const;

export const autoApprovalOperations = {
  listAutoApprovalsV1: operation(
    `GET ${APPROVALS}`,
    "tenantId",
    "workspaceId",
  ).returns<AutoApprovalOverview>(),
  getAutoApprovalDesktopPendingV1: operation(
    `GET ${APPROVALS}/desktop`,
    "tenantId",
    "workspaceId",
  ).returns<AutoApprovalDesktopPending>(),
  connectAutoApprovalDesktopV1: operation(
    `POST ${APPROVALS}/desktop/{requestId}/connect`,
    "tenantId",
    "workspaceId",
    "requestId",
  )
    .role("VIEWER")
    .returns<{ readonly path?: string }>(),
  listAutoApprovalActivityV1: operation(
    `GET ${APPLICATION}/activity`,
    "tenantId",
    "workspaceId",
    "applicationId",
    query<ParsedActivityQuery>(),
  ).returns<AutoApprovalActivityPage>(),
  listAutoApprovalWorkflowsV1: operation(
    `GET ${APPLICATION}/workflows`,
    "tenantId",
    "workspaceId",
    "applicationId",
    query<AutoApprovalWorkflowQuery>(),
  ).returns<AutoApprovalWorkflowPage>(),
  /** `includesPending` "true" adds the nodes that are known and a pending to-do of the type. */
  getAutoApprovalWorkflowSampleV1: operation(
    `GET ${APPLICATION}/workflows/{workflowTypeId}/sample`,
    "tenantId",
    "workspaceId",
    "applicationId",
    "workflowTypeId",
    "includesPending",
  ).returns<{
    readonly todoId: string;
    readonly nodes?: readonly WorkflowNode[];
    readonly pendingTodoId?: string;
  }>(),
  trialAutoApprovalV1: operation(
    `POST ${APPLICATION}/trial`,
    "tenantId",
    "workspaceId",
    "applicationId",
    body(z.lazy(() => parsedBy(parseAutoApprovalTrial))),
  )
    .role("VIEWER")
    .timeout(120_000)
    .returns<AutoApprovalTrialResult>(),
  updateAutoApprovalV1: operation(
    `PUT ${APPLICATION}`,
    "tenantId",
    "workspaceId",
    "applicationId",
    entityTag,
    body(z.lazy(() => parsedBy(parseAutoApprovalMutation))),
  )
    .role("VIEWER")
    .returns<AutoApprovalSettings>(),
  scanAutoApprovalV1: operation(`POST ${APPLICATION}/scan`, "tenantId", "workspaceId", "applicationId")
    .role("VIEWER")
    .timeout(300_000)
    .returns<AutoApprovalScanSummary>(),
  listAutoApprovalHumanRequestsV1: operation(
    `GET ${APPROVALS}/questions`,
    "tenantId",
    "workspaceId",
    "page",
    "pageSize",
  ).returns<AutoApprovalQuestionPage>(),
  resolveAutoApprovalHumanRequestV1: operation(
    `POST ${APPROVALS}/questions/{requestId}/response`,
    "tenantId",
    "workspaceId",
    "requestId",
    body(z.lazy(() => z.object({ response: multiline(4000, 1) }))),
  )
    .role("VIEWER")
    .timeout(120_000),
  getAutoApprovalAdminV1: operation(
    `GET ${APPLICATION}/administration`,
    "tenantId",
    "workspaceId",
    "applicationId",
  )
    .role("ADMIN")
    .returns<AutoApprovalAdminSettings>(),
  updateAutoApprovalAdminV1: operation(
    `PUT ${APPLICATION}/administration`,
    "tenantId",
    "workspaceId",
    "applicationId",
    entityTag,
    body(z.lazy(() => parsedBy(parseAutoApprovalAdminMutation))),
  )
    .role("ADMIN")
    .returns<AutoApprovalAdminSettings>(),
};

const WEB_SESSION = `${WORKSPACE}/ostrel-web/{applicationId}` as const;

/** The control plane's encrypted copy of a member's Kelt session. `generation` guards each replacement. */
export interface KeltWebSessionContext {
  readonly actorId: string;
  readonly application: {
    readonly id: string;
    readonly pcBaseUrl: string;
    readonly apiBaseUrl?: string | null;
    readonly oauthClientId?: string | null;
  };
  readonly generation: string;
  /** JSON text. Only the full context has it. */
  readonly session?: string;
  /** For how long the member has been signed out, on whichever desktop they did so. Clocks may differ. */
  readonly signedOutForMs?: number;
}

const generation = z.lazy(() => trimmed(100));

/** The host calls these by plain HTTP, without redirects. */
export const keltWebSessionOperations = {
  /** Resolves the task that a task token belongs to, before the desktop lets it use its member's login. */
  authorizeTaskKeltV1: operation(
    `POST ${WORKSPACE}/files/task-kelt:authorize`,
    "tenantId",
    "workspaceId",
  ).returns<Record<"tenantId" | "workspaceId" | "actorId" | "attemptId", string>>(),
  getKeltWebSessionV1: operation(
    `GET ${WEB_SESSION}`,
    "tenantId",
    "workspaceId",
    "applicationId",
  ).returns<KeltWebSessionContext>(),
  getKeltDesktopContextV1: operation(
    `GET ${WEB_SESSION}/desktop`,
    "tenantId",
    "workspaceId",
    "applicationId",
  ).returns<KeltWebSessionContext>(),
  shareKeltSessionV1: operation(
    `POST ${WEB_SESSION}/desktop`,
    "tenantId",
    "workspaceId",
    "applicationId",
    body(z.lazy(() => z.object({ generation, session: boundedString(64_000, 1) }))),
  ).role("VIEWER"),
  revokeKeltSessionV1: operation(
    `DELETE ${WEB_SESSION}`,
    "tenantId",
    "workspaceId",
    "applicationId",
    body(z.lazy(() => z.object({ generation }))),
  ).role("VIEWER"),
};
