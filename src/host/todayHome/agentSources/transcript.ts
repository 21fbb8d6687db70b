/*
 * Turns the JSON lines that an agent program keeps of a conversation into its last messages, a
 * title and two excerpts. Provider and source are bound into one line reader, which two scans
 * share: one walks backwards until it has enough messages, the other walks forwards and runs only
 * when the first question may lie further up. A line without spoken text comes out as undefined,
 * and both scans pass over it. Nothing is kept between calls.
 */
import { createHash } from "node:crypto";
import {
  TODAY_DESKTOP_AGENT_PROVIDERS,
  type TodayAgentConversation,
  type TodayAgentMessage,
  type TodayAgentProviderId,
} from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import { redactTodayAgentText } from "@corvane/client-sdk/todayHome/brief/agentText.ts";
import { isRecord, isString, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

const MAX_MESSAGES = 12;
const MAX_TEXT = 1200;
const MAX_EXCERPT = 6000;
const MAX_USER_EXCERPT = 4000;
export const MAX_TITLE = 120;

export const sourceIdentifier = (text: string): string =>
  createHash("sha256").update(text).digest("hex").slice(0, 20);

/**
 * A cut can split a surrogate pair; toWellFormed puts a replacement character in place of the lone
 * half.
 */
const cut = (text: string, length: number) => text.slice(0, length).toWellFormed();

/** The words of a message. Tool calls, their results and an agent's thoughts are none. */
export function messageText(content: unknown): string {
  if (isString(content)) return cut(redactTodayAgentText(content), MAX_TEXT);
  if (!Array.isArray(content)) return "";
  const texts = content.flatMap((block) => {
    const isText = isRecord(block) && ["text", "input_text", "output_text"].includes(block["type"] as string);
    return isText && isString(block["text"]) ? redactTodayAgentText(block["text"]) || [] : [];
  });
  // Redacted once more after joining, since a secret may show only when two blocks stand together.
  // The cut comes last, so the patterns see the whole text.
  return cut(redactTodayAgentText(texts.join("\n")), MAX_TEXT);
}

export const occurredAt = (time: unknown): { occurredAt?: string } =>
  isString(time) && !Number.isNaN(Date.parse(time)) ? { occurredAt: new Date(time).toISOString() } : {};

const isSpeaker = (role: unknown): role is "user" | "assistant" => role === "user" || role === "assistant";

/** These write a message without an envelope. */
const PLAIN_MESSAGES: readonly TodayAgentProviderId[] = ["workbuddy", "codebuddy"];

/**
 * Codex wraps a message as the payload of a response_item; others nest it under message, and for
 * the plain ones the line itself is the message.
 */
function messageOf(line: ValueRecord, provider: TodayAgentProviderId): ValueRecord | undefined {
  const { type, payload, message, role } = line;
  if (provider === "codex") return type === "response_item" && isRecord(payload) ? payload : undefined;
  if (isRecord(message) && isString(message["role"])) return message;
  const isPlain = ["message", "user", "assistant"].includes(type as string) && isSpeaker(role);
  return isPlain && PLAIN_MESSAGES.includes(provider) ? line : undefined;
}

const TOOL_TEXT = /^[<[]?(?:tool_result|function_call|send_user_message_question_reply)/;

function readMessage(
  bytes: Buffer,
  provider: TodayAgentProviderId,
  sourceId: string,
): TodayAgentMessage | undefined {
  // Most lines are records of tools, and long.
  if (!bytes.includes('"role"')) return undefined;
  const line = parseJson(bytes.toString());
  const message = isRecord(line) ? messageOf(line, provider) : undefined;
  if (!isRecord(line) || !message) return undefined;
  const { role, phase, channel, status, content, id } = message;
  // A missing or null phase, channel or status passes; one that is set has to name a finished
  // answer. The status counts for the assistant only.
  const isOther =
    !isSpeaker(role) ||
    (phase !== undefined && phase !== null && phase !== "final_answer") ||
    (channel !== undefined && channel !== null && channel !== "final") ||
    line["isSidechain"] === true ||
    (role === "assistant" && status !== undefined && status !== null && status !== "completed");
  if (isOther) return undefined;
  const words = messageText(content);
  if (!words || TOOL_TEXT.test(words)) return undefined;
  const time = [line["timestamp"], message["timestamp"], message["createdAt"]].find(isString);
  // Without an id of its own, a message gets a hash of source, role, time and words, so reading
  // the same line again gives the same id.
  return {
    id: isString(id) ? id : sourceIdentifier([sourceId, role, time ?? "", words].join(":")),
    role,
    text: words,
    ...occurredAt(time),
  };
}

type Read = (line: Buffer) => TodayAgentMessage | undefined;

const LINE_FEED = 0x0a;

/** The last messages, from the end: what came before them needs no look. */
function lastMessages(raw: Buffer, read: Read): TodayAgentMessage[] {
  const messages: TodayAgentMessage[] = [];
  let end = raw.length;
  while (end > 0 && messages.length < MAX_MESSAGES) {
    // For "A\nB\n", end 4 gives an empty line, which is skipped; end 3 gives B, end 1 gives A, and
    // end -1 stops the loop. An end of 0 has to stop it too, because lastIndexOf counts a negative
    // offset from the buffer's end.
    const start = raw.lastIndexOf(LINE_FEED, end - 1) + 1;
    const message = start < end ? read(raw.subarray(start, end)) : undefined;
    if (message) messages.unshift(message);
    end = start - 1;
  }
  return messages;
}

function firstUserMessage(raw: Buffer, read: Read): TodayAgentMessage | undefined {
  for (let start = 0; start < raw.length;) {
    const found = raw.indexOf(LINE_FEED, start);
    const end = found === -1 ? raw.length : found;
    const message = read(raw.subarray(start, end));
    if (message?.role === "user") return message;
    start = end + 1;
  }
  return undefined;
}

/**
 * Both keep the end, where the newest words are: twelve messages of 1200 characters come to over
 * 14,400, of which the last 6000 stay.
 */
export const excerptsOf = (messages: readonly TodayAgentMessage[]) => ({
  excerpt: messages
    .map(({ role, text }) => `${role}: ${text}`)
    .join("\n")
    .slice(-MAX_EXCERPT)
    .toWellFormed(),
  userExcerpt: messages
    .flatMap(({ role, text }) => (role === "user" ? text : []))
    .join("\n")
    .slice(-MAX_USER_EXCERPT)
    .toWellFormed(),
});

/** A conversation from its JSON lines; nothing when the member says nothing in its last messages. */
export function parseTodayAgentTranscript(
  raw: string | Buffer,
  provider: TodayAgentProviderId,
  sourceId: string,
  updatedAt: string,
): TodayAgentConversation | undefined {
  const lines = typeof raw === "string" ? Buffer.from(raw) : raw;
  const read = (line: Buffer) => readMessage(line, provider, sourceId);
  const messages = lastMessages(lines, read);
  const asked = messages.find(({ role }) => role === "user");
  if (!asked) return undefined;
  // Fewer than twelve messages mean that the backward scan reached the beginning, so the first
  // question is already among them. With twelve, earlier ones may exist, and the scan from the
  // start is worth its cost.
  const first = (messages.length === MAX_MESSAGES && firstUserMessage(lines, read)) || asked;
  return {
    id: `${provider}:${sourceId}`,
    origin: TODAY_DESKTOP_AGENT_PROVIDERS.find(({ id }) => id === provider)?.name ?? provider,
    title: cut(first.text.split("\n", 1)[0] ?? "", MAX_TITLE),
    updatedAt,
    messages,
    ...excerptsOf(messages),
  };
}
