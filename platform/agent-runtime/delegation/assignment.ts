import type { HumanQuestion } from "@corvane/client-sdk/executions/records.ts";
import type { AcpAgentDelegate } from "@corvane/client-sdk/workbench/delegates.ts";
import type { WorkbenchAgentActor } from "@corvane/client-sdk/workbench/history.ts";
import type { Translate } from "../texts/messages.ts";
import type { RunBudget } from "./runBudget.ts";
import type { TeamBudget } from "./teamBudget.ts";

/** A task for one delegate. */
export interface Assignment {
  readonly delegate: AcpAgentDelegate;
  readonly task: string;
  /** What it should know of the work before its own. */
  readonly background?: string | undefined;
  /** The user wants a recorded execution. */
  readonly isFormal?: boolean | undefined;
  /** The user talks to the delegate directly, so what they write meanwhile is for it too. */
  readonly isHandOver?: boolean | undefined;
  /** With it, `task` is the user's answer. */
  readonly resumes?: PausedAssignment | undefined;
}

/** Set where a formal run asks. One that ended blocked has no request. */
interface WaitingRun {
  readonly attemptId?: string | undefined;
  readonly humanRequestId?: string | undefined;
}

export interface PausedAssignment extends WaitingRun {
  readonly agentId: string;
  readonly task: string;
  readonly question: string;
}

/** What the next message of a conversation is for. */
export interface PendingDelegation {
  readonly isHandOver: boolean;
  readonly paused: readonly PausedAssignment[];
  /** A hand-over that the user may have repeated. */
  readonly failed?: { readonly agentId: string; readonly task: string; readonly isFormal: boolean };
}

export interface Asked {
  readonly questions: readonly HumanQuestion[];
  /** Who asks, where it is only one. */
  readonly actor: WorkbenchAgentActor | undefined;
}

export type Outcome = (
  | { readonly status: "completed"; readonly text: string; readonly attemptId?: string }
  | { readonly status: "failed"; readonly text: string }
  | ({ readonly status: "asked" } & WaitingRun & Asked)
) & {
  /** What the user has read of the delegate before that. */
  readonly remarks?: readonly string[];
};

/** What makes a session a sub-agent. */
export interface Role {
  readonly delegate: AcpAgentDelegate;
  /** The number of supervisors between it and the conversation. */
  readonly depth: number;
  /** They limit the work that it passes on. */
  readonly budgets: readonly TeamBudget[];
  readonly runBudget: RunBudget | undefined;
  dispatched: number;
  /** What the user has read of it and its team before its answer. */
  readonly remarks: string[];
  /** Only the conversation's own agent puts questions to the user, so they travel up. */
  asked?: Asked | undefined;
}

export const openQuestion = (question: string): HumanQuestion => ({
  id: "question-1",
  question,
  options: [],
  allowCustom: true,
  multiple: false,
});

export const choiceQuestion = (question: string, labels: readonly string[]) => ({
  ...openQuestion(question),
  options: labels.map((label) => ({ label, value: label })),
});

/** Of an agent that has stopped without a question: its last words say why, and a click goes on. */
export const goOnQuestion = (lastWords: string, translate: Translate) =>
  choiceQuestion(lastWords || translate("stoppedEarly"), [translate("goOn")]);

export const actorOf = ({ id, name, participantType, workerKind }: AcpAgentDelegate): WorkbenchAgentActor =>
  participantType === "SQUAD" ? { id, name, type: "SQUAD" } : { id, name, type: "AGENT", workerKind };
