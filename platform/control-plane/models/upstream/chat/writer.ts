/*
 * Puts a provider's answer into the form of chat completions, either as a stream or whole. A
 * protocol's reader calls the methods of ChatWriter as pieces arrive, and ends with finish or
 * fail. StreamWriter turns each call into text that waits until take collects it. WholeWriter only
 * gathers, and builds its answer or completion when asked. Both attach input to the latest call,
 * so call must come before input.
 */
import { randomUUID } from "node:crypto";
import type { ProviderFailureCode } from "@corvane/client-sdk/modelProviders/providerFailures.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";

export interface ChatUsage {
  /**
   * Includes the cached and stored tokens, since the total adds only the output to it.
   */
  readonly input: number;
  readonly output: number;
  readonly cached?: number | undefined;
  /** Put into the cache. */
  readonly stored?: number | undefined;
  readonly reasoning?: number | undefined;
}

/**
 * What a reader hands over once, when the provider has ended the answer without an error.
 */
export interface ChatEnd {
  /** With the last one, a provider's server has broken off. */
  readonly reason: "stop" | "length" | "content_filter" | "insufficient_system_resource";
  /** The provider's own items under their protocol's name, for `extra_content`. */
  readonly own?: ValueRecord | undefined;
  readonly usage?: ChatUsage | undefined;
}

export type AnswerFlaw = Extract<
  ProviderFailureCode,
  | "MODEL_PROVIDER_ANSWER_EMPTY"
  | "MODEL_PROVIDER_ANSWER_REFUSED"
  | "MODEL_PROVIDER_OUTPUT_TRUNCATED"
  | "MODEL_PROVIDER_UNREACHABLE"
>;

export interface ChatAnswer {
  /** Some servers leave thoughts in front of it. */
  readonly text: string;
  readonly thought: string;
  /** Why it isn't whole. */
  readonly flaw: AnswerFlaw | undefined;
  /** In the form of chat completions. */
  readonly usage?: unknown;
}

/** Receives an answer piece by piece, and puts it into the form of chat completions. */
export interface ChatWriter {
  /**
   * True after finish and after fail alike.
   */
  readonly isFinished: boolean;
  text(text: string): void;
  thought(text: string): void;
  refusal(text: string): void;
  /** Begins a tool call; the further pieces of its input refer to the latest one. */
  call(id: string, name: string, input?: string): void;
  input(text: string): void;
  finish(end: ChatEnd): void;
  fail(code: string, message: string): void;
}

/**
 * With an input of 100, of which 60 are cached, and an output of 20, the total is 120. Missing
 * details become 0, but the stored tokens are named only if there are some.
 */
const usageOf = ({ input, output, cached, stored, reasoning }: ChatUsage) => ({
  prompt_tokens: input,
  completion_tokens: output,
  total_tokens: input + output,
  prompt_tokens_details: { cached_tokens: cached ?? 0, ...(stored && { cache_creation_tokens: stored }) },
  completion_tokens_details: { reasoning_tokens: reasoning ?? 0 },
});

/**
 * In whole seconds, as chat completions count them, while Date.now gives milliseconds.
 */
const created = () => Math.floor(Date.now() / 1000);

/** Thoughts that never end leave no answer. */
export const withoutThoughts = (text: string): string =>
  text.replace(/^\s*<think>.*?(?:<\/think>\s*|$)/s, "");

/** Writes the chunks of a stream. `take` returns what is due, so that one read makes one write. */
export class StreamWriter implements ChatWriter {
  readonly #common: string;
  readonly #opening: string;
  /**
   * Chunks written since the last take.
   */
  #pending = "";
  /**
   * How many calls have begun; the latest one has the index one below.
   */
  #calls = 0;
  isFinished = false;

  constructor(model: string) {
    const common = {
      id: `chatcmpl-${randomUUID()}`,
      object: "chat.completion.chunk",
      created: created(),
      model,
    };
    // Cutting off the closing brace lets each chunk add its choices to the same beginning. Id,
    // time and model thus stay the same throughout the stream.
    this.#common = `data: ${JSON.stringify(common).slice(0, -1)},"choices":[`;
    this.#opening = `${this.#common}{"index":0,"delta":`;
  }

  /**
   * Empties the store, so nothing is sent twice. It gives an empty string when nothing is due.
   */
  take(): string {
    const pending = this.#pending;
    this.#pending = "";
    return pending;
  }

