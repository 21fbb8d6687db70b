import {
  isCount,
  isRecord,
  isString,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { ApiError } from "../../../module.ts";
import type { ChatRequest } from "../../chatRequest.ts";
import type { Upstream } from "../endpoints.ts";
import type { ProviderRequest } from "../http.ts";
import type { Adjustments } from "./adjustments.ts";
import { toolSchema } from "./toolSchemas.ts";
import type { ChatWriter } from "./writer.ts";

/** A provider's own protocol, behind the gateway's chat completions. */
export interface ChatProtocol {
  request(upstream: Upstream, chat: ChatRequest, adjustments: Pick<Adjustments, "has">): ProviderRequest;
  /** Reads the events of one streamed answer. */
  readonly reader: (writer: ChatWriter) => EventReader;
}

export interface EventReader {
  read(event: ValueRecord): void;
  /** For protocols without a closing event. */
  end?(): void;
}

export interface ChatCall {
  readonly id: string;
  readonly name: string;
  readonly input: string;
}

/** One message of a chat-completions request. Instructions after the beginning count as the user's. */
export type ChatTurn =
  | { readonly role: "user"; readonly parts: readonly ValueRecord[] }
  | {
      readonly role: "assistant";
      readonly text: string;
      readonly calls: readonly ChatCall[];
      /** The provider's own items, which go back whole and in place of text and calls. */
      readonly own: readonly ValueRecord[] | undefined;
    }
  | { readonly role: "tool"; readonly id: string; readonly parts: readonly ValueRecord[] };

export const stringOf = (value: unknown): string => (isString(value) ? value : "");

const partsOf = (content: unknown): ValueRecord[] =>
  isString(content) ? [{ type: "text", text: content }] : recordsIn(content);

const textOf = (content: unknown): string =>
  partsOf(content)
    .map(({ text }) => stringOf(text))
    .join("");

function turnOf(message: ValueRecord, ownKey: string | undefined): ChatTurn {
  const { role, content } = message;
  if (role === "tool") return { role, id: stringOf(message["tool_call_id"]), parts: partsOf(content) };
  if (role !== "assistant") return { role: "user", parts: partsOf(content) };
  const own = ownKey === undefined ? undefined : valueAt(message, "extra_content", ownKey);
  return {
    role,
    text: textOf(content),
    calls: recordsIn(message["tool_calls"]).map((call) => ({
      id: stringOf(call["id"]),
      name: stringOf(valueAt(call, "function", "name")),
      input: stringOf(valueAt(call, "function", "arguments")),
    })),
    own: Array.isArray(own) && own.length > 0 ? recordsIn(own) : undefined,
  };
}

/** `ownKey` names the protocol's items in `extra_content`. Without it, only text and calls are read. */
export function readChat(chat: ValueRecord, ownKey: string | undefined) {
  const messages = recordsIn(chat["messages"]);
  const isInstruction = ({ role }: ValueRecord) => role === "system" || role === "developer";
  const start = messages.findIndex((message) => !isInstruction(message));
  const end = start < 0 ? messages.length : start;
  const turns = messages.slice(end).map((message) => turnOf(message, ownKey));
  // Most protocols let only the user begin.
  if (turns[0]?.role === "assistant") turns.unshift({ role: "user", parts: [{ type: "text", text: "…" }] });
  return {
    system: messages
      .slice(0, end)
      .map(({ content }) => textOf(content))
      .join("\n\n"),
    turns,
  };
}

export interface ChatTool {
  readonly name: string;
  readonly description: string;
  readonly schema: ValueRecord;
}

export const toolsOf = (chat: ValueRecord, adjustments: Pick<Adjustments, "has">): ChatTool[] =>
  recordsIn(chat["tools"])
    .map((tool) => tool["function"])
    .filter(isRecord)
    .map((tool) => ({
      name: stringOf(tool["name"]),
      description: stringOf(tool["description"]),
      schema: toolSchema(tool["parameters"], adjustments),
    }));

/** What a model may think beside its answer: both count towards a limit. */
export const THOUGHT_TOKENS = 32_000;
export const FEW_THOUGHT_TOKENS = 8_000;

/** Some models refuse a limit with that much room, and the smallest ones with any. */
export function lowered(limit: unknown, adjustments: Pick<Adjustments, "has">): unknown {
  if (!isCount(limit) || limit <= THOUGHT_TOKENS || !adjustments.has("withLowLimit")) return limit;
  return limit - THOUGHT_TOKENS + (adjustments.has("withLowestLimit") ? 0 : FEW_THOUGHT_TOKENS);
}

export const maxTokensOf = (chat: ValueRecord, adjustments: Pick<Adjustments, "has">): unknown =>
  lowered(chat["max_completion_tokens"] ?? chat["max_tokens"], adjustments);

/** The schema that the answer must follow, if there is one. */
export const answerSchemaOf = (chat: ValueRecord): ValueRecord | undefined => {
  const schema = valueAt(chat, "response_format", "json_schema");
  return isRecord(schema) ? schema : undefined;
};

export function unsupportedContent(): never {
  throw new ApiError(400, "MODEL_CONTENT_UNSUPPORTED");
}

/** The address of a picture in a chat message. */
export function pictureUrl(part: ValueRecord): string {
  const url = valueAt(part, "image_url", "url") ?? part["image_url"];
  return isString(url) ? url : unsupportedContent();
}

export function readDataUrl(url: string): { mediaType: string; data: string } | undefined {
  const comma = url.indexOf(",");
  const [, mediaType] = /^data:([^;,]+);base64$/.exec(url.slice(0, comma)) ?? [];
  return mediaType === undefined ? undefined : { mediaType, data: url.slice(comma + 1) };
}
