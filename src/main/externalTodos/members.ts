/*
 * Declares what the modules for outside to-dos offer to each other, to the host and to agents;
 * being types only, it leaves nothing at run time. Several contracts are derived from the shared
 * request tables and then restate or add methods whose signatures are given here, so a change to a
 * table reaches them by itself. An authorisation ties the middle part together: the settings begin
 * it, and where the tool is missing the host's setup hands a target to the companion, which gets
 * the settings to install with and the target to finish.
 */
import type {
  KeltToolResult,
  OstrelApplication,
  OstrelLocalProfile,
} from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import type {
  AutoApprovalActivityPage,
  AutoApprovalAdminMutation,
  AutoApprovalAdminSettings,
  AutoApprovalMutation,
  AutoApprovalQuestionPage,
  AutoApprovalSettings,
  AutoApprovalTrialInput,
  AutoApprovalTrialResult,
  AutoApprovalWorkflowPage,
  AutoApprovalWorkflowQuery,
  ParsedActivityQuery,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import type {
  AgentTodoPage,
  AuthorizedExternalTodoPage,
  ExternalTodo,
  ExternalTodoAuthorizationResult,
  ExternalTodoQuery,
} from "@corvane/client-sdk/externalTodos/records.ts";
import type {
  AgentWorkflowDetail,
  ExternalTodoActionResult,
  ExternalTodoWorkflowOperation,
  WorkflowHistoryResult,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type {
  autoApprovalRequests,
  externalTodoAuthorizationRequests,
  externalTodoRequests,
  unifiedTodoRequests,
} from "../../shared/externalTodos/requests.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import type { KeltTurnSelection } from "../agentRuntime/executionHost.ts";

/** What the product-settings service offers for to-dos of other systems, one module for each interface. */

export interface ExternalTodoListings {
  /**
   * Without a query, or for fields left out of it, listings.ts takes all states, page 1 and ten
   * to-dos a page.
   */
  listExternalTodos(workspaceId: string, query?: ExternalTodoQuery): Promise<AuthorizedExternalTodoPage>;
  /**
   * Agents can't narrow to one application, choose an order or force a check: the login of each
   * application found to be Kelt's is checked on every call.
   */
  listExternalTodosForAgent(
    workspaceId: string,
    query: Pick<ExternalTodoQuery, "status" | "query" | "page" | "pageSize">,
  ): Promise<AgentTodoPage>;
  /**
   * Resolves once every application has had its turn and rejects with the first failure, by which
   * time the others may well have been stored. Calls of the same session share a run.
   */
  synchronizeExternalTodos(workspaceId: string): Promise<void>;
}

/**
 * A request added to the table becomes a member here unless it is named in the Omit. The ones left
 * out belong to ExternalTodoListings and AutoApprovals.
 */
export type ExternalTodoWorkflow = Omit<
  GroupService<typeof externalTodoRequests>,
  keyof ExternalTodoListings | "generateExternalTodoApprovalSuggestion"
> & {
  getExternalTodoForAgent(workspaceId: string, todoId: string): Promise<ExternalTodo>;
  getExternalTodoWorkflowDetailForAgent(
    workspaceId: string,
    todoId: string,
    page?: number,
  ): Promise<AgentWorkflowDetail>;
  searchExternalTodoHistory(
    workspaceId: string,
    todoId: string,
    query: string,
    expectedActorId?: string,
  ): Promise<WorkflowHistoryResult>;
  /**
   * Stricter than processExternalTodo: for a to-do the member has already decided it rejects with
   * OSTREL_KELT_TODO_NOT_PENDING, where the other resolves as completed.
   */
  processExternalTodoForAgent(
    workspaceId: string,
    todoId: string,
    operation: ExternalTodoWorkflowOperation,
    useWorkflowSkill?: boolean,
  ): Promise<ExternalTodoActionResult>;
};

/** What the digital companion needs to install the vendor's tool on the way to an authorisation. */
export interface TodoAuthorizationSettings {
  ostrelAuthorizationApplicationName(workspaceId: string, applicationId: string): Promise<string>;
  /**
   * The check assertCurrent yields no value, so an implementation can only stop the authorisation
   * by rejecting.
   */
  beginExternalTodoAuthorization(
    workspaceId: string,
    applicationId: string,
    locale: Locale,
    assertCurrent?: () => Promise<void>,
    turn?: {
      /**
       * Required as soon as a turn is passed. It returns nothing to wait for, so only
       * beforeOpening can hold the login up.
       */
      readonly onOpened: () => void;
      /** Throws unless the login may open. */
      readonly beforeOpening?: () => Promise<void>;
    },
  ): Promise<ExternalTodoAuthorizationResult>;
  reopenOstrelAuthorization(workspaceId: string, applicationId: string, actorId: string): Promise<void>;
  prepareOstrelTools(phase: "install" | "repair"): Promise<void>;
  /**
   * Names the installation only; the id and the "installing" state that KeltToolSetup's announce
   * expects have to be added on the way.
   */
  announceOstrelInstallation(installation: OstrelInstallation): void;
}

/** For whom the vendor's command-line tool is installed. */
export interface OstrelInstallation {
  readonly actorId: string;
  readonly workspaceId: string;
  readonly applicationId: string;
  readonly applicationName: string;
}

/**
 * Its functions take no workspace or application, so whoever builds a target binds them to one.
 * That lets the companion finish or reopen a login without knowing its ids.
 */
export interface TodoAuthorizationTarget {
  readonly name: string;
  readonly assertCurrent: () => Promise<void>;
  /**
   * Takes a check from its caller besides the target's own, so the conversation that resumes the
   * login can add its condition.
   */
  readonly authorize: (assertCurrent: () => Promise<void>) => Promise<ExternalTodoAuthorizationResult>;
  readonly reopen: () => Promise<void>;
  readonly sourceSessionId?: string;
}

/** The digital companion's part of an authorisation. */
export interface CompanionTodoAuthorization {
  authorizeTodayTodo(
    workspaceId: string,
    applicationId: string,
    locale: Locale,
    settings: TodoAuthorizationSettings,
    target?: TodoAuthorizationTarget,
  ): Promise<ExternalTodoAuthorizationResult>;
}

/** What the host adds, so that a missing command-line tool can be installed on the way. */
export interface KeltToolSetup {
  /**
   * Taken from the settings by index, so both signatures change together.
   */
  readonly install: TodoAuthorizationSettings["prepareOstrelTools"];
  /** Shows the main window that an installation has begun. */
  readonly announce: (
    progress: OstrelInstallation & { readonly id: string; readonly status: "installing" },
  ) => void;
  /** The companion installs the tool in a conversation, and then authorises the target. */
  readonly recover: (
    workspaceId: string,
    applicationId: string,
    locale: Locale,
    target: TodoAuthorizationTarget,
  ) => Promise<ExternalTodoAuthorizationResult>;
}

/**
 * Not exported: the import below borrows the types of single fields by index, so they are written
 * once.
 */
interface WorkbenchKeltCall {
  readonly workspaceId: string;
  readonly actorId: string;
  readonly name: string;
  readonly input: ValueRecord;
  readonly locale?: Locale | undefined;
  /**
   * May be synchronous or not, so a caller has to await the result before it goes on.
   */
  readonly reauthorize?: (() => void | Promise<void>) | undefined;
  /** Without it but with a check, nobody sits in front of the call. */
  readonly selection?: KeltTurnSelection | undefined;
  /**
   * Unlike the optional fields above, it doesn't name undefined. Under exactOptionalPropertyTypes
   * it has to be left out when there is no profile.
   */
  readonly profile?: OstrelLocalProfile;
}

/** Kelt's tools for agents. */
export interface WorkbenchKeltTools {
  invokeWorkbenchKeltTool(call: WorkbenchKeltCall): Promise<KeltToolResult>;
  /**
   * The application must be passed even when it is undefined, while the three values at the end
   * may be missing. They go by position: a selection alone needs undefined for the locale and for
   * reauthorize.
   */
  importWorkbenchKeltProfile(
    workspaceId: string,
    actorId: string,
    profile: OstrelLocalProfile,
    applicationId: string | undefined,
    ...end: [
      locale?: WorkbenchKeltCall["locale"],
      reauthorize?: WorkbenchKeltCall["reauthorize"],
      selection?: WorkbenchKeltCall["selection"],
    ]
  ): Promise<KeltToolResult>;
}

/**
 * Only the revoking request comes from the table; beginning and reopening are declared in the
 * settings. Readers can't write to the map, but they see what its owner changes later.
 */
export type TodoAuthorizations = TodoAuthorizationSettings &
  Pick<GroupService<typeof externalTodoAuthorizationRequests>, "revokeExternalTodoAuthorization"> & {
    /** Applications by id, with the addresses last seen. Never stored. */
    readonly ostrelApplications: ReadonlyMap<string, OstrelApplication>;
  };

export type UnifiedTodoAdministration = GroupService<typeof unifiedTodoRequests>;

type Approvals = GroupService<typeof autoApprovalRequests>;

/**
 * The five requests are left out before they are declared again, since an intersection would
 * otherwise keep both signatures as overloads. Omit accepts any name, so one that is renamed in
 * the table would stay here without an error.
 */
export type AutoApprovals = Pick<
  GroupService<typeof externalTodoRequests>,
  "generateExternalTodoApprovalSuggestion"
> &
  Omit<
    Approvals,
    | "getAutoApprovalActivity"
    | "getAutoApprovalWorkflows"
    | "trialAutoApproval"
    | "updateAutoApproval"
    | "updateAutoApprovalAdmin"
  > & {
    /**
     * Takes the query in its parsed form, so parsing has to happen before this call.
     */
    getAutoApprovalActivity(
      workspaceId: string,
      applicationId: string,
      query: ParsedActivityQuery,
    ): Promise<AutoApprovalActivityPage>;
    getAutoApprovalWorkflows(
      workspaceId: string,
      applicationId: string,
      query: AutoApprovalWorkflowQuery,
    ): Promise<AutoApprovalWorkflowPage>;
    trialAutoApproval(
      workspaceId: string,
      applicationId: string,
      input: AutoApprovalTrialInput,
    ): Promise<AutoApprovalTrialResult>;
    /**
     * The version travels beside the mutation, here and in the administrators' update; a trial
     * takes none.
     */
    updateAutoApproval(
      workspaceId: string,
      applicationId: string,
      version: number,
      mutation: AutoApprovalMutation,
    ): Promise<AutoApprovalSettings>;
    updateAutoApprovalAdmin(
      workspaceId: string,
      applicationId: string,
      version: number,
      mutation: AutoApprovalAdminMutation,
    ): Promise<AutoApprovalAdminSettings>;
    /** Only agents page through the questions; pages see them with their runs. */
    getAutoApprovalQuestions(
      workspaceId: string,
      page: number,
      pageSize: number,
    ): Promise<AutoApprovalQuestionPage>;
  };