  /**
   * Takes the inside of a JSON object, not plain text, so callers must have escaped their values
   * with JSON.stringify.
   */
  #delta(delta: string): void {
    this.#pending += `${this.#opening}{${delta}},"finish_reason":null}]}\n\n`;
  }

  text(text: string): void {
    this.#delta(`"content":${JSON.stringify(text)}`);
  }

  thought(text: string): void {
    this.#delta(`"reasoning_content":${JSON.stringify(text)}`);
  }

  refusal(text: string): void {
    this.#delta(`"refusal":${JSON.stringify(text)}`);
  }

  call(id: string, name: string, input = ""): void {
    // The first call gets the index 0 and the second 1; the caller of the stream puts the pieces
    // together by it.
    const call = { index: this.#calls, id, type: "function", function: { name, arguments: input } };
    this.#calls += 1;
    this.#delta(`"tool_calls":[${JSON.stringify(call)}]`);
  }

  input(text: string): void {
    const input = JSON.stringify(text);
    // Id and name aren't repeated, so only the index ties this piece to its call.
    this.#delta(`"tool_calls":[{"index":${this.#calls - 1},"function":{"arguments":${input}}}]`);
  }

  finish({ reason, own, usage }: ChatEnd): void {
    // Chat completions have a reason of their own for an answer with calls. One that was cut off
    // keeps "length", even if calls had begun.
    const finish = reason === "stop" && this.#calls > 0 ? "tool_calls" : reason;
    const delta = JSON.stringify(own ? { extra_content: own } : {});
    this.#pending += `${this.#opening}${delta},"finish_reason":"${finish}"}]}\n\n`;
    // The usage follows in a separate chunk with an empty list of choices.
    if (usage) this.#pending += `${this.#common}],"usage":${JSON.stringify(usageOf(usage))}}\n\n`;
    this.#pending += "data: [DONE]\n\n";
    this.isFinished = true;
  }

  /**
   * The error takes the place of a closing chunk, and no "[DONE]" follows it.
   */
  fail(code: string, message: string): void {
    this.#pending += `data: ${JSON.stringify({ error: { code, message, type: code } })}\n\n`;
    this.isFinished = true;
  }
}

/** Gathers an answer for a caller that wants it whole. */
export class WholeWriter implements ChatWriter {
  readonly #model: string;
  /**
   * The entries are changed in place while further input arrives.
   */
  readonly #calls: { id: string; type: "function"; function: { name: string; arguments: string } }[] = [];
  #text = "";
  #thought = "";
  #refusal = "";
  /**
   * Stays undefined until finish, which is how a break in the answer is noticed.
   */
  #end: ChatEnd | undefined;
  failure: { readonly code: string; readonly message: string; readonly type: string } | undefined;

  constructor(model: string) {
    this.#model = model;
  }

  get isFinished(): boolean {
    return this.#end !== undefined || this.failure !== undefined;
  }

  text(text: string): void {
    this.#text += text;
  }

  thought(text: string): void {
    this.#thought += text;
  }

  refusal(text: string): void {
    this.#refusal += text;
  }

  call(id: string, name: string, input = ""): void {
    this.#calls.push({ id, type: "function", function: { name, arguments: input } });
  }

  input(text: string): void {
    const call = this.#calls.at(-1);
    // Input before any call has nowhere to go and is dropped.
    if (call) call.function.arguments += text;
  }

  finish(end: ChatEnd): void {
    this.#end = end;
  }

  fail(code: string, message: string): void {
    this.failure = { code, message, type: code };
  }

  get #flaw(): AnswerFlaw | undefined {
    // An answer without an end, whether it failed or just stopped coming, counts as broken off.
    const { reason = "insufficient_system_resource" } = this.#end ?? {};
    if (reason === "insufficient_system_resource") return "MODEL_PROVIDER_UNREACHABLE";
    // Stands before the check for length, so a refusal that was also cut off is reported as a
    // refusal.
    if (reason === "content_filter" || this.#refusal) return "MODEL_PROVIDER_ANSWER_REFUSED";
    if (reason === "length") return "MODEL_PROVIDER_OUTPUT_TRUNCATED";
    // Thoughts in front of the text don't count, so an answer of nothing else is empty.
    return withoutThoughts(this.#text).trim() ? undefined : "MODEL_PROVIDER_ANSWER_EMPTY";
  }

  /** As far as it has come. */
  get answer(): ChatAnswer {
    const { usage } = this.#end ?? {};
    return {
      text: this.#text,
      thought: this.#thought,
      flaw: this.#flaw,
      usage: usage && usageOf(usage),
    };
  }

  /**
   * Unlike the flaw, this takes a missing end as "stop". Thoughts, refusal, calls and the
   * provider's own items appear only if there are any, but the content is there even when empty.
   */
  get completion(): object {
    const { reason = "stop", own, usage } = this.#end ?? {};
    const message = {
      role: "assistant",
      content: this.#text,
      ...(this.#thought && { reasoning_content: this.#thought }),
      ...(this.#refusal && { refusal: this.#refusal }),
      ...(this.#calls.length > 0 && { tool_calls: this.#calls }),
      ...(own && { extra_content: own }),
    };
    return {
      id: `chatcmpl-${randomUUID()}`,
      object: "chat.completion",
      created: created(),
      model: this.#model,
      choices: [
        {
          index: 0,
          message,
          finish_reason: reason === "stop" && this.#calls.length > 0 ? "tool_calls" : reason,
        },
      ],
      ...(usage && { usage: usageOf(usage) }),
    };
  }
}
