/*
 * Turns a chat-completions request into the form one provider accepts, and reads that provider's
 * answer back into a `ChatWriter`. A request that needs no change goes out through `withModel`.
 * Otherwise `bodyFor` parses it and changes the record in place: schemas, effort and limits first,
 * then the provider's entry in `DIALECTS`, then the thoughts. On the way back, `reader` passes on
 * text as it comes and holds the finish reason and usage until `end`.
 */
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  isCount,
  isRecord,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { ChatRequest } from "../../chatRequest.ts";
import { chatUrl, type Upstream } from "../endpoints.ts";
import type { Adjustments } from "./adjustments.ts";
import { lowered, maxTokensOf, stringOf, type ChatProtocol, type EventReader } from "./chat.ts";
import { toolSchema } from "./toolSchemas.ts";
import type { ChatEnd, ChatUsage, ChatWriter } from "./writer.ts";

/** What providers expect of chat completions beyond the common protocol. */

/** In place of thoughts that another model had. */
const NO_THOUGHT = "…";

/** These refuse a message with tool calls that has lost its thoughts. */
function keepThoughts(chat: ValueRecord): void {
  for (const message of recordsIn(chat["messages"]))
    if (message["role"] === "assistant" && message["tool_calls"]) message["reasoning_content"] ||= NO_THOUGHT;
}

/** Removes the effort, and returns whether the model is to think, where that was said. */
function takeEffort(chat: ValueRecord): boolean | undefined {
  // A missing or null effort gives undefined, "none" gives false and any other value gives true.
  // Callers that still need the value must read it before this call.
  const { reasoning_effort: effort } = chat;
  delete chat["reasoning_effort"];
  return effort === undefined || effort === null ? undefined : effort !== "none";
}

const thinkingType = (isOn: boolean) => (isOn ? "enabled" : "disabled");

/**
 * Efforts outside this map pass unchanged, so "medium" and "high" both arrive as "high".
 */
const THREE_EFFORTS = new Map<string, string>([
  ["minimal", "low"],
  ["medium", "high"],
  ["xhigh", "max"],
]);

function renameLimit(chat: ValueRecord): void {
  if (chat["max_tokens"] === undefined) return;
  // If both limits are given, the newer name keeps its own value.
  chat["max_completion_tokens"] ??= chat["max_tokens"];
  delete chat["max_tokens"];
}

/** Moves the type beside alternatives into each of them. */
function withoutTypeBesideAnyOf(schema: unknown): unknown {
  // Works from the inside out: {type: "object", anyOf: [{required: ["a"]}]} becomes {anyOf:
  // [{type: "object", required: ["a"]}]}. An alternative with its own type keeps it, because it is
  // spread last.
  if (Array.isArray(schema)) return schema.map(withoutTypeBesideAnyOf);
  if (!isRecord(schema)) return schema;
  const clean = Object.fromEntries(
    Object.entries(schema).map(([key, value]) => [key, withoutTypeBesideAnyOf(value)]),
  );
  const { type, anyOf, ...rest } = clean;
  // The string check also spares a `properties` map with a property called "type", whose value is
  // a schema and not a type name.
  if (!Array.isArray(anyOf) || typeof type !== "string") return clean;
  return { ...rest, anyOf: anyOf.map((each) => (isRecord(each) ? { type, ...each } : each)) };
}

function changeSchemas(chat: ValueRecord, change: (schema: unknown) => unknown): void {
  for (const { function: tool } of recordsIn(chat["tools"]))
    if (isRecord(tool)) tool["parameters"] = change(tool["parameters"]);
}

/**
 * Each entry changes the parsed chat in place. Having an entry is enough to make `bodyFor` parse
 * and rewrite the request.
 */
const DIALECTS: Partial<Record<ModelProviderId, (chat: ValueRecord, model: string) => void>> = {
  DEEPSEEK(chat) {
    keepThoughts(chat);
    // Read first, because `takeEffort` deletes it. "xhigh" becomes thinking enabled with effort
    // "max"; "none" becomes thinking disabled with no effort.
    const { reasoning_effort: effort } = chat;
    const thinks = takeEffort(chat);
    if (thinks !== undefined) chat["thinking"] = { type: thinkingType(thinks) };
    if (thinks) chat["reasoning_effort"] = THREE_EFFORTS.get(String(effort)) ?? effort;
  },
  KIMI(chat) {
    keepThoughts(chat);
    renameLimit(chat);
    changeSchemas(chat, withoutTypeBesideAnyOf);
    const { reasoning_effort: effort } = chat;
    // With "none" the effort is just left out, so it looks the same as a request that named no
    // effort.
    if (takeEffort(chat)) chat["reasoning_effort"] = THREE_EFFORTS.get(String(effort)) ?? effort;
    for (const name of ["thinking", "temperature", "top_p", "n", "presence_penalty", "frequency_penalty"])
      delete chat[name];
  },
  GLM(chat) {
    // Thinking is on here unless the effort is "none". When it is off, spreading false adds no
    // `clear_thinking`.
    const thinks = takeEffort(chat) ?? true;
    chat["thinking"] = { type: thinkingType(thinks), ...(thinks && { clear_thinking: false }) };
    if (typeof chat["temperature"] === "number") chat["temperature"] = Math.min(chat["temperature"], 1);
  },
  QWEN(chat, model) {
    const thinks = takeEffort(chat);
    if (thinks !== undefined) chat["enable_thinking"] = thinks;
    // Matches names such as "qwen3.6" or "qwen-4", but not "qwen3.5".
    if (/^qwen-?(?:3\.[6-9]|[4-9])/.test(model)) chat["preserve_thinking"] = true;
  },
  BYTEDANCE(chat) {
    const thinks = takeEffort(chat);
    if (thinks !== undefined) chat["thinking"] = { type: thinkingType(thinks) };
  },
  SILICONFLOW(chat, model) {
    // This provider serves several model families, so the model's name decides whether thoughts
    // must be kept.
    if (/deepseek|kimi/i.test(model)) keepThoughts(chat);
    const thinks = takeEffort(chat);
    if (thinks !== undefined) chat["enable_thinking"] = thinks;
  },
  COHERE(chat) {
    for (const message of recordsIn(chat["messages"])) delete message["reasoning_content"];
  },
};

