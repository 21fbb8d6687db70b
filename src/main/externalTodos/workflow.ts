import type { OstrelKeltEngine, PushTodos } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import { TODO_DONE, TODO_PENDING, type ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import type {
  ExternalTodoActionResult,
  ExternalTodoWorkflowOperation,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { safeDesktopApplicationUrl } from "../shell/endpoints.ts";
import {
  messageOf,
  ostrelApplication,
  ostrelScope,
  requireKelt,
  requireUuid,
  type ExternalTodoCore,
  type NamedApplication,
} from "./core.ts";
import type { ExternalTodoWorkflow } from "./members.ts";

interface KeltTodo {
  readonly scope: WorkspaceApiScope;
  readonly todo: ExternalTodo;
  readonly application: NamedApplication;
  readonly engine: OstrelKeltEngine;
  /** The engine's first arguments. */
  readonly target: readonly [ReturnType<typeof ostrelScope>, NamedApplication, ExternalTodo];
}

const SYNC_FAILED = "OSTREL_KELT_TODO_SYNC_FAILED";

export function externalTodoWorkflow(core: ExternalTodoCore): ExternalTodoWorkflow {
  async function readTodo(workspaceId: string, todoId: string) {
    requireUuid(todoId, "DESKTOP_UNIFIED_TODO_INVALID");
    const scope = await core.scopeOf(workspaceId);
    return { scope, todo: await scope.api.getExternalTodoV1(todoId) };
  }

  async function keltTodo(workspaceId: string, todoId: string, remembers = false): Promise<KeltTodo> {
    const { scope, todo } = await readTodo(workspaceId, todoId);
    if (todo.providerType !== "OSTREL_KELT") throw new Error("OSTREL_KELT_TODO_REQUIRED");
    const application = ostrelApplication(todo);
    if (remembers) core.applications.set(application.id, application);
    const { engine } = await requireKelt(core);
    const target = [ostrelScope(scope, application.id), application, todo] as const;
    return { scope, todo, application, engine, target };
  }

  /** Fails once somebody else is signed in. */
  const pushTo =
    (scope: WorkspaceApiScope, applicationId: string): PushTodos =>
    async (items, observedAt) =>
      (await scope.renew()).api.syncExternalTodoBatchV1(applicationId, { items, observedAt });

  async function authorizedTodo(workspaceId: string, todoId: string, check: boolean): Promise<ExternalTodo> {
    const { scope, todo } = await readTodo(workspaceId, todoId);
    if (todo.providerType !== "OSTREL_KELT") return todo;
    const application = ostrelApplication(todo);
    if (!check) core.applications.set(application.id, application);
    const { engine } = await requireKelt(core);
    const { status } = await engine.status(ostrelScope(scope, application.id), application, check);
    if (status !== "AUTHORIZED") throw new Error("OSTREL_KELT_AUTH_REQUIRED");
    return todo;
  }

  /** The platform has acted; whatever fails here, the action is not sent again. */
  async function updateCloud(
    { scope, todo, engine, target }: KeltTodo,
    { action }: ExternalTodoWorkflowOperation,
  ): Promise<void> {
    try {
      if (action === "MARK_READ") {
        const tag = strongVersion(todo.version, SYNC_FAILED);
        await scope.api.completeExternalTodoV1(todo.id, tag);
      } else await engine.synchronizeWorkflowTodo(...target, pushTo(scope, todo.applicationId));
    } catch {
      core.reportFailure(SYNC_FAILED, `action=${action}`);
      if (action === "MARK_READ") throw new Error(SYNC_FAILED);
    }
  }

  async function execute(
    workspaceId: string,
    todoId: string,
    operation: ExternalTodoWorkflowOperation,
    perform: (found: KeltTodo) => Promise<ExternalTodoActionResult>,
    isAgent: boolean,
  ): Promise<ExternalTodoActionResult> {
    const found = await keltTodo(workspaceId, todoId, true);
    const { todo, engine, target } = found;
    const { action } = operation;
    if (todo.isRemark === TODO_DONE) {
      if (isAgent) throw new Error("OSTREL_KELT_TODO_NOT_PENDING");
      return { action, completed: true, outcome: "COMPLETED", submitTargets: [] };
    }
    if (todo.isRemark !== TODO_PENDING) throw new Error("OSTREL_KELT_TODO_NOT_ACTIONABLE");
    const [owner, application] = target;
    const { status } = await engine.status(owner, application, true);
    if (status !== "AUTHORIZED") throw new Error("OSTREL_KELT_AUTH_REQUIRED");
    let result: ExternalTodoActionResult;
    try {
      result = await perform(found);
    } catch (failure) {
      const { ostrelWorkflowApplyDiagnostic } =
        await import("@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts");
      const isCode = /^OSTREL_KELT_[A-Z_]+$/.test(messageOf(failure));
      const facts = Object.entries(ostrelWorkflowApplyDiagnostic(failure)).map((fact) => fact.join("="));
      const code = isCode ? messageOf(failure) : "OSTREL_KELT_REQUEST_FAILED";
      core.reportFailure(code, [`action=${action}`, ...facts].join("; "));
      throw failure;
    }
    if (result.completed || result.outcome === "ACTION_SUCCEEDED") await updateCloud(found, operation);
    return result;
  }

  return {
    getExternalTodo: (workspaceId, todoId) => authorizedTodo(workspaceId, todoId, false),
    getExternalTodoForAgent: (workspaceId, todoId) => authorizedTodo(workspaceId, todoId, true),

    async getExternalTodoWorkflowDetail(workspaceId, todoId, actionsOnly = false, markReadOnOpen = false) {
      const { scope, todo, engine, target } = await keltTodo(workspaceId, todoId, true);
      const mayMark = markReadOnOpen && !actionsOnly;
      const options = {
        actionsOnly,
        markReadOnOpen: mayMark && todo.isRemark === TODO_PENDING && todo.operatedAt === undefined,
        verifyAuthorization: !actionsOnly,
      };
      if (!mayMark) return engine.workflowDetail(...target, options);
      return engine.workflowDetail(...target, options, (synchronize) => {
        // Nobody waits for it: the list follows the control plane's event.
        setImmediate(() => {
          synchronize(pushTo(scope, todo.applicationId)).catch(() => core.reportFailure(SYNC_FAILED));
        });
      });
    },

    async getExternalTodoWorkflowDetailForAgent(workspaceId, todoId, page = 1) {
      await authorizedTodo(workspaceId, todoId, true);
      const { engine, target } = await keltTodo(workspaceId, todoId);
      return engine.workflowDetailForAgent(...target, page);
    },

    async searchExternalTodoHistory(workspaceId, todoId, query, expectedActorId) {
      const { scope, engine, target } = await keltTodo(workspaceId, todoId);
      if (expectedActorId !== undefined && expectedActorId !== scope.actorId) throw identityChanged();
      const history = await engine.searchRelatedHistory(...target, query);
      await scope.verify();
      return history;
    },

    async listExternalTodoRejectTargets(workspaceId, todoId) {
      const { todo, engine, target } = await keltTodo(workspaceId, todoId, true);
      if (todo.isRemark !== TODO_PENDING) throw new Error("OSTREL_KELT_TODO_NOT_ACTIONABLE");
      return engine.rejectTargets(...target);
    },

    async getExternalTodoWorkflowLog(workspaceId, todoId, query) {
      const { engine, target } = await keltTodo(workspaceId, todoId);
      return engine.workflowLog(...target, query);
    },

    processExternalTodo: (workspaceId, todoId, operation) =>
      execute(
        workspaceId,
        todoId,
        operation,
        ({ engine, target }) => engine.processWorkflow(...target, operation),
        false,
      ),

    processExternalTodoForAgent: (workspaceId, todoId, operation, useWorkflowSkill = false) =>
      execute(
        workspaceId,
        todoId,
        operation,
        ({ engine, target }) => engine.processWorkflowForAgent(...target, operation, useWorkflowSkill),
        true,
      ),

    async openExternalTodoSource(workspaceId, todoId) {
      const { scope, todo } = await readTodo(workspaceId, todoId);
      const { authorization, kelt } = core;
      let address = todo.detailUrl;
      if (todo.providerType === "OSTREL_KELT" && todo.pcBaseUrl && kelt) {
        const application = ostrelApplication(todo);
        const { engine } = await kelt.load();
        address = await engine.workflowOpenUrl(ostrelScope(scope, application.id), application, todo);
      }
      if (!address) throw new Error("DESKTOP_UNIFIED_TODO_URL_MISSING");
      const url = safeDesktopApplicationUrl(address, "DESKTOP_UNIFIED_TODO_URL_INVALID");
      if (!authorization) throw new Error("DESKTOP_EXTERNAL_AUTHORIZATION_UNAVAILABLE");
      await authorization.open(url.href);
    },
  };
}
