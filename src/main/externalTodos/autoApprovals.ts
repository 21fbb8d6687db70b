/*
 * Connects the app with automatic approvals at the control plane and, where a form must be read,
 * with the office platform. Plain requests read the workspace's scope, take its API and pass their
 * arguments on; those for administration check the role first. Workflow fields, workflow nodes and
 * suggestions take a longer path: the control plane supplies a to-do, `targetOf` turns it into the
 * engine's arguments, and the engine reads the platform with the member's login. The API is taken
 * from a new scope for each call, so nothing here holds on to a token.
 */
import {
  scanFailureCodes,
  type AutoApprovalDesktopView,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isOneOf, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { requireWorkspaceAdmin, type WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { hasQuery, safeDesktopApplicationUrl } from "../shell/endpoints.ts";
import { ostrelApplication, ostrelScope, requireKelt, requireUuid, type ExternalTodoCore } from "./core.ts";
import type { AutoApprovals } from "./members.ts";

const VERSION_INVALID = "AUTO_APPROVAL_VERSION_INVALID";
const TODO_INVALID = "DESKTOP_UNIFIED_TODO_INVALID";

function apiRoot({ authorization }: ExternalTodoCore): string {
  if (!authorization) throw new Error("DESKTOP_EXTERNAL_AUTHORIZATION_UNAVAILABLE");
  const url = safeDesktopApplicationUrl(authorization.apiUrl, "DESKTOP_API_URL_INVALID");
  // A path is joined to this address later, and a query at its end would swallow it.
  if (hasQuery(url)) throw new Error("DESKTOP_API_URL_INVALID");
  // Cuts one closing slash, because `desktopView` adds one: a root ending in `/base/` becomes
  // `/base`.
  return url.href.replace(/\/$/, "");
}

/** The address may lead nowhere but to the control plane. */
function desktopView(root: string, path: string | undefined): AutoApprovalDesktopView {
  // The added slash keeps the root's last segment: under `/base`, the path `view` gives
  // `/base/view`, whereas `/view` starts at the host. Text that can't be parsed gives null instead
  // of an exception.
  const url = path === undefined ? null : URL.parse(path, `${root}/`);
  // A full address in `path` replaces the root altogether, which is why the origin is compared
  // afterwards. A missing or unreadable path fails the comparison too and counts as unavailable.
  return url?.origin === new URL(root).origin
    ? { state: "connected", url: url.href }
    : { state: "unavailable" };
}

/** What the control plane decides by a member's rules, and what it suggests to them. */
export function autoApprovals(core: ExternalTodoCore): AutoApprovals {
  const apiOf = async (workspaceId: string) => (await core.scopeOf(workspaceId)).api;

  async function administratorApi(workspaceId: string) {
    const scope = await core.scopeOf(workspaceId);
    // Comes before the API is handed out, so a member without the role sends no request.
    requireWorkspaceAdmin(scope, "DESKTOP_REPOSITORY_MANAGE_DENIED");
    return scope.api;
  }

  // The to-do is fetched separately from the sample that named it, so application, workflow type
  // and provider are checked once more.
  const isOfType = (todo: ExternalTodo, applicationId: string, workflowTypeId: string) =>
    todo.applicationId === applicationId &&
    todo.workflowTypeId === workflowTypeId &&
    todo.providerType === "OSTREL_KELT";

  const targetOf = (scope: WorkspaceApiScope, todo: ExternalTodo) => {
    const application = ostrelApplication(todo);
    // The order is that of the engine's first three parameters. `as const` keeps this a tuple,
    // which lets callers spread it.
    return [ostrelScope(scope, application.id), application, todo] as const;
  };

  return {
    getAutoApprovals: async (workspaceId) => (await apiOf(workspaceId)).listAutoApprovalsV1(),
    getAutoApprovalDesktopPending: async (workspaceId) =>
      (await apiOf(workspaceId)).getAutoApprovalDesktopPendingV1(),

    async connectAutoApprovalDesktop(workspaceId, requestId) {
      const { path } = await (await apiOf(workspaceId)).connectAutoApprovalDesktopV1(requestId);
      return desktopView(apiRoot(core), path);
    },

    getAutoApprovalActivity: async (workspaceId, applicationId, query) =>
      (await apiOf(workspaceId)).listAutoApprovalActivityV1(applicationId, query),
    trialAutoApproval: async (workspaceId, applicationId, input) =>
      (await apiOf(workspaceId)).trialAutoApprovalV1(applicationId, input),
    getAutoApprovalWorkflows: async (workspaceId, applicationId, query) =>
      (await apiOf(workspaceId)).listAutoApprovalWorkflowsV1(applicationId, query),

    async updateAutoApproval(workspaceId, applicationId, version, mutation) {
      // The version the caller has seen goes along as an entity tag, so a change can be matched
      // with the state it was made from.
      const tag = strongVersion(version, VERSION_INVALID);
      return (await apiOf(workspaceId)).updateAutoApprovalV1(applicationId, tag, mutation);
    },

    async scanAutoApproval(workspaceId, applicationId) {
      try {
        // The `await` matters: without it a rejected request would leave the function without
        // passing the `catch`.
        return await (await apiOf(workspaceId)).scanAutoApprovalV1(applicationId);
      } catch (failure) {
        const code = valueAt(failure, "code");
        // Known reasons why a scan can't run become a result that the caller can show. Anything
        // else stays an exception.
        if (isOneOf(code, scanFailureCodes)) return { failure: code };
        throw failure;
      }
    },

    getAutoApprovalQuestions: async (workspaceId, page, pageSize) =>
      (await apiOf(workspaceId)).listAutoApprovalHumanRequestsV1(page, pageSize),
    answerAutoApprovalQuestion: async (workspaceId, requestId, response) =>
      (await apiOf(workspaceId)).resolveAutoApprovalHumanRequestV1(requestId, { response }),

    getAutoApprovalAdmin: async (workspaceId, applicationId) =>
      (await administratorApi(workspaceId)).getAutoApprovalAdminV1(applicationId),

    async updateAutoApprovalAdmin(workspaceId, applicationId, version, mutation) {
      const tag = strongVersion(version, VERSION_INVALID);
      return (await administratorApi(workspaceId)).updateAutoApprovalAdminV1(applicationId, tag, mutation);
    },

    async getAutoApprovalWorkflowFields(workspaceId, applicationId, workflowTypeId) {
      requireUuid(applicationId, TODO_INVALID);
      // The whole scope is kept, not just its API, because `targetOf` needs the ids of tenant,
      // workspace and member.
      const scope = await core.scopeOf(workspaceId);
      const sample = await scope.api.getAutoApprovalWorkflowSampleV1(
        applicationId,
        workflowTypeId,
        undefined,
      );
      const todo = await scope.api.getExternalTodoV1(sample.todoId);
      // Fields read from another kind of form would be offered for the wrong workflow, so a
      // mismatch is an error here.
      if (!isOfType(todo, applicationId, workflowTypeId))
        throw new Error("OSTREL_KELT_WORKFLOW_IDENTITY_MISMATCH");
      const { engine } = await requireKelt(core);
      return engine.workflowFields(...targetOf(scope, todo), workflowTypeId);
    },

    async getAutoApprovalWorkflowNodes(workspaceId, applicationId, workflowTypeId) {
      requireUuid(applicationId, TODO_INVALID);
      const scope = await core.scopeOf(workspaceId);
      const sample = await scope.api.getAutoApprovalWorkflowSampleV1(applicationId, workflowTypeId, "true");
      const { nodes = [], pendingTodoId } = sample;
      // Without a pending to-do the engine has nothing to read from, so the nodes that the control
      // plane knows are the answer.
      if (pendingTodoId === undefined) return nodes;
      const todo = await scope.api.getExternalTodoV1(pendingTodoId);
      // Unlike with the fields, a mismatch only means that nothing can be added to the known
      // nodes.
      if (!isOfType(todo, applicationId, workflowTypeId)) return nodes;
      try {
        const { engine } = await requireKelt(core);
        return [...nodes, ...(await engine.workflowNodes(...targetOf(scope, todo), workflowTypeId))];
      } catch (failure) {
        // Part of the list is better than none: with two known nodes and a failed login the caller
        // gets those two, but with no known node it gets the failure, since an empty list would
        // look like a workflow without steps.
        if (nodes.length > 0) return nodes;
        throw failure;
      }
    },

    async generateExternalTodoApprovalSuggestion(workspaceId, todoId, locale) {
      requireUuid(todoId, TODO_INVALID);
      const scope = await core.scopeOf(workspaceId);
      const todo = await scope.api.getExternalTodoV1(todoId);
      // Checked before an address is needed: only to-dos of this provider have a form that the
      // engine can read.
      if (todo.providerType !== "OSTREL_KELT") throw new Error("OSTREL_KELT_TODO_REQUIRED");
      const target = targetOf(scope, todo);
      // Keeps the address last seen, which the other modules look up by application id.
      core.applications.set(todo.applicationId, target[1]);
      // Fixes the version of the to-do before its form is read, and both calls of `suggest` send
      // the same one.
      const request = { sourceVersion: todo.sourceVersion, locale };
      const suggest = (workflowContext: string) =>
        scope.api.generateExternalTodoApprovalSuggestionV1(todoId, { ...request, workflowContext });
      let context: string;
      try {
        const { engine } = await requireKelt(core);
        context = await engine.workflowContext(...target);
      } catch (failure) {
        // Passes on a code only; the failure itself might hold details of the form or the login.
        core.reportFailure("UNIFIED_TODO_SUGGESTION_CONTEXT_FETCH_FAILED");
        // The control plane logs the attempt; what it says of it matters less than what went wrong here.
        await suggest("").catch(() => undefined);
        // The caller learns why the form couldn't be read, whether or not the attempt above was
        // logged.
        throw failure;
      }
      // Outside the `try`, so a failed suggestion is neither reported as a failed reading nor
      // requested a second time.
      return suggest(context);
    },
  };
}
