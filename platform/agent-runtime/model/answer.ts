import { randomUUID } from "node:crypto";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ToolRequest } from "../sessions/conversation.ts";

export interface ModelAnswer {
  readonly text: string;
  readonly thought: string;
  readonly tools: readonly ToolRequest[];
  readonly finish: string;
  /** Tokens of the whole conversation with this answer, when the provider counts them. */
  readonly tokens: number | undefined;
  /** How many of them are this answer's. */
  readonly outputTokens?: number | undefined;
}

export interface Listener {
  onText(text: string): void;
  onThought(text: string): void;
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
const recordsOf = (value: unknown): ValueRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

interface Growing {
  readonly id: string;
  name: string;
  input: string;
  extraContent?: unknown;
}

/** Puts an answer together from its pieces, of which a whole answer is the only one. */
export class AnswerReader {
  readonly #listener: Listener;
  readonly #tools: Growing[] = [];
  /** The tools that still grow, by the provider's numbers. */
  readonly #growing = new Map<number, Growing>();
  #text = "";
  #thought = "";
  #finish = "";
  #tokens: number | undefined;
  #outputTokens: number | undefined;

  constructor(listener: Listener) {
    this.#listener = listener;
  }

  /** Whether the model has said that it is done. */
  get isFinished(): boolean {
    return this.#finish !== "";
  }

  read(piece: ValueRecord): void {
    if (isRecord(piece.usage) && typeof piece.usage.total_tokens === "number") {
      this.#tokens = piece.usage.total_tokens;
      if (typeof piece.usage.completion_tokens === "number")
        this.#outputTokens = piece.usage.completion_tokens;
    }
    const [choice] = recordsOf(piece.choices);
    if (!choice) return;
    this.#finish = textOf(choice.finish_reason) || this.#finish;
    const { delta = choice.message } = choice;
    if (!isRecord(delta)) return;
    const thought = textOf(delta.reasoning_content) || textOf(delta.reasoning);
    if (thought) this.#listener.onThought(thought);
    this.#thought += thought;
    const text = textOf(delta.content);
    if (text) this.#listener.onText(text);
    this.#text += text;
    recordsOf(delta.tool_calls).forEach((call, position) => this.#readTool(call, position));
  }

  #readTool(call: ValueRecord, position: number): void {
    const index = typeof call.index === "number" ? call.index : position;
    const { name, arguments: input } = isRecord(call.function) ? call.function : {};
    const id = textOf(call.id);
    let tool = this.#growing.get(index);
    // Some providers give every tool of an answer the same number.
    if (!tool || (id && tool.id && id !== tool.id)) {
      tool = { id, name: "", input: "" };
      this.#tools.push(tool);
      this.#growing.set(index, tool);
    }
    tool.name ||= textOf(name);
    tool.input += textOf(input);
    tool.extraContent = call.extra_content ?? tool.extraContent;
  }

  /** Tools get names of their own here: those of some providers come again and again. */
  end(): ModelAnswer {
    return {
      text: this.#text,
      thought: this.#thought,
      tools: this.#tools.filter(({ name }) => name).map((tool) => ({ ...tool, id: randomUUID() })),
      finish: this.#finish,
      tokens: this.#tokens,
      outputTokens: this.#outputTokens,
    };
  }
}
