import type { AgentTestSnapshot } from "@corvane/client-sdk/agents/pageData.ts";
import {
  humanQuestionsOf,
  readHumanRequest,
  readHumanResolution,
} from "@corvane/client-sdk/executions/messageReaders.ts";
import {
  DISCARDED_TEXT,
  EXECUTION_MESSAGE_KINDS,
  isBudgetReason,
  isTerminalExecutionState,
  type ExecutionMessage,
} from "@corvane/client-sdk/executions/records.ts";
import { humanQuestionsSchema } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { englishOmissions } from "@corvane/client-sdk/results/omissions.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { AgentRunResult } from "@corvane/client-sdk/workbench/delegates.ts";
import {
  isGenericExecutionCompletion,
  visibleExecutionReply,
} from "@corvane/client-sdk/workItems/executionReply.ts";

const agentUserInterventionActions = [
  "REAUTHENTICATE_PROVIDER",
  "REVIEW_SECURITY_POLICY",
  "REVIEW_WORKSPACE_PATH",
];
const TIMED_OUT_ANSWER = "数字员工长时间未生成最终结果，已自动结束本次执行。";

export type MentionOutcome = Pick<
  AgentRunResult,
  "output" | "awaitingUserInput" | "humanRequestId" | "questions" | "saidBefore"
>;

const visibleMentionExecutionOutput = (text: string) => visibleExecutionReply(text).trim();
const meaningful = (text: string) => (isGenericExecutionCompletion(text) ? "" : text);
const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();

const waitsForUser = ({ state }: AgentTestSnapshot) =>
  state === "AWAITING_INPUT" || state === "AWAITING_INTERVENTION";

/** The run has ended, but the user can remove what stopped it. */
const agentExecutionAwaitsUserIntervention = ({ failureCode, failureOperatorAction }: AgentTestSnapshot) =>
  failureCode === "TASK_BLOCKED" || isOneOf(failureOperatorAction, agentUserInterventionActions);

const agentBlockedClarification = (text: string) => text.replace(/^任务受阻\s*[：:]\s*/, "").trim();

/** What the user is asked to do about it. */
const agentUserInterventionClarification = (
  { failureMessage = "", resultSummary }: AgentTestSnapshot,
  output: string,
) => oneLine(agentBlockedClarification(output.trim() || failureMessage.trim() || resultSummary.trim()));

function requireOutput(output: string): string {
  if (output === "") throw new Error("DESKTOP_AGENT_DELEGATION_EMPTY_RESULT");
  return output;
}

/** What the polls of one attempt add up to. */
export class MentionWait {
  cursor = 0;
  readonly #answeredRequestId: string | undefined;
  /** Messages up to here were shown before the question. Unknown until the answer is in the log. */
  #resumeBoundary: number | undefined;
  /** By request id, in the order of arrival. */
  readonly #pendingRequests = new Map<string, MentionOutcome>();
  /** Messages are committed before the state that says whether an error ends the run or only asks for help. */
  readonly #heldErrors: ExecutionMessage[] = [];
  #finalOutput = "";
  #genericFallback = "";
  #textSegment = "";
  #saidSinceStep = "";
  #previousKind: ExecutionMessage["kind"] | undefined;

  constructor(answeredRequestId?: string) {
    this.#answeredRequestId = answeredRequestId;
    this.#resumeBoundary = answeredRequestId === undefined ? 0 : undefined;
  }

  get #latestText(): string {
    return visibleMentionExecutionOutput(this.#textSegment);
  }

  /** Takes in one poll and returns the messages that the conversation shows. */
  read(snapshot: AgentTestSnapshot): ExecutionMessage[] {
    const unseen = snapshot.messages.filter(({ seq }) => seq > this.cursor);
    for (const message of unseen) this.#track(message);
    const boundary = this.#resumeBoundary ?? Infinity;
    const hidesText = waitsForUser(snapshot);
    const current = unseen.filter(
      ({ seq, kind }) =>
        seq > boundary &&
        isOneOf(kind, EXECUTION_MESSAGE_KINDS) &&
        !(hidesText && (kind === "TEXT" || kind === "FINAL_RESPONSE")),
    );
    for (const message of current) this.#collect(message);
    const errors = isTerminalExecutionState(snapshot.state) ? this.#heldErrors.splice(0) : [];
    return [
      ...current.filter(({ kind }) => kind !== "ERROR"),
      ...(agentExecutionAwaitsUserIntervention(snapshot) ? [] : errors),
    ];
  }