function withoutThoughts(chat: ValueRecord): void {
  for (const message of recordsIn(chat["messages"])) {
    delete message["reasoning_content"];
    delete message["extra_content"];
  }
}

/** The request as this provider wants it. Where all providers agree, a conversation stays bytes. */
function bodyFor({ provider, model }: Upstream, request: ChatRequest, adjustments: Pick<Adjustments, "has">) {
  const adjust = DIALECTS[provider];
  const addsThoughts = adjustments.has("withThoughts");
  const dropsThoughts = adjustments.has("withoutThoughts");
  const dropsEffort = adjustments.has("withoutEffort");
  // Streams hold their counts only for those who ask.
  const counts =
    !adjustments.has("withoutCounts") && (request.asksForCounts || request.body["stream"] === true);
  // Without a limit there is nothing to lower, so that adjustment alone doesn't cost a rewrite.
  const lowersLimit = adjustments.has("withLowLimit") && maxTokensOf(request.body, adjustments) !== undefined;
  const isAdjusted =
    addsThoughts ||
    dropsThoughts ||
    dropsEffort ||
    lowersLimit ||
    counts !== request.asksForCounts ||
    adjustments.has("withPlainSchemas") ||
    adjust;
  if (!isAdjusted) return request.withModel(model);
  const chat = request.parse();
  // Runs before the dialect, so a dialect's own schema change works on the result of `toolSchema`.
  changeSchemas(chat, (schema) => toolSchema(schema, adjustments));
  // Must come before the dialect, which then sees a request that named no effort.
  if (dropsEffort) delete chat["reasoning_effort"];
  // With `withLowLimit`, 40,000 becomes 40,000 - 32,000 + 8,000 = 16,000, or 8,000 if
  // `withLowestLimit` is set too. Limits up to 32,000 stay. Both names are lowered before a
  // dialect may rename one to the other.
  for (const name of ["max_tokens", "max_completion_tokens"])
    if (chat[name] !== undefined) chat[name] = lowered(chat[name], adjustments);
  adjust?.(chat, model);
  // Comes after the dialect, so `withoutThoughts` also removes placeholders that the dialect has
  // just put in. If both adjustments are set, adding wins.
  if (addsThoughts) keepThoughts(chat);
  else if (dropsThoughts) withoutThoughts(chat);
  // These keys replace the chat's own. An undefined `stream_options` is dropped by
  // `JSON.stringify`, which also removes one that the caller sent.
  return JSON.stringify({ ...chat, model, stream_options: counts ? { include_usage: true } : undefined });
}

/**
 * Reasons passed on as they are; others, such as "tool_calls", are reported as "stop".
 */
const REASONS: readonly unknown[] = [
  "length",
  "content_filter",
  "insufficient_system_resource",
] satisfies ChatEnd["reason"][];

function usageOf(usage: unknown): ChatUsage | undefined {
  const count = (...path: string[]) => {
    const value = valueAt(usage, ...path);
    return isCount(value) ? value : undefined;
  };
  const [input, output] = [count("prompt_tokens"), count("completion_tokens")];
  // Usage counts only when both totals are there. The finer counts may each be undefined.
  if (input === undefined || output === undefined) return undefined;
  return {
    input,
    output,
    cached: count("prompt_tokens_details", "cached_tokens"),
    stored: count("prompt_tokens_details", "cache_creation_tokens"),
    reasoning: count("completion_tokens_details", "reasoning_tokens"),
  };
}

/**
 * Only for answers that the control plane itself wants whole: agents get the provider's own chunks. An answer that
 * isn't streamed is a single event.
 */
function reader(writer: ChatWriter): EventReader {
  let finish: unknown;
  let usage: unknown;
  return {
    read(event) {
      const { error } = event;
      if (error) return writer.fail(stringOf(valueAt(error, "code")), stringOf(valueAt(error, "message")));
      // Usage and finish reason can come in different events, so a later event without one must
      // not erase what an earlier one gave.
      usage = event["usage"] ?? usage;
      const choice = valueAt(event, "choices", 0);
      const message = valueAt(choice, "message");
      const said = message ?? valueAt(choice, "delta");
      writer.text(stringOf(valueAt(said, "content")));
      writer.thought(stringOf(valueAt(said, "reasoning_content") ?? valueAt(said, "reasoning")));
      writer.refusal(stringOf(valueAt(said, "refusal")));
      // Not every server says how a whole message has ended.
      finish = valueAt(choice, "finish_reason") ?? finish ?? (message && "stop");
    },
    end() {
      // Without a finish reason the writer is left unfinished, so an answer that was cut off
      // doesn't pass for a complete one.
      if (!finish || writer.isFinished) return;
      const reason = REASONS.includes(finish) ? (finish as ChatEnd["reason"]) : "stop";
      writer.finish({ reason, usage: usageOf(usage) });
    },
  };
}

/** Chat completions, each provider with its dialect. */
export const completions: ChatProtocol = {
  request: (upstream, request, adjustments) => ({
    url: chatUrl(upstream, "/chat/completions"),
    headers: { Authorization: `Bearer ${upstream.apiKey}` },
    body: bodyFor(upstream, request, adjustments),
  }),
  reader,
};
