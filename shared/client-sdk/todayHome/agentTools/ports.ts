import type {
  AutoApprovalMutation,
  AutoApprovalOverview,
  AutoApprovalQuestionPage,
  AutoApprovalWorkflowQuery,
} from "../../externalTodos/autoApproval.ts";
import type {
  AgentTodoPage,
  ExternalTodo,
  ExternalTodoAuthorizationResult,
  ExternalTodoQuery,
} from "../../externalTodos/records.ts";
import type {
  AgentWorkflowDetail,
  ExternalTodoActionResult,
  ExternalTodoWorkflowDetail,
  ExternalTodoWorkflowOperation,
  WorkflowHistoryResult,
  WorkflowTarget,
} from "../../externalTodos/workflow.ts";
import type { ActionCard } from "../../toolCalls/actionCard.ts";
import type { StructuredHistoryEntry } from "../../workbench/history.ts";
import type { TodayHomeAgentContext } from "../agentContext.ts";
import type { TodayBriefBatch } from "../briefBatches.ts";
import type { TodayReminder, TodayReminderMutation, TodayReminderPage } from "../reminders.ts";
import type {
  InformationKind,
  TodayBriefPreferences,
  TodayBriefSchedule,
  TodayHomeCardPreferences,
  TodayInformationPreference,
} from "../settings.ts";

/** What a turn may rely on: only the host changes it, when the member's next message joins the turn. */
export interface TodayHomeToolInput {
  /** In the member's own words, which permit nothing: only their click does. */
  prompt: string;
  readonly context: TodayHomeAgentContext;
  /** The conversation before the message. */
  history: readonly StructuredHistoryEntry[];
}

/** What spares the member a card. */
export interface Consent {
  /** Whether a message, as a whole, orders just this. Only what the member has typed is asked about it. */
  readonly isOrderedIn?: ((message: string, writtenAt: number) => boolean) | undefined;
  /** Each change that the card shows, the one to be made now first. After a click the others pass once, too. */
  readonly changes?: readonly string[];
}

/**
 * Has the member agree to what a card shows, in the product's own words and whole: `actionCardText` says the same
 * where there are no cards. Where nobody can be asked, they are "unasked".
 */
export type ConfirmAction = (
  card: ActionCard,
  consent?: Consent,
) => Promise<"allowed" | "denied" | "unasked">;

export type TodayHomeCard = TodayHomeAgentContext["cards"][number];

/** The to-dos of outside systems, each read as the member at the moment of the call. */
export interface TodayHomeTodoPort {
  listTodos(query: Pick<ExternalTodoQuery, "status" | "query" | "page" | "pageSize">): Promise<AgentTodoPage>;
  readTodo(id: string): Promise<ExternalTodo>;
  readTodoWorkflow(id: string, page?: number): Promise<AgentWorkflowDetail>;
  searchTodoHistory(id: string, query: string): Promise<WorkflowHistoryResult>;
  rejectTargets(id: string): Promise<readonly WorkflowTarget[]>;
  /** The whole form with the actions that the platform offers, as the member sees them. */
  readTodoForm(id: string): Promise<ExternalTodoWorkflowDetail>;
  processTodo(id: string, operation: ExternalTodoWorkflowOperation): Promise<ExternalTodoActionResult>;
  /** Opens the login of the system, where the member signs in themselves. */
  authorizeTodo(applicationId: string): Promise<ExternalTodoAuthorizationResult>;
}

/** Rules by which the member's to-dos are handled without them. */
export interface TodayHomeApprovalPort {
  load(): Promise<AutoApprovalOverview>;
  workflows(applicationId: string, query: AutoApprovalWorkflowQuery): Promise<unknown>;
  /** What the application calls these workflows, and the steps and form fields that they have. */
  names(
    applicationId: string,
    workflowIds: readonly string[],
  ): Promise<Readonly<Record<"workflows" | "nodes" | "fields", ReadonlyMap<string, string>>>>;
  questions(page: number, pageSize: number): Promise<AutoApprovalQuestionPage>;
  save(applicationId: string, version: number, value: AutoApprovalMutation): Promise<unknown>;
  scan(applicationId: string): Promise<unknown>;
  answer(requestId: string, response: string): Promise<unknown>;
}

export interface TodayHomeToolPorts {
  /** Whether the member may still see everything that the card rests on. */
  readonly canReadCard: (card: TodayHomeCard) => Promise<boolean>;
  readonly readPreferences: () => Promise<TodayHomeCardPreferences>;
  readonly writePreferences: (value: TodayHomeCardPreferences) => Promise<TodayHomeCardPreferences>;
  readonly readBriefPreferences: () => Promise<TodayBriefPreferences>;
  readonly writeBriefPreferences: (value: TodayBriefPreferences) => Promise<TodayBriefPreferences>;
  readonly readInformationPreference: (kind: InformationKind) => Promise<TodayInformationPreference>;
  readonly writeInformationPreference: (
    kind: InformationKind,
    value: TodayInformationPreference,
  ) => Promise<TodayInformationPreference>;
  readonly readBriefSchedule: () => Promise<TodayBriefSchedule>;
  readonly writeBriefSchedule: (value: TodayBriefSchedule) => Promise<TodayBriefSchedule>;
  readonly readEditions: () => Promise<readonly TodayBriefBatch[]>;
  readonly listReminders: (page: number, pageSize: number) => Promise<TodayReminderPage>;
  /** The same key gives the same reminder. */
  readonly createReminder: (value: TodayReminderMutation, idempotencyKey: string) => Promise<TodayReminder>;
  readonly updateReminder: (
    id: string,
    version: number,
    value: TodayReminderMutation,
  ) => Promise<TodayReminder>;
  readonly deleteReminder: (id: string, version: number) => Promise<void>;
  /** Only where an outside system is connected. */
  readonly todos?: TodayHomeTodoPort | undefined;
  readonly autoApproval?: TodayHomeApprovalPort | undefined;
}