  #track(message: ExecutionMessage): void {
    this.cursor = Math.max(this.cursor, message.seq);
    const { kind, tool, content } = message;
    if (kind === "TEXT") this.#saidSinceStep += content;
    else if (kind === "TOOL_CALL" || kind === "HUMAN_RESOLVED" || tool === DISCARDED_TEXT)
      this.#saidSinceStep = "";
    const request = readHumanRequest(message);
    if (request && request.requestId !== this.#answeredRequestId) {
      const questions = tryParse(humanQuestionsSchema, humanQuestionsOf(message)) ?? [];
      const saidBefore = visibleMentionExecutionOutput(this.#saidSinceStep);
      this.#pendingRequests.set(request.requestId, {
        output: oneLine(request.prompt),
        awaitingUserInput: true,
        humanRequestId: request.requestId,
        ...(questions.length > 0 && { questions }),
        ...(saidBefore !== "" && { saidBefore }),
      });
    }
    const resolution = readHumanResolution(message);
    if (!resolution) return;
    this.#pendingRequests.delete(resolution.requestId);
    if (resolution.requestId === this.#answeredRequestId) this.#resumeBoundary = message.seq;
  }

  #collect(message: ExecutionMessage): void {
    const { kind, content } = message;
    if (kind === "ERROR") this.#heldErrors.push(message);
    if (kind === "FINAL_RESPONSE" && visibleMentionExecutionOutput(content) !== "") {
      this.#finalOutput = visibleMentionExecutionOutput(content);
      this.#genericFallback = isGenericExecutionCompletion(this.#finalOutput) ? this.#latestText : "";
    }
    if (kind === "TEXT") {
      // A blank chunk inside a segment is the space between two words; alone it starts nothing.
      if (this.#previousKind === "TEXT") this.#textSegment += content;
      else if (visibleMentionExecutionOutput(content) === "") return;
      else this.#textSegment = content;
    }
    this.#previousKind = kind;
  }

  /** The answer of a run that has been silent for too long. */
  timedOutOutput(latest: AgentTestSnapshot | undefined): string {
    const { resultSummary = "", progressSummary = "" } = latest ?? {};
    const detail =
      this.#finalOutput ||
      this.#latestText ||
      meaningful(visibleMentionExecutionOutput(resultSummary)) ||
      visibleMentionExecutionOutput(progressSummary);
    return detail === "" ? TIMED_OUT_ANSWER : `${TIMED_OUT_ANSWER}\n\n最后进展：${detail}`;
  }

  /** Nothing while the run goes on; throws when it has failed. */
  outcome(snapshot: AgentTestSnapshot): MentionOutcome | undefined {
    const { state, failureMessage = "", resultSummary, cancelReason } = snapshot;
    // The state may arrive before the message.
    if (waitsForUser(snapshot)) return [...this.#pendingRequests.values()].at(-1);
    if (state === "SUCCEEDED") {
      const said =
        this.#finalOutput === "" ? this.#latestText : meaningful(this.#finalOutput) || this.#genericFallback;
      const output = requireOutput(said || meaningful(visibleMentionExecutionOutput(resultSummary)));
      return { output: [output, ...englishOmissions(snapshot.omissions)].join("\n\n") };
    }
    if (!isTerminalExecutionState(state)) return undefined;
    if (isBudgetReason(cancelReason)) throw new Error(cancelReason);
    const reason = failureMessage.trim() || resultSummary.trim();
    if (state !== "FAILED" || !agentExecutionAwaitsUserIntervention(snapshot))
      throw new Error(reason || `DESKTOP_AGENT_DELEGATION_${state}`);
    const clarification = agentUserInterventionClarification(snapshot, this.#finalOutput || this.#latestText);
    return { output: requireOutput(clarification), awaitingUserInput: true };
  }
}
