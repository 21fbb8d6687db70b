import { isRecord, isTextList, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { PendingDelegation } from "../delegation/assignment.ts";
import type { ToolDescription } from "../model/request.ts";
import type { LogEvent } from "./log.ts";

export interface ToolRequest {
  readonly id: string;
  /** The provider's own id for it, by which the model's other items may refer to it. */
  readonly callId?: string | undefined;
  readonly name: string;
  /** JSON text, as the model wrote it. */
  readonly input: string;
  /** The provider's opaque data, such as a signature, which it wants back with the call. */
  readonly extraContent?: unknown;
}

export interface Goal {
  readonly id: string;
  objective: string;
  cycle: number;
  /** Spent since it began or its budget was renewed, by sub-agents too. */
  tokens: number;
  /** Each holds a `state` or an `evidence`. */
  readonly events: ValueRecord[];
}

const MAX_NAME_LENGTH = 64;
const MAX_EXCHANGES = 12;
const MAX_EXCHANGE_LENGTH = 2000;
const INTERRUPTED = "This tool was interrupted, and its outcome is unknown.";

/** The model's context: the messages of a conversation in a provider-neutral format. */
export type Message =
  | {
      readonly role: "user";
      readonly text: string;
      readonly images?: readonly string[];
      /** Written by this program and not by the user. */
      readonly isOwn?: true;
    }
  | {
      readonly role: "assistant";
      readonly text: string;
      readonly thought: string;
      /** The model that answered, where it is known. */
      readonly model: string;
      /** The profile under which it was called. */
      readonly profile?: string | undefined;
      /** The provider's own items, which the same model wants back whole. */
      readonly extraContent?: unknown;
      readonly tools: readonly ToolRequest[];
    }
  | { readonly role: "tool"; readonly id: string; readonly text: string };

/** Whether the user wrote this. */
export const isRequest = (message: Message): boolean => message.role === "user" && !message.isOwn;

/** Half a character, as where a long text was cut, would have every later request refused. */
const textOf = (value: unknown): string => (typeof value === "string" ? value.toWellFormed() : "");

const isObjectText = (text: string): boolean => isRecord(parseJson(text));

/** Models may write names and inputs that their own providers don't take back. */
function toolRequestsOf(value: unknown): ToolRequest[] {
  const items = Array.isArray(value) ? value.filter(isRecord) : [];
  return items.map(({ id, callId, name, input, extraContent }) => ({
    id: textOf(id),
    callId: textOf(callId) || undefined,
    name: textOf(name)
      .replaceAll(/[^\w-]/g, "_")
      .slice(0, MAX_NAME_LENGTH),
    input: isObjectText(textOf(input)) ? textOf(input) : "{}",
    extraContent,
  }));
}

function speakerOf(participant: unknown): string {
  return isRecord(participant) ? `@${textOf(participant.name)}: ` : "";
}

/**
 * The conversation that the events of a log make. A running session records through the same reading,
 * so that a loaded one can't remember anything else than it did.
 */
export class Conversation {
  messages: Message[] = [];
  goal: Goal | undefined;
  /** The tools in the requests of this conversation, which are settled with its first one. */
  offeredTools: readonly ToolDescription[] | undefined;
  /** The addresses of files that the user has given. */
  readonly attachments = new Set<string>();
  /** The latest messages and answers as the user saw them, which is all that a delegate may receive. */
  exchanges: string[] = [];
  pendingDelegation: PendingDelegation | undefined;
  readonly #delegates = new Map<string, Conversation>();
  /** The calls that have no result yet. */
  readonly #openCalls = new Set<string>();

  /** What a sub-agent remembers of its own work in this conversation. */
  withDelegate(agentId: string): Conversation {
    const conversation = this.#delegates.get(agentId) ?? new Conversation();
    this.#delegates.set(agentId, conversation);
    return conversation;
  }

  apply({ type, data }: LogEvent): void {
    switch (type) {
      case "turn.started":
      case "turn.steered":
        // A message into the running turn finds tools at work.
        if (type === "turn.started") this.#interruptTools();
        this.messages.push({ role: "user", text: textOf(data.task) });
        this.#exchange("User", textOf(data.displayTask));
        if (isTextList(data.attachments)) data.attachments.forEach((uri) => this.attachments.add(uri));
        break;
      case "turn.urged":
        this.messages.push({ role: "user", text: textOf(data.text), isOwn: true });
        break;
      case "pictures.shown":
        this.messages.push({
          role: "user",
          text: textOf(data.text),
          images: isTextList(data.images) ? data.images : [],
          isOwn: true,
        });
        break;
      case "model.answered":
        this.#answer(textOf(data.text), {
          thought: textOf(data.thought),
          tools: toolRequestsOf(data.tools),
          model: textOf(data.model),
          profile: textOf(data.profile) || undefined,
          extraContent: data.extraContent,
        });
        break;
      case "tool.finished":
        this.#finishTool(textOf(data.id), textOf(data.output));
        break;
      case "turn.finished":
        // Only rebuilt logs have the answer here: a running session has recorded it before.
        if (data.message) this.#answer(speakerOf(data.participant) + textOf(data.message));
        break;
      case "goal.started":
        this.goal = {
          id: textOf(data.id),
          objective: textOf(data.objective),
          cycle: 0,
          tokens: 0,
          events: [],
        };
        break;
      case "goal.edited":
        if (this.goal) this.goal.objective = textOf(data.objective);
        break;
      case "goal.progress":
        this.goal?.events.push(data);
        if (this.goal && isRecord(data.state)) this.goal.cycle = Number(data.state.cycle);
        break;
      case "goal.spent":
        if (this.goal) this.goal.tokens += Number(data.tokens);
        break;
      case "goal.budget_renewed":
        if (this.goal) this.goal.tokens = 0;
        break;
      case "goal.ended":
        this.goal = undefined;
        break;
      case "tools.offered":
        this.offeredTools = data.tools as ToolDescription[];
        break;
      case "conversation.context_reset":
        this.offeredTools = undefined;
        this.messages = [];
        this.exchanges = [];
        this.pendingDelegation = undefined;
        this.#delegates.clear();
        break;
      case "delegate.event":
        if (isRecord(data.data))
          this.withDelegate(textOf(data.agentId)).apply({ type: textOf(data.type), data: data.data });
        break;
      case "delegation.paused":
        this.pendingDelegation = data as unknown as PendingDelegation;
        break;
      case "delegation.resumed":
        this.pendingDelegation = undefined;
        break;
      case "conversation.compacted":
        this.#compact(data);
        break;
    }
  }

  #exchange(speaker: string, text: string): void {
    const exchange = `${speaker}: ${text.slice(0, MAX_EXCHANGE_LENGTH)}`;
    if (text !== "") this.exchanges = [...this.exchanges, exchange].slice(-MAX_EXCHANGES);
  }

  #answer(text: string, more: Partial<Extract<Message, { role: "assistant" }>> = {}): void {
    const answer = { role: "assistant" as const, text, thought: "", model: "", tools: [], ...more };
    if (answer.tools.length === 0) this.#exchange("Answer", text);
    for (const { id } of answer.tools) this.#openCalls.add(id);
    this.messages.push(answer);
  }

  /** A result that comes when the model has long been told something else would change what it has read. */
  #finishTool(id: string, text: string): void {
    if (this.#openCalls.delete(id)) this.messages.push({ role: "tool", id, text });
  }

  #interruptTools(): void {
    for (const id of this.#openCalls) this.#finishTool(id, INTERRUPTED);
  }

  #compact({ summary, retainedHistory, keptMessages }: ValueRecord): void {
    const kept =
      typeof keptMessages === "number" && keptMessages > 0 ? this.messages.slice(-keptMessages) : [];
    const retained = isTextList(retainedHistory) ? retainedHistory : [];
    this.offeredTools = undefined;
    this.messages = [
      { role: "user", text: [textOf(summary), ...retained].join("\n\n"), isOwn: true },
      ...kept,
    ];
  }
}
