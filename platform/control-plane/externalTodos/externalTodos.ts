/*
 * Joins the parts of the external to-dos into one control-plane module: operations, migrations,
 * services, handlers and work in the background. Handlers mostly pass the caller on as the scope
 * and leave the work to the imported functions. Listing also makes sure that the workspace has had
 * its example application. Starting clears unfinished suggestions, lets the examples learn their
 * address and begins the periodic fetch.
 */
import {
  externalTodoOperations,
  keltWebSessionOperations,
} from "@corvane/client-sdk/controlPlane/operations/externalTodos.ts";
import { executionQueue, taskTokenOperations } from "../executions/services.ts";
import { ApiError, byName, controlPlaneModule } from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { provide, serviceKey } from "../services.ts";
import { applicationTable, oauthCredential } from "./applications.ts";
import { exampleApplications, exampleApplicationsMigration } from "./exampleApplication.ts";
import { fetchCheckpointsMigration, fetchNewTodos } from "./fetching.ts";
import {
  formerMembersMigration,
  keltContext,
  keltContextWithSession,
  keltSessionsMigration,
  revokeKeltSession,
  shareKeltSession,
} from "./keltSessions.ts";
import { forgetUnfinishedSuggestions, suggest, suggestionLogTable } from "./suggestions.ts";
import {
  completeTodo,
  decidedStepMigration,
  getTodo,
  listTodos,
  syncTodos,
  todosByDueTimeMigration,
  todosMigration,
} from "./todos.ts";

/** People's own desktops fetch only while somebody looks at the home. */
const FETCH_INTERVAL_MS = 5 * 60_000;

/**
 * The list handler and start have to reach the same object through this key, since start learns
 * the address that ensure needs.
 */
const examples = serviceKey<ReturnType<typeof exampleApplications>>("example to-do applications");

export const externalTodos = controlPlaneModule({
  name: "external to-dos",
  operations: { ...externalTodoOperations, ...keltWebSessionOperations },
  migrations: {
    "create-applications": applicationTable.createTable(),
    "create-todos": todosMigration,
    "index-todos-by-due-time": todosByDueTimeMigration,
    "create-kelt-sessions": keltSessionsMigration,
    "create-suggestion-logs": suggestionLogTable.createTable(),
    "create-examples": exampleApplicationsMigration,
    "create-fetch-checkpoints": fetchCheckpointsMigration,
    "forget-former-members": formerMembersMigration,
    "note-decided-steps": decidedStepMigration,
  },
  provides: [
    provide(examples, exampleApplications),
    provide(taskTokenOperations, () => [keltWebSessionOperations.authorizeTaskKeltV1]),
  ],
  handlers: (plane) => ({
    listExternalTodosV1: byName(externalTodoOperations.listExternalTodosV1, (caller, request) => {
      // Comes before the list is read. A workspace that was created after the start gets its
      // example here, provided the site's address is known by then.
      plane.service(examples).ensure(caller);
      return listTodos(plane, caller, request);
    }),
    // The tenant and workspace arguments go unused, here and in the handlers below: the caller
    // already carries the scope.
    getExternalTodoV1: (caller, _tenantId, _workspaceId, todoId) => getTodo(plane, caller, todoId),
    syncExternalTodoBatchV1: (caller, _tenantId, _workspaceId, applicationId, batch) =>
      syncTodos(plane, caller, applicationId, batch),
    completeExternalTodoV1: (caller, _tenantId, _workspaceId, todoId, tag) =>
      completeTodo(plane, caller, todoId, tag),
    generateExternalTodoApprovalSuggestionV1: (caller, _tenantId, _workspaceId, todoId, request) =>
      suggest(plane, caller, todoId, request),
    getUnifiedTodoOAuthCredentialV1: (caller, _tenantId, _workspaceId, applicationId) =>
      oauthCredential(plane, caller, applicationId),
    authorizeTaskKeltV1: ({ tenantId, workspaceId, actorId, sessionId, onlyWorkspaceId }) => {
      // Of the tokens that get here, only a task's is bound to a workspace; its session is the attempt.
      if (onlyWorkspaceId === undefined) throw new ApiError(403, "TASK_TOKEN_REQUIRED");
      const queue = plane.service(executionQueue);
      // Checked before the approval, so an attempt whose audience is a chat is refused even if its
      // member has agreed to the use of their logins.
      if (queue.audience(sessionId).place === "chat") throw new ApiError(403, "TASK_RESULT_SHARED");
      // Older desktops don't ask their member, and are refused.
      if (!queue.mayUseOwnLogins(sessionId)) throw new ApiError(403, "TASK_LOGIN_APPROVAL_REQUIRED");
      // Reached only when all three checks have passed. The answer names the member whose login
      // may be used and the attempt that may use it.
      return { tenantId, workspaceId, actorId, attemptId: sessionId };
    },
    getKeltWebSessionV1: (caller, _tenantId, _workspaceId, applicationId) =>
      keltContextWithSession(plane, caller, applicationId),
    getKeltDesktopContextV1: (caller, _tenantId, _workspaceId, applicationId) =>
      keltContext(plane, caller, applicationId),
    shareKeltSessionV1: (caller, _tenantId, _workspaceId, applicationId, request) =>
      shareKeltSession(plane, caller, applicationId, request),
    revokeKeltSessionV1: (caller, _tenantId, _workspaceId, applicationId, request) =>
      revokeKeltSession(plane, caller, applicationId, request),
  }),
  start(plane) {
    // Done first, before this run's own background work begins.
    forgetUnfinishedSuggestions(plane);
    // Not awaited, because it waits for the site's address, which may take long or never come. A
    // failure is logged, and the module works on without examples.
    plane
      .service(examples)
      .start()
      .catch((failure: unknown) => console.error("[control-plane] The example to-dos are missing.", failure));
    // One round each 300,000 ms. A member's failed fetch is caught inside fetchNewTodos and
    // doesn't end the round.
    return runPeriodically(FETCH_INTERVAL_MS, () => fetchNewTodos(plane));
  },
});
