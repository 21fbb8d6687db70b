import type { ModelAccess } from "../agentRuntime/modelSettings.ts";
import type { DelegationLimits, WorkerKind } from "../agents/workers.ts";
import type { ExecutionUsage, HumanQuestion } from "../executions/records.ts";
import type { ModelPricing } from "../modelProviders/pricing.ts";
import { isString, valueAt } from "../validation/values.ts";
import type { StructuredHistoryEntry, WorkbenchAgentActor } from "./history.ts";
import type { WorkbenchSquadRouting } from "./squads.ts";

/** What the host and the agent runtime share about the workers that a conversation passes work on to. */

export const CORVANE_REFRESH_AGENT_DELEGATE_METHOD = "corvane/session/refresh_agent_delegate";
export const CORVANE_RUN_AGENT_METHOD = "corvane/session/run_agent";
export const CORVANE_EMPLOYEE_REPLY_EVALUATION_METHOD = "corvane/session/employee_reply_evaluation";
export const CORVANE_PREPARE_EMPLOYEE_CONTEXT_METHOD = "corvane/session/prepare_employee_context";
export const CORVANE_CREATE_DIGITAL_EMPLOYEE_METHOD = "corvane/session/create_digital_employee";

/** The most text of one delegated run that reaches the conversation while it works. */
export const MAX_DELEGATE_OUTPUT_LENGTH = 2_000_000;

/** In a formal run's prompt, what follows this line is not the task. */
export const DELEGATION_BACKGROUND_MARKER = "\n\n--- Background ---\n";
/** In the brief by which an employee's knowledge is chosen, the user's last messages before the task follow this line. */
export const ASKED_BEFORE_MARKER = "\n\n--- Asked before ---\n";
const MAX_ASKED_BEFORE = 3;

/** Such a brief, from messages in their order: "And in Poland?" means nothing without them. */
export const withAskedBefore = (task: string, messages: readonly string[]): string => {
  const asked = messages.filter((text) => text.trim() !== "").slice(-MAX_ASKED_BEFORE);
  return [task, asked.toReversed().join("\n")].filter(Boolean).join(ASKED_BEFORE_MARKER);
};

/** Comes right behind that line. */
export const WRITTEN_BY_AGENT = "Another agent has written this task.";

export interface DelegateModel {
  readonly provider: string;
  readonly model: string;
}

export interface DelegateContextBudget {
  readonly contextWindowTokens: number;
  readonly autoCompact: boolean;
  readonly autoCompactThresholdPercent: number;
}

/** A lease of the model gateway for the delegate's own model; it ends with the turn. */
export interface CoordinationRuntime extends DelegateModel, Omit<ModelAccess, "compatibilityProfile"> {
  readonly providerKind: string;
}

export interface SquadRouting extends WorkbenchSquadRouting {
  readonly squadVersion: number;
  readonly routingPolicyVersion: number;
}

export interface DelegateRunBudget {
  readonly maxDurationMs: number;
}

export interface DelegateSkill {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly version: number;
}

/** An agent, digital employee or squad as it was when the turn began. It holds no lasting credential. */
export interface AcpAgentDelegate extends Partial<DelegateModel> {
  readonly id: string;
  readonly name: string;
  readonly participantType?: "SQUAD";
  /** A squad's leader, who does the work. */
  readonly executionTargetId?: string;
  readonly workerKind: WorkerKind;
  readonly description?: string;
  readonly instructions?: string;
  readonly roleTitle?: string;
  readonly responsibilities?: string;
  /** The conversation's model, for a delegate whose own cannot be resolved. */
  readonly modelFallback?: DelegateModel;
  readonly runtimeId?: string;
  readonly configurationVersion?: number;
  readonly executionRuntime?: DelegateContextBudget;
  readonly coordinationRuntime?: CoordinationRuntime;
  readonly mcpServers?: readonly object[];
  /** Variables of the user's computer for its commands. */
  readonly commandEnvironment?: Readonly<Record<string, string>>;
  readonly skills?: readonly DelegateSkill[];
  /** A digital employee's direct reports, or a squad's members. */
  readonly directReports?: readonly AcpAgentDelegate[];
  /** On a squad and on each of its members. */
  readonly squadRouting?: SquadRouting;
  /** Only an execution has this worker's instructions. */
  readonly prefersFormalRun?: true;
  /** Of a digital employee: a model judges what it says before anybody reads that. Taken for true where it is missing. */
  readonly repliesAreJudged?: boolean;
  /** Of its own model. */
  readonly prices?: ModelPricing;
  readonly runBudget?: DelegateRunBudget;
  /** They hold for all the work below this digital employee. */
  readonly delegationLimits?: DelegationLimits;
}

export interface AgentRunResult extends DelegateModel {
  readonly attemptId: string;
  readonly runtimeId: string;
  /** The final answer, or the question of a run that waits for the user. */
  readonly output: string;
  readonly awaitingUserInput?: true;
  readonly humanRequestId?: string;
  /** The questions of that request with their options, where it has more than a prompt. */
  readonly questions?: readonly HumanQuestion[];
  /** What leads up to them: nobody can choose one of three hotels by their names. */
  readonly saidBefore?: string;
  /** The question had been answered on the run's own page, so the run did not get the conversation's reply. */
  readonly wasAnsweredElsewhere?: true;
  /** Where copies of its answer's files lie in the conversation's folder. */
  readonly files?: readonly string[];
  /** It counts against the limits of the supervisors. */
  readonly usage?: ExecutionUsage;
}

export const delegateActor = ({ id, name, workerKind }: AcpAgentDelegate): WorkbenchAgentActor => ({
  id,
  name,
  type: "AGENT",
  workerKind,
});

/** The worker that runs for a delegate. */
export const delegateWorkerId = ({ id, executionTargetId }: AcpAgentDelegate): string =>
  executionTargetId ?? id;

/** Who has worked for the conversation's agent in this step. A call that was refused only names somebody. */
export function askedAgentId(entry: StructuredHistoryEntry): string | undefined {
  if (entry.kind !== "tool" || entry.actor || entry.toolCall.name !== "agent_run") return undefined;
  const { status, input, output } = entry.toolCall;
  const hasWorked = status === "completed" || valueAt(output, "errorCode") === "TOOL_DELEGATE_FAILED";
  const id = valueAt(input, "agentId");
  return hasWorked && isString(id) ? id.toLowerCase() : undefined;
}
