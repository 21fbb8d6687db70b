import { randomBytes } from "node:crypto";
import { formAmount } from "@corvane/client-sdk/externalTodos/formText.ts";
import type {
  ExternalTodoActionResult,
  ExternalTodoWorkflowDetail,
  ExternalTodoWorkflowOperation,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { defaultLocale, type Locale } from "@corvane/localization";
import { isOstrelCliSetupRequired } from "./cliSetup.ts";
import { AUTH_EXPIRED, KeltConnection, LostResponse, PLATFORM_UNREACHABLE } from "./connection.ts";
import type {
  AssertCurrent,
  KeltToolName,
  KeltToolResult,
  OstrelApplication,
  OstrelKeltEngine,
  OstrelKeltOptions,
  OstrelLocalProfile,
  OstrelScope,
  OstrelSite,
  OstrelStatus,
  OstrelTodo,
  PushTodos,
  SynchronizeTodo,
  TodoSyncDimension,
  VerifiedWorkflowSession,
  WorkflowEvidence,
  WorkflowLogin,
  WorkflowOutcome,
} from "./engine.ts";
import { signInWithBrowser } from "./ostrelKeltStandardOAuth.ts";
import {
  performWorkflow,
  readOutcome,
  readPlatformDetail,
  UncertainOperations,
} from "./ostrelKeltSubmitFlow.ts";
import { agentDetail, workflowContextText } from "./ostrelKeltTodoContext.ts";
import {
  detailWithoutWorkflow,
  formVersionOf,
  formValues,
  processingMode,
  workflowDetail,
} from "./ostrelKeltWorkflowCapabilities.ts";
import { workflowRequestLog } from "./ostrelKeltWorkflowLog.ts";
import {
  currentUserSchema,
  definitionSchema,
  KELT_PATHS,
  peopleSchema,
  relatedSchema,
  WORKFLOW_COOKIE,
} from "./protocol.ts";
import { OstrelSessions, type StoredSession } from "./sessions.ts";
import { originsOf, requireOrigin } from "./sites.ts";
import { readSyncPage, readTodo } from "./todoSync.ts";
import { apiRequest, isCliInput, sessionStatus } from "./workbenchTools.ts";
import { workflowPageUrl } from "./workflowPage.ts";

export * from "./apiInput.ts";
export { executeOstrelCli, ostrelCliAuthorizationUrl, ostrelCliReadOnly } from "./cli.ts";
export type * from "./engine.ts";
export { parseSharedLogin, storageWithLogin } from "./sessions.ts";
export { ostrelKeltSiteOrigin, selectOstrelKeltSite } from "./sites.ts";
export { OstrelTodoSyncStateStore, ostrelTodoSyncDate, synchronizeOstrelTodoPages } from "./todoSync.ts";

const SIGN_IN_TIMEOUT_MS = 10 * 60_000;
const GUARD_INTERVAL_MS = 3000;
const LOGOUT_TIMEOUT_MS = 3000;
const CONTEXT_LOG_SIZE = 50;

interface PendingSignIn {
  readonly controller: AbortController;
  /** Known once the browser shows it. */
  url?: string;
}

const keyOf = ({ tenantId, workspaceId, actorId, applicationId }: OstrelScope) =>
  JSON.stringify([tenantId, workspaceId, actorId, applicationId]);

const isCode = (failure: unknown, code: string) => failure instanceof Error && failure.message === code;

export class DesktopOstrelKeltService implements OstrelKeltEngine {
  readonly #options: OstrelKeltOptions;
  readonly #sessions: OstrelSessions;
  readonly #signIns = new Map<string, PendingSignIn>();
  /** Each login has a browser profile of its own, so that a revoked one leaves nothing to the next. */
  readonly #browserKeys = new Map<string, string>();
  readonly #uncertain = new Map<string, UncertainOperations>();

  constructor(options: OstrelKeltOptions) {
    this.#options = options;
    this.#sessions = new OstrelSessions(options.storage);
  }

  #connection(login: WorkflowLogin): KeltConnection {
    return new KeltConnection(login, this.#options.fetchImpl);
  }

  async #requireSession(scope: OstrelScope, application: OstrelApplication): Promise<StoredSession> {
    const session = await this.#sessions.of(scope, application);
    if (!session) throw new Error("OSTREL_KELT_AUTH_REQUIRED");
    if (session.isExpired) throw new Error(AUTH_EXPIRED);
    return session;
  }

  async #using<Result>(
    scope: OstrelScope,
    { workflow }: StoredSession,
    run: (connection: KeltConnection) => Promise<Result>,
  ): Promise<Result> {
    try {
      return await run(this.#connection(workflow));
    } catch (failure) {
      if (isCode(failure, AUTH_EXPIRED)) await this.#sessions.expire(scope, workflow);
      throw failure;
    }
  }

  async #use<Result>(
    scope: OstrelScope,
    application: OstrelApplication,
    run: (connection: KeltConnection) => Promise<Result>,
  ): Promise<Result> {
    const session = await this.#requireSession(scope, application);
    if (!session.canUseWorkflows) throw new Error("OSTREL_KELT_WORKFLOW_AUTH_REQUIRED");
    return this.#using(scope, session, run);
  }

  #uncertainOf(scope: OstrelScope): UncertainOperations {
    const operations = this.#uncertain.get(keyOf(scope)) ?? new UncertainOperations();
    this.#uncertain.set(keyOf(scope), operations);
    return operations;
  }

  async status(
    scope: OstrelScope,
    application: OstrelApplication,
    check: boolean | "verified" = false,
  ): Promise<OstrelStatus> {
    const session = await this.#sessions.of(scope, application);
    if (!session) return { status: "AUTH_REQUIRED" };
    const { userId, userName } = session.workflow;
    if (!check) {
      const { canUseWorkflows: workflowAuthorized, isExpired } = session;
      return { status: isExpired ? "EXPIRED" : "AUTHORIZED", workflowAuthorized, userId, userName };
    }
    try {
      const user = await this.#using(scope, session, (connection) => this.#currentUser(connection));
      const workflowAuthorized = user.canUseWorkflows !== false;
      // Something between here and the platform, such as a hotel's network, may have refused it meanwhile.
      if (session.isExpired || session.canUseWorkflows !== workflowAuthorized)
        await this.#sessions.write(scope, session.workflow, workflowAuthorized);
      return { status: "AUTHORIZED", workflowAuthorized, userId, userName };
    } catch (failure) {
      if (isCode(failure, AUTH_EXPIRED)) return { status: "EXPIRED", userId, userName };
      throw failure;
    }
  }

  async #currentUser(connection: KeltConnection) {
    const user = await connection.query(KELT_PATHS.currentUser, {}, currentUserSchema);
    const { userId } = connection.login;
    if (userId !== "" && user.userId !== userId) throw new Error(AUTH_EXPIRED);
    return user;
  }

  /** Stores a login once the platform has said whose it is. */
  async #storeLogin(
    scope: OstrelScope,
    application: OstrelApplication,
    login: Pick<WorkflowLogin, "cookieHeader" | "userId">,
    assertCurrent: AssertCurrent,
  ): Promise<OstrelStatus> {
    const workflow = { ...originsOf(application), ...login, userName: "" };
    const { userName, canUseWorkflows = true } = await this.#currentUser(this.#connection(workflow));
    await assertCurrent();
    await this.#sessions.write(scope, { ...workflow, userName }, canUseWorkflows);
    return { status: "AUTHORIZED", workflowAuthorized: canUseWorkflows, userId: login.userId, userName };
  }

  async ensureAuthorization(
    scope: OstrelScope,
    application: OstrelApplication,
    locale: Locale,
    assertCurrent: AssertCurrent = () => undefined,
    onOpened: () => void = () => undefined,
    beforeOpening: () => Promise<void> = async () => undefined,
  ): Promise<OstrelStatus> {
    const known = await this.status(scope, application, "verified");
    await assertCurrent();
    if (known.status === "AUTHORIZED" && known.workflowAuthorized) return known;
    const { authorizationBrowser: browser, fetchImpl = fetch } = this.#options;
    if (!browser) throw new Error("OSTREL_KELT_AUTHORIZATION_UNAVAILABLE");
    // Whoever doesn't want to sign in there needs no tool installed for it.
    await beforeOpening();
    await assertCurrent();
    const entry = await this.#resolveCli();

    const key = keyOf(scope);
    this.#signIns.get(key)?.controller.abort(new Error("OSTREL_KELT_AUTHORIZATION_REPLACED"));
    const pending: PendingSignIn = { controller: new AbortController() };
    this.#signIns.set(key, pending);
    const { signal } = pending.controller;
    const cancel = (failure: unknown) => pending.controller.abort(failure);
    const deadline = setTimeout(cancel, SIGN_IN_TIMEOUT_MS, new Error("OSTREL_KELT_AUTHORIZATION_CANCELLED"));
    // People take minutes, in which they may sign out of the product.
    const guard = setInterval(() => void (async () => assertCurrent())().catch(cancel), GUARD_INTERVAL_MS);
    try {
      const login = await signInWithBrowser({
        application,
        locale,
        entry,
        browser,
        key: this.#browserKey(key),
        fetchImpl,
        signal,
        onOpened: (url) => {
          pending.url = url;
          const cancelled = new Error("OSTREL_KELT_AUTHORIZATION_CANCELLED");
          browser.untilClosed?.(this.#browserKey(key), signal).then(
            () => cancel(cancelled),
            () => undefined,
          );
          onOpened();
        },
      });
      return await this.#storeLogin(scope, application, login, async () => {
        await assertCurrent();
        signal.throwIfAborted();
      });
    } catch (failure) {
      // Whoever ended it says why; the browser only notices that it ended.
      signal.throwIfAborted();
      throw failure;
    } finally {
      clearTimeout(deadline);
      clearInterval(guard);
      // Nobody waits for its page to be closed any more.
      pending.controller.abort();
      if (this.#signIns.get(key) === pending) this.#signIns.delete(key);
    }
  }

  #browserKey(key: string): string {
    const browserKey = this.#browserKeys.get(key) ?? randomBytes(32).toString("hex");
    this.#browserKeys.set(key, browserKey);
    return browserKey;
  }

  #resolveCli(): Promise<string> {
    const { resolveCli } = this.#options;
    if (!resolveCli) throw new Error("OSTREL_KELT_CLI_INSTALLATION_REQUIRED");
    return resolveCli();
  }

  async reopenAuthorization(scope: OstrelScope): Promise<void> {
    const pending = this.#signIns.get(keyOf(scope));
    if (pending?.url === undefined) return;
    await this.#options.authorizationBrowser?.open(
      pending.url,
      this.#browserKey(keyOf(scope)),
      pending.controller.signal,
    );
  }

  async revoke(scope: OstrelScope): Promise<void> {
    const key = keyOf(scope);
    this.#signIns.get(key)?.controller.abort(new Error("OSTREL_KELT_AUTHORIZATION_CANCELLED"));
    const browserKey = this.#browserKeys.get(key);
    this.#browserKeys.delete(key);
    this.#uncertain.delete(key);
    const session = await this.#sessions.stored(scope);
    await this.#sessions.remove(scope);
    // Its window would stay signed in.
    if (browserKey) await this.#options.authorizationBrowser?.forget?.(browserKey);
    if (!session) return;
    // The login is gone from here in any case; the platform is told so that it ends there as well.
    await this.#connection(session.workflow)
      .send(KELT_PATHS.logout, { method: "POST" }, LOGOUT_TIMEOUT_MS)
      .then((response) => response.body?.cancel())
      .catch(() => undefined);
  }

  async verifiedWorkflowSession(
    scope: OstrelScope,
    application: OstrelApplication,
  ): Promise<VerifiedWorkflowSession | undefined> {
    const { status, workflowAuthorized } = await this.status(scope, application, "verified");
    if (status !== "AUTHORIZED" || workflowAuthorized === false) return undefined;
    const session = await this.#sessions.of(scope, application);
    return session && { version: 2, workflow: session.workflow };
  }

  async storedAuthorizationAt(scope: OstrelScope): Promise<number> {
    const session = await this.#sessions.stored(scope);
    return session && !session.isExpired ? session.storedAt : 0;
  }

  async importLocalProfile(
    scope: OstrelScope,
    application: OstrelApplication,
    { baseUrl, userId, cookieHeader, tirvexId }: OstrelLocalProfile,
    assertCurrent: AssertCurrent,
  ): Promise<OstrelStatus> {
    if (requireOrigin(baseUrl) !== originsOf(application).origin)
      throw new Error("OSTREL_KELT_SCOPE_INVALID");
    const hasSession = cookieHeader.split(/;\s*/).includes(`${WORKFLOW_COOKIE}=${tirvexId}`);
    if (!hasSession) throw new Error("OSTREL_KELT_SESSION_INVALID");
    return this.#storeLogin(scope, application, { userId, cookieHeader }, assertCurrent);
  }

  todoSyncPage(
    scope: OstrelScope,
    application: OstrelApplication,
    dimension: TodoSyncDimension,
    page: number,
    doneSince?: string,
  ) {
    return this.#use(scope, application, (connection) =>
      readSyncPage(connection, dimension, page, doneSince),
    );
  }

  synchronizeWorkflowTodo(
    scope: OstrelScope,
    application: OstrelApplication,
    { flowId }: OstrelTodo,
    push: PushTodos,
  ): Promise<void> {
    return this.#use(scope, application, async (connection) => {
      await push([await readTodo(connection, flowId)]);
    });
  }

  async #isUncertain(scope: OstrelScope, connection: KeltConnection, requestId: string): Promise<boolean> {
    return (await this.#uncertainOf(scope).settle(connection, requestId)) === "UNKNOWN";
  }

  /** Reading the form also verifies the login, so `verifyAuthorization` needs no request of its own. */
  async workflowDetail(
    scope: OstrelScope,
    application: OstrelApplication,
    todo: OstrelTodo,
    { actionsOnly, markReadOnOpen }: Parameters<OstrelKeltEngine["workflowDetail"]>[3],
    onMarkedRead?: (synchronize: SynchronizeTodo) => void,
  ): Promise<ExternalTodoWorkflowDetail> {
    const session = await this.#requireSession(scope, application);
    if (!session.canUseWorkflows) return detailWithoutWorkflow(todo);
    return this.#using(scope, session, async (connection) => {
      const isUncertain = await this.#isUncertain(scope, connection, todo.flowId);
      const detail = await readPlatformDetail(connection, todo.flowId);
      if (markReadOnOpen && !isUncertain && processingMode(detail) === "READ") {
        const isMarked = await this.#markRead(scope, application, todo).catch(() => false);
        if (isMarked) onMarkedRead?.((push) => this.synchronizeWorkflowTodo(scope, application, todo, push));
      }
      return workflowDetail(connection, detail, isUncertain, actionsOnly);
    });
  }

  async #markRead(scope: OstrelScope, application: OstrelApplication, todo: OstrelTodo): Promise<boolean> {
    const { completed } = await this.processWorkflow(scope, application, todo, {
      action: "MARK_READ",
      opinion: "",
      recipientIds: [],
      agentId: "",
      rejectType: 0,
      rejectNodeId: "",
      submitTargetId: "",
    });
    return completed;
  }

  workflowDetailForAgent(scope: OstrelScope, application: OstrelApplication, todo: OstrelTodo, page: number) {
    return this.#use(scope, application, async (connection) => {
      const isUncertain = await this.#isUncertain(scope, connection, todo.flowId);
      const detail = await readPlatformDetail(connection, todo.flowId);
      return agentDetail(todo, detail, isUncertain, page);
    });
  }

  workflowLog(
    scope: OstrelScope,
    application: OstrelApplication,
    { flowId: requestId }: OstrelTodo,
    { page, pageSize }: { readonly page: number; readonly pageSize: number },
  ) {
    return this.#use(scope, application, async (connection) => {
      const query = { requestId, current: page, size: pageSize };
      return workflowRequestLog(await connection.queryRaw(KELT_PATHS.log, query), page, pageSize);
    });
  }

  #definition(scope: OstrelScope, application: OstrelApplication, workflowId: string) {
    return this.#use(scope, application, (connection) =>
      connection.query(KELT_PATHS.workflowDefinition, { workflowId }, definitionSchema),
    );
  }

  async workflowFields(
    scope: OstrelScope,
    application: OstrelApplication,
    _todo: OstrelTodo,
    workflowTypeId: string,
  ) {
    const { fields, tables } = await this.#definition(scope, application, workflowTypeId);
    return [
      ...fields.map(({ key, label, type }) => ({ key: `field:${key}`, label, type })),
      ...tables.flatMap((table) =>
        table.columns.map(({ key, label }) => ({
          key: `detail:${table.key}.${key}`,
          label: `${table.label} · ${label}`,
          type: "TEXT" as const,
        })),
      ),
    ];
  }

  async workflowNodes(
    scope: OstrelScope,
    application: OstrelApplication,
    _todo: OstrelTodo,
    workflowTypeId: string,
  ) {
    return (await this.#definition(scope, application, workflowTypeId)).nodes;
  }

  async workflowContext(
    scope: OstrelScope,
    application: OstrelApplication,
    todo: Pick<OstrelTodo, "flowId" | "title">,
  ): Promise<string> {
    return (await this.workflowEvidence(scope, application, todo)).context;
  }

  workflowEvidence(
    scope: OstrelScope,
    application: OstrelApplication,
    { flowId: requestId }: Pick<OstrelTodo, "flowId">,
  ): Promise<WorkflowEvidence> {
    return this.#use(scope, application, async (connection) => {
      const [detail, log] = await Promise.all([
        readPlatformDetail(connection, requestId),
        connection.queryRaw(KELT_PATHS.log, { requestId, current: 1, size: CONTEXT_LOG_SIZE }),
      ]);
      const context = workflowContextText(detail, workflowRequestLog(log, 1, CONTEXT_LOG_SIZE));
      const { nodeId } = detail;
      const amount = formAmount(detail.fields);
      return { ...context, formVersion: formVersionOf(detail), nodeId, amount, ...formValues(detail) };
    });
  }

  rejectTargets(scope: OstrelScope, application: OstrelApplication, { flowId: requestId }: OstrelTodo) {
    return this.#use(scope, application, async (connection) => {
      const { records } = await connection.query(KELT_PATHS.rejectNodes, { requestId }, peopleSchema);
      return records;
    });
  }

  searchRelatedHistory(
    scope: OstrelScope,
    application: OstrelApplication,
    { flowId: requestId }: OstrelTodo,
    query: string,
  ) {
    return this.#use(scope, application, async (connection) => {
      const found = await connection.query(KELT_PATHS.relatedRequests, { requestId, query }, relatedSchema);
      const items = found.records.map(({ requestId: flowId, requestName, finishTime, ...rest }) => ({
        flowId,
        title: requestName,
        ...(rest.workflowName && { workflowName: rest.workflowName }),
        ...(finishTime && { finishedAt: finishTime }),
        ...(rest.result && { result: rest.result }),
      }));
      return { available: true, items };
    });
  }

  async workflowOpenUrl(_scope: OstrelScope, application: OstrelApplication, { flowId }: OstrelTodo) {
    return workflowPageUrl(originsOf(application).origin, flowId);
  }

  async processWorkflow(
    scope: OstrelScope,
    application: OstrelApplication,
    todo: OstrelTodo,
    operation: ExternalTodoWorkflowOperation,
  ): Promise<ExternalTodoActionResult> {
    const session = await this.#requireSession(scope, application);
    // Such a to-do is only ticked off in the product.
    if (!session.canUseWorkflows && operation.action === "MARK_READ")
      return { action: "MARK_READ", completed: true, outcome: "COMPLETED", submitTargets: [] };
    return this.#use(scope, application, async (connection) => {
      const detail = await readPlatformDetail(connection, todo.flowId);
      const actor = { uncertain: this.#uncertainOf(scope), isAgent: false };
      return performWorkflow(connection, todo, operation, actor, detail);
    });
  }

  processWorkflowForAgent(
    scope: OstrelScope,
    application: OstrelApplication,
    todo: OstrelTodo,
    operation: ExternalTodoWorkflowOperation,
    useWorkflowSkill: boolean,
    operationId?: string,
  ): Promise<ExternalTodoActionResult> {
    return this.#use(scope, application, async (connection) => {
      if (!useWorkflowSkill && operation.actionId === undefined)
        throw new Error("OSTREL_KELT_TODO_NOT_ACTIONABLE");
      const detail = await readPlatformDetail(connection, todo.flowId);
      const actor = { uncertain: this.#uncertainOf(scope), isAgent: true, operationId };
      return performWorkflow(connection, todo, operation, actor, detail);
    });
  }

  workflowOutcome(
    scope: OstrelScope,
    application: OstrelApplication,
    { flowId }: Pick<OstrelTodo, "flowId">,
    operationId: string,
  ): Promise<WorkflowOutcome> {
    return this.#use(scope, application, (connection) => readOutcome(connection, flowId, operationId));
  }

  preferredWorkbenchSite(member: Omit<OstrelScope, "applicationId">): Promise<OstrelSite | undefined> {
    return this.#sessions.site(member);
  }

  async rememberWorkbenchSite(
    member: Omit<OstrelScope, "applicationId">,
    site: OstrelSite,
    assertCurrent: AssertCurrent,
  ): Promise<void> {
    await assertCurrent();
    await this.#sessions.writeSite(member, site);
  }

  async invokeWorkbenchTool(
    scope: OstrelScope,
    application: OstrelApplication,
    name: KeltToolName,
    input: Readonly<Record<string, unknown>>,
    _locale: Locale = defaultLocale,
    recoverMissingCli?: (failure: unknown) => Promise<unknown>,
  ): Promise<KeltToolResult> {
    if (name !== "kelt_api_request")
      return sessionStatus(application, await this.status(scope, application, input["live"] === true));
    const request = () =>
      this.#use(scope, application, (connection) => apiRequest(connection, input, () => this.#resolveCli()));
    try {
      return await request();
    } catch (failure) {
      // The tool is missing before anything is sent.
      if (!isCliInput(input) || !isOstrelCliSetupRequired(failure) || !recoverMissingCli) throw failure;
      await recoverMissingCli(failure);
      return request();
    }
  }

  async verifyInstalledCli(): Promise<void> {
    await this.#resolveCli();
  }
}

/** What diagnostics may say of a failed action: how far it came, and nothing of the platform's answer. */
export function ostrelWorkflowApplyDiagnostic(failure: unknown): Readonly<Record<string, string>> {
  if (failure instanceof LostResponse) return { stage: "response" };
  if (isCode(failure, PLATFORM_UNREACHABLE)) return { stage: "connection" };
  return { stage: isCode(failure, "OSTREL_KELT_OPERATION_REJECTED") ? "platform" : "checks" };
}
