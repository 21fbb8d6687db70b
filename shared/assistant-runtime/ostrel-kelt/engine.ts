import type {
  ExternalTodoContent,
  KeltAuthorizationState,
} from "@corvane/client-sdk/externalTodos/records.ts";
import type {
  AgentWorkflowDetail,
  ExternalTodoActionResult,
  ExternalTodoWorkflowDetail,
  ExternalTodoWorkflowOperation,
  WorkflowHistoryResult,
  WorkflowLogPage,
  WorkflowNode,
  WorkflowRuleField,
  WorkflowTarget,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import type { Locale } from "@corvane/localization/locales.ts";

/**
 * The engine of the office platform Kelt, as its callers see it. The desktop signs in with it; the control
 * plane runs the same engine with its copy of a member's session.
 */

/** Whose login it is, and for which application: the key of every stored session and checkpoint. */
export interface OstrelScope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly applicationId: string;
}

export interface OstrelApplication {
  /** "site:" and the address for a site that a user typed. */
  readonly id: string;
  readonly pcBaseUrl: string;
  readonly apiBaseUrl?: string;
  readonly systemName?: string;
  /** Both only while authorising. */
  readonly oauthClientId?: string;
  readonly oauthClientSecret?: string;
}

export interface OstrelStatus {
  readonly status: KeltAuthorizationState;
  /** False when the login does not reach the workflow pages. */
  readonly workflowAuthorized?: boolean;
  readonly userId?: string;
  readonly userName?: string;
}

/** What engine operations read of a to-do. */
export interface OstrelTodo {
  readonly id: string;
  readonly flowId: string;
  readonly title: string;
  readonly workflowTypeId?: string;
  readonly version?: number;
}

/** A member's login at the platform. It leaves the host only for the control plane's encrypted copy. */
export interface VerifiedWorkflowSession {
  readonly version: 2;
  readonly workflow: WorkflowLogin;
}

export interface WorkflowLogin {
  /** The addresses that the login was made for; the cookies go nowhere else. */
  readonly origin: string;
  readonly apiOrigin: string;
  readonly cookieHeader: string;
  readonly userId: string;
  readonly userName: string;
}

export type AssertCurrent = () => void | Promise<void>;

export type PushTodos = (items: readonly ExternalTodoContent[], observedAt?: string) => Promise<unknown>;

/** Reads the to-do again at the platform and hands it to `push`. */
export type SynchronizeTodo = (push: PushTodos) => Promise<void>;

/**
 * Pending to-dos, those that the member handled, and those that left the list otherwise. All pages of one
 * dimension are read before the next begins.
 */
export const todoSyncDimensions = ["PENDING", "DONE", "CLOSED"] as const;
export type TodoSyncDimension = (typeof todoSyncDimensions)[number];

export interface TodoSyncPage {
  readonly items: readonly ExternalTodoContent[];
  readonly total: number;
  readonly hasMore: boolean;
}

export interface OstrelSite {
  /** An origin. */
  readonly baseUrl: string;
  readonly applicationId?: string;
}

/** What became of an action; a cancelled one never reached the platform, and never will. */
export type WorkflowOutcome = "ACCEPTED" | "REJECTED" | "CANCELLED";

/** A form as text for a model, and its values by the keys that rules refer to. */
export interface WorkflowEvidence {
  /** What is decided on this form names it, so that it holds for no other. */
  readonly formVersion: string;
  /** The step that the form has reached. */
  readonly nodeId?: string | undefined;
  /** The sum that the form is about, as it stands there. */
  readonly amount?: string | undefined;
  readonly context: string;
  /** The text lacks something; the values are complete. */
  readonly isPartial: boolean;
  readonly fields: Readonly<Record<string, string>>;
  /** Those of the form's tables. */
  readonly rows: readonly Readonly<Record<string, string>>[];
}

/** A local login of the platform, handed over by an agent's program on this computer. */
export interface OstrelLocalProfile {
  readonly profile: string;
  readonly baseUrl: string;
  readonly userId: string;
  readonly tenantName: string;
  readonly tirvexId: string;
  readonly cookieHeader: string;
}

export const keltToolNames = ["kelt_session_status", "kelt_authorize", "kelt_api_request"] as const;
export type KeltToolName = (typeof keltToolNames)[number];

export interface KeltToolResult {
  readonly ok: boolean;
  /** JSON text for the agent. */
  readonly output: string;
  readonly metadata: Readonly<Record<string, unknown>> & {
    readonly verification?: "valid" | "invalid" | "missing" | "unreachable";
    readonly applicationId?: string;
    readonly profile?: string;
  };
}

type Call<Values extends readonly unknown[], Result> = (
  scope: OstrelScope,
  application: OstrelApplication,
  ...values: Values
) => Promise<Result>;

/** Failures carry an "OSTREL_KELT_" code as their message, and never an address, a cookie or the platform's text. */
export interface OstrelKeltEngine {
  /** What is stored, or with a check what the platform says. */
  status: Call<[check?: boolean | "verified"], OstrelStatus>;
  ensureAuthorization: Call<
    [
      locale: Locale,
      assertCurrent?: AssertCurrent,
      onOpened?: () => void,
      /** Throws unless the login may open. */
      beforeOpening?: () => Promise<void>,
    ],
    OstrelStatus
  >;
  /** Brings the window of a pending authorisation to the front. */
  reopenAuthorization(scope: OstrelScope): Promise<void>;
  revoke(scope: OstrelScope): Promise<void>;
  verifiedWorkflowSession: Call<[], VerifiedWorkflowSession | undefined>;
  /** When the last authorisation was stored, in milliseconds; 0 without one. */
  storedAuthorizationAt(scope: OstrelScope): Promise<number>;
  importLocalProfile: Call<[profile: OstrelLocalProfile, assertCurrent: AssertCurrent], OstrelStatus>;

