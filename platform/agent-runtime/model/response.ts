import { randomUUID } from "node:crypto";
import {
  isCount,
  isRecord,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { ToolRequest } from "../sessions/messages.ts";
import { ModelFailure } from "./failure.ts";
import { ThoughtTags } from "./thoughtTags.ts";

export interface ModelResponse {
  readonly text: string;
  /** Thoughts that the server has left in front of the text. */
  readonly opening?: string;
  readonly thought: string;
  readonly tools: readonly ToolRequest[];
  /** The provider's own items, opaque to this program. */
  readonly extraContent?: unknown;
  /** Whether the model has declined; the text says so. */
  readonly isRefusal?: boolean;
  readonly finish: string;
  /** Tokens of the whole conversation including this response, when the provider counts them. */
  readonly tokens: number | undefined;
  /** How many of them belong to this response. */
  readonly outputTokens?: number | undefined;
  /** How many the provider had cached, which cost less. */
  readonly cacheReadTokens?: number;
}

/** For whoever asks for no continuation. Throws unless the answer is whole. */
export function wholeText({ text, finish, isRefusal }: ModelResponse): string {
  if (isRefusal || finish === "content_filter") throw new ModelFailure("MODEL_CONTENT_REFUSED", finish);
  if (finish === "length") throw new ModelFailure("MODEL_ANSWER_TOO_LONG", finish);
  if (!text.trim()) throw new ModelFailure("MODEL_ANSWER_EMPTY", finish);
  return text;
}

/** A tool call as far as it has come. */
export type StreamedToolCall = Pick<ToolRequest, "id" | "name" | "input">;

export interface Listener {
  onText(text: string): void;
  onThought(text: string): void;
  onTool?(call: StreamedToolCall): void;
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
interface PartialToolCall {
  /** Some providers reuse their own ids. */
  readonly id: string;
  readonly callId: string;
  name: string;
  input: string;
  extraContent?: unknown;
}

/** Assembles a response from its chunks; a non-streamed response is a single chunk. */
export class ResponseReader {
  readonly #listener: Listener;
  readonly #tools: PartialToolCall[] = [];
  /** The tool calls still being streamed, by the provider's index. */
  readonly #streaming = new Map<number, PartialToolCall>();
  readonly #tags: ThoughtTags;
  #text = "";
  #thought = "";
  #extraContent: unknown;
  #isRefusal = false;
  #finish = "";
  #tokens: number | undefined;
  #outputTokens: number | undefined;
  #cacheReadTokens = 0;

  constructor(listener: Listener) {
    this.#listener = listener;
    this.#tags = new ThoughtTags({
      onText: (text) => {
        listener.onText(text);
        this.#text += text;
      },
      onThought: (text) => listener.onThought(text),
    });
  }

  /** Whether the model has sent a finish reason. */
  get isFinished(): boolean {
    return this.#finish !== "";
  }

  read(chunk: ValueRecord): void {
    if (isRecord(chunk.usage) && typeof chunk.usage.total_tokens === "number") {
      this.#tokens = chunk.usage.total_tokens;
      if (typeof chunk.usage.completion_tokens === "number")
        this.#outputTokens = chunk.usage.completion_tokens;
      const cached = valueAt(chunk.usage, "prompt_tokens_details", "cached_tokens");
      if (isCount(cached)) this.#cacheReadTokens = cached;
    }
    const [choice] = recordsIn(chunk.choices);
    if (!choice) return;
    this.#finish = textOf(choice.finish_reason) || this.#finish;
    const { delta = choice.message } = choice;
    if (!isRecord(delta)) return;
    const thought = textOf(delta.reasoning_content);
    const shownThought = thought || textOf(delta.reasoning);
    if (shownThought) this.#listener.onThought(shownThought);
    // Only what came in this field can go back in it.
    this.#thought += thought;
    this.#extraContent = delta.extra_content ?? this.#extraContent;
    const refusal = textOf(delta.refusal);
    this.#isRefusal ||= refusal !== "";
    const text = textOf(delta.content) + refusal;
    if (text) this.#tags.push(text);
    recordsIn(delta.tool_calls).forEach((call, position) => this.#readTool(call, position));
  }

  #readTool(call: ValueRecord, position: number): void {
    const index = typeof call.index === "number" ? call.index : position;
    const { name, arguments: input } = isRecord(call.function) ? call.function : {};
    const id = textOf(call.id);
    let tool = this.#streaming.get(index);
    // Some providers use the same index for every tool call of a response.
    if (!tool || (id && tool.callId && id !== tool.callId)) {
      tool = { id: randomUUID(), callId: id, name: "", input: "" };
      this.#tools.push(tool);
      this.#streaming.set(index, tool);
    }
    tool.name ||= textOf(name);
    tool.input += textOf(input);
    tool.extraContent = call.extra_content ?? tool.extraContent;
    this.#listener.onTool?.(tool);
  }

  end(): ModelResponse {
    this.#tags.end();
    // DeepSeek's server has broken off.
    if (this.#finish === "insufficient_system_resource")
      throw new ModelFailure("MODEL_OVERLOADED", this.#finish);
    return {
      text: this.#text,
      opening: this.#tags.opening,
      thought: this.#thought,
      tools: this.#tools
        .filter(({ name }) => name)
        .map((tool) => ({ ...tool, callId: tool.callId || undefined })),
      extraContent: this.#extraContent,
      isRefusal: this.#isRefusal,
      finish: this.#finish,
      tokens: this.#tokens,
      outputTokens: this.#outputTokens,
      cacheReadTokens: this.#cacheReadTokens,
    };
  }
}
