import type { HumanQuestion } from "@corvane/client-sdk/executions/records.ts";
import { isRecord, isString, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { MAX_DELEGATE_OUTPUT_LENGTH } from "@corvane/client-sdk/workbench/delegates.ts";
import type { WorkbenchAgentActor } from "@corvane/client-sdk/workbench/history.ts";
import { agentText, withActor, type MessagePhase } from "../protocol/updates.ts";
import { readableLength } from "@corvane/client-sdk/agents/replyEvaluation.ts";
import { extensionOf } from "../sessions/prompt.ts";
import type { SessionChannel } from "../sessions/session.ts";
import type { Turn } from "../sessions/turn.ts";
import { actorOf, type Role } from "./assignment.ts";
import type { readableBeforehand } from "./employees.ts";
import type { Spending } from "./teamBudget.ts";

/** These calls would change the state of the whole conversation. */
const UNRELAYED_TOOLS = new Set<unknown>(["request_user_input", "model_reconnect", "context_compaction"]);

/** Brings a sub-agent's work into its parent's turn, under the sub-agent's name. */
export class Relay implements SessionChannel {
  readonly #turn: Turn;
  readonly #role: Role;
  readonly #actor: WorkbenchAgentActor;
  readonly #onFlood: () => void;
  readonly #unrelayedCalls = new Set<unknown>();
  /** A file that is being written is announced twice: while its text comes, and when it is written. */
  readonly #begunCalls = new Set<unknown>();
  readonly #texts = new Map<string, string>();
  /** How much of each of them the user has got. */
  readonly #sentLengths = new Map<string, number>();
  /** They stay candidates until it is known that they are the answer. */
  readonly #finalMessageIds: string[] = [];
  readonly #readable: ReturnType<typeof readableBeforehand>;
  /** What was said since the last step, which may lead up to a question and is judged with that. */
  #heldRemarkIds: string[] = [];
  #length = 0;

  constructor(turn: Turn, role: Role, readable: ReturnType<typeof readableBeforehand>, onFlood: () => void) {
    this.#readable = readable;
    this.#turn = turn;
    this.#role = role;
    this.#actor = actorOf(role.delegate);
    this.#onFlood = onFlood;
  }

  get answer(): string {
    return this.#finalMessageIds.map((id) => this.#texts.get(id)).join("");
  }

  /** What leads up to its question, as far as the user hasn't read it yet. */
  get heldRemarks(): string {
    return this.#heldRemarkIds.map((id) => this.#texts.get(id)).join("\n\n");
  }

  releaseRemarks(): void {
    for (const id of this.#heldRemarkIds.splice(0)) this.#settle(id, "commentary", true);
  }

  settleAnswer(phase: MessagePhase): void {
    if (phase === "discarded") this.#heldRemarkIds = [];
    for (const id of this.#finalMessageIds.splice(0)) this.#settle(id, phase, phase === "final_answer");
  }

  /** Says what a message is, which tells how far people may read it. */
  #settle(id: string, phase: MessagePhase, hasPassed = false): void {
    const isHeld = this.#readable === "nothing" && !hasPassed;
    if (phase === "commentary" && isHeld) return void this.#heldRemarkIds.push(id);
    const rest = phase === "discarded" ? "" : this.#takeReadable(id, true, hasPassed);
    if (phase === "commentary") this.#remark(id);
    this.#send(agentText(id, rest, phase));
  }

  /** What the user may read of the message by now, and hasn't got yet. */
  #takeReadable(id: string, isWhole = false, hasPassed = false): string {
    const text = this.#texts.get(id) ?? "";
    const sent = this.#sentLengths.get(id) ?? 0;
    let length = sent;
    if (hasPassed || this.#readable === "all") ({ length } = text);
    else if (this.#readable === "withoutKeys") length = readableLength(text, sent, isWhole);
    this.#sentLengths.set(id, length);
    return text.slice(sent, length);
  }

  notify(_method: string, params: object): void {
    const { update } = params as { update: ValueRecord };
    const extension = extensionOf(update);
    // The work of its own delegates has passed a relay already.
    if (extension.actor) return this.#turn.update(update);
    if (isRecord(extension.modelCall)) {
      const { inputTokens, cacheReadTokens, outputTokens } = extension.modelCall;
      return this.#charge({
        inputTokens: Number(inputTokens),
        cacheReadTokens: Number(cacheReadTokens),
        outputTokens: Number(outputTokens),
      });
    }
    switch (update.sessionUpdate) {
      case "agent_message_chunk":
        return extension.activity ? undefined : this.#message(update, extension.messagePhase);
      case "agent_thought_chunk":
        // They often draft the answer.
        return this.#measure(update) === undefined || this.#readable === "nothing"
          ? undefined
          : this.#send(update);
      case "plan":
        return this.#send(update);
      case "tool_call":
      case "tool_call_update":
        return this.#tool(update, extension);
    }
  }

  request(method: string, params: ValueRecord, signal: AbortSignal): Promise<unknown> {
    const { toolCall } = params;
    const isOwnPermission = isRecord(toolCall) && !extensionOf(params).actor;
    const relayed = isOwnPermission
      ? withActor({ ...params, toolCall: this.#renamed(toolCall) }, this.#actor)
      : params;
    const reply = this.#turn.session.request(method, relayed, signal);
    return (isRecord(toolCall) && this.#role.runBudget?.waitForUser(reply)) || reply;
  }

  #send(update: object): void {
    this.#turn.update(withActor(update, this.#actor));
  }

  #renamed(call: ValueRecord): ValueRecord {
    return { ...call, toolCallId: `subagent:${this.#actor.id}:${String(call.toolCallId)}` };
  }

  #charge(spending: Partial<Spending>): void {
    for (const budget of this.#turn.session.role?.budgets ?? [])
      budget.charge(spending, this.#role.delegate.prices);
  }

  /** The chunk's text, unless the sub-agent has exceeded its output limit. */
  #measure(chunk: ValueRecord): string | undefined {
    const text = String(valueAt(chunk, "content", "text"));
    this.#length += text.length;
    if (text === "" || this.#length <= MAX_DELEGATE_OUTPUT_LENGTH) return text;
    this.#onFlood();
    return undefined;
  }

  #message(chunk: ValueRecord, phase: unknown): void {
    const text = this.#measure(chunk);
    const id = String(chunk.messageId);
    if (text === undefined) return;
    this.#texts.set(id, (this.#texts.get(id) ?? "") + text);
    const index = this.#finalMessageIds.indexOf(id);
    // One that was cut off goes on, and is settled again.
    if (phase !== undefined && index >= 0) this.#finalMessageIds.splice(index, 1);
    if (phase === "commentary" || phase === "discarded") return this.#settle(id, phase);
    if (phase === "final_answer") this.#finalMessageIds.push(id);
    const readable = this.#takeReadable(id);
    if (readable !== "") this.#send(agentText(id, readable));
  }

  #remark(id: string): void {
    const text = this.#texts.get(id)?.trim();
    if (text) this.#role.remarks.push(text);
  }

  #tool(call: ValueRecord, { toolName, awaitingUserInput }: ValueRecord): void {
    if (awaitingUserInput === true) {
      const questions = valueAt(call, "rawInput", "questions") as HumanQuestion[];
      this.#role.asked = { questions, actor: this.#actor };
    }
    if (UNRELAYED_TOOLS.has(toolName)) this.#unrelayedCalls.add(call.toolCallId);
    if (this.#unrelayedCalls.has(call.toolCallId)) return;
    const begins =
      call.sessionUpdate === "tool_call" &&
      isString(toolName) &&
      !["analysis", "model_wait"].includes(toolName) &&
      !this.#begunCalls.has(call.toolCallId);
    // It goes on after what looked like its answer, as when the user has added something.
    if (begins) {
      this.#begunCalls.add(call.toolCallId);
      this.settleAnswer("commentary");
      this.#heldRemarkIds = [];
    }
    this.#send(this.#renamed(call));
    if (begins) this.#charge({ toolCalls: 1 });
  }
}