  todoSyncPage: Call<[dimension: TodoSyncDimension, page: number, doneSince?: string], TodoSyncPage>;
  synchronizeWorkflowTodo: Call<[todo: OstrelTodo, push: PushTodos], void>;

  workflowDetail: Call<
    [
      todo: OstrelTodo,
      options: {
        readonly actionsOnly: boolean;
        readonly markReadOnOpen: boolean;
        readonly verifyAuthorization: boolean;
      },
      onMarkedRead?: (synchronize: SynchronizeTodo) => void,
    ],
    ExternalTodoWorkflowDetail
  >;
  workflowDetailForAgent: Call<[todo: OstrelTodo, page: number], AgentWorkflowDetail>;
  workflowLog: Call<
    [todo: OstrelTodo, query: { readonly page: number; readonly pageSize: number }],
    WorkflowLogPage
  >;
  workflowFields: Call<[todo: OstrelTodo, workflowTypeId: string], readonly WorkflowRuleField[]>;
  workflowNodes: Call<[todo: OstrelTodo, workflowTypeId: string], readonly WorkflowNode[]>;
  /** The form and its history as text, for a model that judges. */
  workflowContext: Call<[todo: Pick<OstrelTodo, "flowId" | "title">], string>;
  /** One reading of the form for whoever judges it. */
  workflowEvidence: Call<[todo: Pick<OstrelTodo, "flowId" | "title">], WorkflowEvidence>;
  rejectTargets: Call<[todo: OstrelTodo], readonly WorkflowTarget[]>;
  searchRelatedHistory: Call<[todo: OstrelTodo, query: string], WorkflowHistoryResult>;
  workflowOpenUrl: Call<[todo: OstrelTodo], string>;

  /** Every action but marking as read names the form on which it was decided. */
  processWorkflow: Call<
    [todo: OstrelTodo, operation: ExternalTodoWorkflowOperation],
    ExternalTodoActionResult
  >;
  /**
   * With `useWorkflowSkill` the engine chooses the platform's action; else `actionId` names it. Whoever gives
   * the action an id can ask for its outcome later, also with another engine.
   */
  processWorkflowForAgent: Call<
    [
      todo: OstrelTodo,
      operation: ExternalTodoWorkflowOperation,
      useWorkflowSkill: boolean,
      operationId?: string,
    ],
    ExternalTodoActionResult
  >;
  workflowOutcome: Call<[todo: Pick<OstrelTodo, "flowId">, operationId: string], WorkflowOutcome>;

  /** The site that a member last used in the workbench. */
  preferredWorkbenchSite(scope: Omit<OstrelScope, "applicationId">): Promise<OstrelSite | undefined>;
  rememberWorkbenchSite(
    scope: Omit<OstrelScope, "applicationId">,
    site: OstrelSite,
    assertCurrent: AssertCurrent,
  ): Promise<void>;
  invokeWorkbenchTool: Call<
    [
      name: KeltToolName,
      input: Readonly<Record<string, unknown>>,
      locale: Locale | undefined,
      recoverMissingCli?: (failure: unknown) => Promise<unknown>,
    ],
    KeltToolResult
  >;
  /** Fails with a set-up code when the command-line tool is missing or broken. */
  verifyInstalledCli(): Promise<void>;
}

/** Where a synchronisation can resume: what was done before `doneSince` is not read again. */
export interface TodoSyncCheckpoint {
  readonly doneSince: string;
  readonly completedAt: string;
}

export interface TodoSyncCheckpoints {
  load(binding: string): Promise<TodoSyncCheckpoint | undefined>;
  complete(binding: string, startedAt: string, completedAt: string): Promise<void>;
}

/** The separate browser in which people sign in. `key` is 64 lower-case hexadecimal digits. */
export interface OstrelAuthorizationBrowser {
  open(url: string, key: string, signal?: AbortSignal): Promise<void>;
  /** Waits for the platform's own session after the OAuth login. */
  cookieHeader(origin: string, key: string, signal?: AbortSignal): Promise<string>;
  /** Resolves once a person has closed the key's page, and never else. */
  untilClosed?(key: string, signal: AbortSignal): Promise<void>;
  /** Closes the key's window and deletes its logins. */
  forget?(key: string): Promise<void>;
}

/**
 * Where the engine keeps its records. They hold logins: the desktop seals them on disk, and the control plane
 * gives a member's session from its encrypted copy. Names consist of letters, digits and "-".
 */
export interface OstrelStorage {
  read(name: string): Promise<string | undefined>;
  write(name: string, text: string): Promise<void>;
  remove(name: string): Promise<void>;
}

export interface OstrelKeltOptions {
  readonly storage: OstrelStorage;
  readonly fetchImpl?: typeof fetch;
  /** Without it nobody can sign in, as on the control plane. */
  readonly authorizationBrowser?: OstrelAuthorizationBrowser;
  /** The verified entry script of the vendor's command-line tool. */
  readonly resolveCli?: () => Promise<string>;
}
