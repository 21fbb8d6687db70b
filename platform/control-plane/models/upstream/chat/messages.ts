import {
  isCount,
  isRecord,
  isString,
  parseGivenJson,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { FOR_THIS_REQUEST, USER_MESSAGE_MARKER } from "@corvane/client-sdk/workbench/promptContext.ts";
import { chatUrl, type Upstream } from "../endpoints.ts";

import {
  answerSchemaOf,
  FEW_THOUGHT_TOKENS,
  maxTokensOf,
  pictureUrl,
  readChat,
  readDataUrl,
  stringOf,
  THOUGHT_TOKENS,
  toolsOf,
  unsupportedContent,
  type ChatProtocol,
  type ChatTurn,
  type EventReader,
} from "./chat.ts";
import type { ChatEnd, ChatWriter } from "./writer.ts";

/** These think only with a fixed budget, if at all. */
const EARLIER_CLAUDE = /^claude-(?:[\d.-]+|[a-z]+-[34](?:-[0-5])?(?:-\d{6,}|$))/;
/** These tie their thoughts to all that came before, and refuse them when tools have changed since. */
const BINDING_CLAUDE = /^claude-(?:[a-z]+-(?:5-[1-9]|[6-9]))/;

const CACHED = { cache_control: { type: "ephemeral" } };

function block(part: ValueRecord): ValueRecord {
  if (part["type"] === "text") return { type: "text", text: part["text"] };
  if (part["type"] !== "image_url") return unsupportedContent();
  const url = pictureUrl(part);
  const picture = readDataUrl(url);
  return {
    type: "image",
    source: picture
      ? { type: "base64", media_type: picture.mediaType, data: picture.data }
      : { type: "url", url },
  };
}

const isFilled = ({ type, text }: ValueRecord) => type !== "text" || text !== "";

function contentOf(turn: ChatTurn): ValueRecord[] {
  if (turn.role === "user") return turn.parts.map(block).filter(isFilled);
  if (turn.role === "tool") {
    const content = turn.parts.map(block).filter(isFilled);
    return [{ type: "tool_result", tool_use_id: turn.id, ...(content.length > 0 && { content }) }];
  }
  if (turn.own) return turn.own.filter(isFilled);
  const calls = turn.calls.map(({ id, name, input }) => {
    const parsed = parseGivenJson(input);
    return { type: "tool_use", id, name, input: isRecord(parsed) ? parsed : {} };
  });
  return [{ type: "text", text: turn.text }, ...calls].filter(isFilled);
}

interface Message {
  readonly role: "user" | "assistant";
  readonly content: ValueRecord[];
}

/** The provider takes four, and one is on the instructions. */
const MAX_MARKS = 3;
/** A mark finds what was stored up to 20 blocks before it, so they must not be much smaller. */
const FULL_BLOCK = /[^]{1000}.*\n/gy;

/** Whichever is there begins what no later conversation has. */
const OWN_PARTS = [FOR_THIS_REQUEST, USER_MESSAGE_MARKER];

/**
 * A text as full blocks and its rest. The cache serves only whole blocks, and the next conversation may begin with the same
 * full ones: what is its own stands at the end of the instructions and, where each question begins one, of its message.
 */
function divided(block: ValueRecord): ValueRecord[] {
  const text = stringOf(block["text"]);
  const own = OWN_PARTS.map((line) => `\n${text}`.lastIndexOf(`\n${line}\n`)).find((index) => index >= 0);
  const end = own ?? text.trimEnd().lastIndexOf("\n") + 1;
  const full = text.slice(0, end).match(FULL_BLOCK);
  if (!full) return [block];
  return [...full, text.slice(full.join("").length)].map((part) => ({ type: "text", text: part }));
}

/** A mark here covers the tools, too, which stand before the instructions. */
function instructionsOf(system: string): ValueRecord[] {
  const blocks = divided({ type: "text", text: system });
  const marked = Math.max(0, blocks.length - 2);
  return blocks.map((each, index) => (index === marked ? { ...each, ...CACHED } : each));
}

/** Results and the user's words in a row are one message, as the protocol wants them. */
function messagesOf(turns: readonly ChatTurn[]): Message[] {
  const messages: Message[] = [];
  for (const turn of turns) {
    const role = turn.role === "assistant" ? "assistant" : "user";
    const last = messages.at(-1);
    const content = contentOf(turn);
    if (last?.role === role) last.content.push(...content);
    else if (content.length > 0) messages.push({ role, content });
  }
  const parts = messages[0]?.role === "user" ? messages[0].content.splice(0).map(divided) : [];
  messages[0]?.content.unshift(...parts.flat());
  const full = parts.flatMap((blocks) => blocks.slice(0, -1));
  // The earlier mark is where the previous request ended, so that its entry is found for certain.
  const ends = messages.flatMap(({ role, content }) => (role === "user" ? content.slice(-1) : [])).slice(-2);
  const marked = new Set([...ends, ...full.slice(ends.length - MAX_MARKS)]);
  return messages.map(({ role, content }) => ({
    role,
    content: content.map((each) => (marked.has(each) ? { ...each, ...CACHED } : each)),
  }));
}

function toolChoice(choice: unknown): object | undefined {
  const name = valueAt(choice, "function", "name");
  if (name !== undefined) return { type: "tool", name };
  if (choice === "required") return { type: "any" };
  return isString(choice) ? { type: choice } : undefined;
}

export function messagesHeaders({ provider, apiKey }: Upstream, binds = false): Record<string, string> {
  const bearer = { Authorization: `Bearer ${apiKey}` };
  if (provider === "ANTHROPIC") {
    const beta = binds && { "anthropic-beta": "thinking-binding-controls-2026-08-01" };
    return { ...bearer, "anthropic-version": "2026-10-21", ...beta };
  }
  // Other servers copy the protocol's older form, and look for the key in either place.
  return { ...bearer, "x-api-key": apiKey, "anthropic-version": "2023-06-01" };
}

function thinkingOf({ provider, model }: Upstream, binds: boolean): object | undefined {
  if (provider !== "ANTHROPIC" || EARLIER_CLAUDE.test(model)) return undefined;
  const binding = binds && { block_binding: { prefix_mismatch_behavior: "drop_block" } };
  return { type: "adaptive", display: "summarized", ...binding };
}

const REASONS = new Map<string, ChatEnd["reason"]>([
  ["max_tokens", "length"],
  // The answer goes on with the next request.
  ["pause_turn", "length"],
  ["model_context_window_exceeded", "length"],
  ["refusal", "content_filter"],
]);

function reader(writer: ChatWriter): EventReader {
  const content: ValueRecord[] = [];
  let input = "";
  let reason = "";
  let usage: ValueRecord = {};
  const count = (name: string) => (isCount(usage[name]) ? usage[name] : 0);

  function start(block: ValueRecord): void {
    content.push({ ...block });
    input = "";
    if (block["type"] === "tool_use") writer.call(stringOf(block["id"]), stringOf(block["name"]));
    if (block["type"] === "text" && block["text"]) writer.text(stringOf(block["text"]));
  }

  function extend(delta: ValueRecord): void {
    const block = content.at(-1);
    if (!block) return;
    const add = (key: string, text: string) => (block[key] = stringOf(block[key]) + text);
    switch (delta["type"]) {
      case "text_delta":
        add("text", stringOf(delta["text"]));
        return writer.text(stringOf(delta["text"]));
      case "thinking_delta":
        add("thinking", stringOf(delta["thinking"]));
        return writer.thought(stringOf(delta["thinking"]));
      case "signature_delta":
        add("signature", stringOf(delta["signature"]));
        return;
      case "input_json_delta":
        input += stringOf(delta["partial_json"]);
        if (delta["partial_json"]) writer.input(stringOf(delta["partial_json"]));
    }
  }

  function stop(): void {
    const block = content.at(-1);
    if (block?.["type"] !== "tool_use") return;
    if (input === "") writer.input(JSON.stringify(block["input"] ?? {}));
    else {
      const parsed = parseGivenJson(input);
      block["input"] = isRecord(parsed) ? parsed : {};
    }
  }

  function finish(): void {
    const cached = count("cache_read_input_tokens");
    const stored = count("cache_creation_input_tokens");
    const end = REASONS.get(reason) ?? "stop";
    writer.finish({
      reason: end,
      // What was refused or cut off can't go back as it came.
      own: end === "stop" ? { anthropic: content } : undefined,
      usage: {
        input: count("input_tokens") + stored + cached,
        output: count("output_tokens"),
        cached,
        stored,
      },
    });
  }

  return {
    read(event) {
      switch (event["type"]) {
        case "message_start":
          usage = { ...recordsIn([valueAt(event, "message", "usage")])[0] };
          return;
        case "content_block_start":
          return recordsIn([event["content_block"]]).forEach(start);
        case "content_block_delta":
          return recordsIn([event["delta"]]).forEach(extend);
        case "content_block_stop":
          return stop();
        case "message_delta":
          reason = stringOf(valueAt(event, "delta", "stop_reason")) || reason;
          // Some servers repeat only a part of the counts, or send null for the rest.
          for (const [name, value] of Object.entries(recordsIn([event["usage"]])[0] ?? {}))
            if (isCount(value)) usage[name] = value;
          return;
        case "message_stop":
          return finish();
        case "error": {
          const { error } = event;
          return writer.fail(
            stringOf(valueAt(error, "type")) || "api_error",
            stringOf(valueAt(error, "message")),
          );
        }
      }
    },
  };
}

/** Anthropic's Messages, which other providers speak as well. */
export const messages: ChatProtocol = {
  request(upstream, { body: chat }, adjustments) {
    const { system, turns } = readChat(chat, adjustments.has("withoutOwnItems") ? undefined : "anthropic");
    const binds = BINDING_CLAUDE.test(upstream.model);
    const thinking = adjustments.has("withoutThinking") ? undefined : thinkingOf(upstream, binds);
    const takesEffort = upstream.provider === "ANTHROPIC" && !adjustments.has("withoutEffort");
    const effort = takesEffort ? chat["reasoning_effort"] : undefined;
    const schema = answerSchemaOf(chat)?.["schema"];
    const tools = toolsOf(chat, adjustments).map(({ name, description, schema: inputSchema }) => ({
      name,
      description,
      input_schema: inputSchema,
    }));
    const outputConfig = {
      ...(isString(effort) && effort !== "none" && { effort }),
      ...(schema !== undefined && { format: { type: "json_schema", schema } }),
    };
    const body = {
      model: upstream.model,
      max_tokens:
        maxTokensOf(chat, adjustments) ??
        // It is required.
        (adjustments.has("withLowLimit") ? FEW_THOUGHT_TOKENS : THOUGHT_TOKENS),
      stream: true,
      thinking,
      ...(Object.keys(outputConfig).length > 0 && { output_config: outputConfig }),
      ...(system && { system: instructionsOf(system) }),
      ...(tools.length > 0 && { tools, tool_choice: toolChoice(chat["tool_choice"]) }),
      messages: messagesOf(turns),
    };
    return {
      url: chatUrl(upstream, "/v1/messages"),
      headers: messagesHeaders(upstream, binds && thinking !== undefined),
      body: JSON.stringify(body),
    };
  },
  reader,
};
