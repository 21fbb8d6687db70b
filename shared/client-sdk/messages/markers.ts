/*
 * Recognises payload texts by their prefix and checks them before it returns typed fields. Shared
 * tasks and owner notices carry JSON behind the prefix, while announcements and execution results
 * carry base64url, which goes through decodeBase64Url first. A parser answers undefined for a text
 * that is not its own, so callers can try one after another.
 */
import { trimText } from "../text/trimText.ts";
import { hasExactKeys, isFilledText, isRecord, isUuid, parseJson, textOf } from "../validation/values.ts";

/** Messages whose whole text is a structured payload. Whatever a reader refuses is shown as ordinary text. */

export const SHARED_TASK_PREFIX = "cvn-shared-task:v1:";
export const FORWARDED_RECORD_PREFIX = "cvn-forwarded-record:v1:";
/** Followed by the JSON of a notice with an optional `summary`. */
export const OWNER_NOTICE_PREFIX = "cvn-owner-notice:v1:";

const MAX_SHARED_TASK_LENGTH = 600;
const MAX_RESULT_LENGTH = 600_000;
const MAX_SUMMARY_LENGTH = 16_000;

const isWorkspaceSlug = textOf(/^[a-zA-Z0-9][a-zA-Z0-9_-]{0,127}$/);

export function parseSharedTaskMessage(text: string): { workspaceSlug: string; taskId: string } | undefined {
  // The length counts the prefix and is checked before parsing, so an overlong text does not reach
  // the JSON parser. Exactly 600 characters still pass.
  if (!text.startsWith(SHARED_TASK_PREFIX) || text.length > MAX_SHARED_TASK_LENGTH) return undefined;
  const value = parseJson(text.slice(SHARED_TASK_PREFIX.length));
  // A third key refuses the message instead of being ignored.
  if (!isRecord(value) || !hasExactKeys(value, ["workspaceSlug", "taskId"])) return undefined;
  const { workspaceSlug, taskId } = value;
  return isWorkspaceSlug(workspaceSlug) && isUuid(taskId)
    ? { workspaceSlug, taskId: taskId.toLowerCase() }
    : undefined;
}

function decodeBase64Url(payload: string): string | undefined {
  try {
    // atob gives one character per byte, so the bytes are collected before they are decoded as
    // UTF-8: "好" is three bytes and would otherwise come out as three characters. Missing padding
    // is accepted, and characters outside the alphabet throw, which ends as undefined. Invalid
    // UTF-8 does not throw but turns into replacement characters.
    const binary = atob(payload.replaceAll("-", "+").replaceAll("_", "/"));
    return trimText(
      new TextDecoder().decode(Uint8Array.from(binary, (character) => character.charCodeAt(0))),
    );
  } catch {
    return undefined;
  }
}

export interface ExecutionResultOutput {
  readonly value: string;
  readonly truncated: boolean;
  readonly presentation?: unknown;
}

export interface ExecutionResult {
  readonly runId: string;
  readonly state: string;
  readonly summary: string;
  /** Only in format 2, whose payload is the JSON of `summary` and `outputs`. */
  readonly outputs?: readonly ExecutionResultOutput[];
}

function readStructuredResult(text: string): Pick<ExecutionResult, "summary" | "outputs"> | undefined {
  const result = parseJson(text);
  if (!isRecord(result) || typeof result["summary"] !== "string" || !Array.isArray(result["outputs"]))
    return undefined;
  // A `truncated` that is missing or not exactly true counts as false.
  const outputs = result["outputs"]
    .filter(isRecord)
    .flatMap(({ value, truncated, presentation }) =>
      typeof value === "string" ? [{ value, truncated: truncated === true, presentation }] : [],
    );
  // An output without a string value has dropped out above, so the lengths differ, for example 2
  // against 3, and the whole result is refused rather than returned incomplete.
  return outputs.length === result["outputs"].length ? { summary: result["summary"], outputs } : undefined;
}

/** `cvn-execution-result:v<format>:<state>:<run id>:<base64url payload>` */
export function parseExecutionResultMarker(text: string): ExecutionResult | undefined {
  // Without a match, state and run id stay undefined and the check below refuses the text.
  const [, format, state, runId, payload = ""] =
    /^cvn-execution-result:v(\d+):([a-z_]+):([\da-f-]{36}):([\w-]*)$/i.exec(text) ?? [];
  // A character takes at most four of the payload's.
  const decoded = payload.length <= 4 * MAX_RESULT_LENGTH ? decodeBase64Url(payload) : undefined;
  // Decoded text is compared with undefined because an empty payload is valid and gives an empty
  // summary.
  if (!state || !runId || decoded === undefined || decoded.length > MAX_RESULT_LENGTH) return undefined;
  // Any format but 2 is read as a plain summary. A summary that is too long gives false and
  // unreadable JSON gives undefined, and both end as undefined in the return.
  const body =
    format === "2"
      ? readStructuredResult(decoded)
      : decoded.length <= MAX_SUMMARY_LENGTH && { summary: decoded };
  return body ? { runId: runId.toLowerCase(), state: state.toUpperCase(), ...body } : undefined;
}

export function parseGroupChatAnnouncement(
  text: string,
): { content: string; mentionAll: boolean } | undefined {
  // Letter case counts here, unlike in the execution marker, so the scope "group" is refused.
  const [, all, payload] =
    /^cvn-group-chat-event:v1:announcement:GROUP(_AND_MENTION_ALL)?:([\w-]+)$/.exec(text) ?? [];
  const content = payload && decodeBase64Url(payload);
  return content ? { content, mentionAll: all !== undefined } : undefined;
}

export function parseOwnerNotice(text: string): { summary?: string } | undefined {
  const notice = text.startsWith(OWNER_NOTICE_PREFIX)
    ? parseJson(text.slice(OWNER_NOTICE_PREFIX.length))
    : undefined;
  if (!isRecord(notice)) return undefined;
  // A notice without a usable summary gives an empty object, which tells the caller that this is a
  // notice all the same.
  return isFilledText(notice["summary"]) ? { summary: notice["summary"].trim() } : {};
}
