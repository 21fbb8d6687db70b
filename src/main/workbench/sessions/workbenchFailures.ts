import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { redact } from "@corvane/client-sdk/text/redaction.ts";
import { isRecord, toPlainText } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchErrorCode } from "@corvane/client-sdk/workbench/history.ts";

/** In UTF-16 units, as all failure texts are counted. */
const MAX_FAILURE_TEXT = 4000;
const MAXIMUM_DEPTH = 5;
const MAXIMUM_MEMBERS = 3;

export interface WorkbenchExecutionFailure {
  /** Where the failure arose. */
  readonly source: "runtime" | "model_configuration" | "network" | "stream" | "prompt";
  readonly message: string;
  readonly code: Extract<WorkbenchErrorCode, "runtime" | "model_configuration" | "network" | "delegation">;
}

/** A text that others wrote, as it may stand in a conversation. */
function safeRemoteErrorText(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const readable = toPlainText(redact(value));
  // Once more: a control character in a secret's name had hidden it.
  return redact(readable).slice(0, MAX_FAILURE_TEXT).trim() || undefined;
}

const systemCode = (value: unknown) =>
  typeof value === "string" && /^[A-Za-z0-9._:-]{1,120}$/.test(value) ? value : undefined;

/** What a failure and its causes say, each thing once. Only errors and texts are ever looked at. */
export function safeWorkbenchFailureText(failure: unknown): string | undefined {
  if (typeof failure === "string") return safeRemoteErrorText(failure);
  const seen = new Set<Error>();
  const texts = new Set<string>();
  function visit(error: unknown, depth: number): void {
    if (!(error instanceof Error) || depth === MAXIMUM_DEPTH || seen.has(error)) return;
    seen.add(error);
    const message = safeRemoteErrorText(failureField(error, "message"));
    const code = systemCode(failureField(error, "code"));
    if (message !== undefined) texts.add(message);
    if (code !== undefined && !message?.includes(code)) texts.add(code);
    visit(failureField(error, "cause"), depth + 1);
    const members = failureField(error, "errors");
    if (error instanceof AggregateError && Array.isArray(members)) {
      const errors = members.filter((member) => member instanceof Error);
      for (const member of errors.slice(0, MAXIMUM_MEMBERS)) visit(member, depth + 1);
    }
  }
  visit(failure, 0);
  return safeRemoteErrorText([...texts].join("；原因："));
}

const DELEGATION = /\bWORKBENCH_AGENT_DELEGATION_(?:RUNTIME_REQUIRED|EXECUTION_FAILED)\b/;
const MODEL_CONFIGURATION = new RegExp(
  [
    "\\b(?:not found the model|model\\s+or\\s+permission denied|model[_ -]?not[_ -]?found)\\b",
    '供应商\\s+["“][^"”]{1,100}["”]\\s+缺少\\s+API\\s*key',
    "\\b(?:missing|unset|unconfigured)\\s+(?:an?\\s+)?API\\s*key\\b",
  ].join("|"),
  "i",
);

/** Whether a line says that a request to the model was refused, or failed for the model or a right. */
function isModelRefusal(message: string): boolean {
  for (const [, rest = ""] of message.matchAll(/模型请求.(.*)/g)) {
    const reason = rest.slice(0, Math.max(rest.lastIndexOf("失败") - 1, 0));
    if (/模型|权限/.test(reason)) return true;
    if (/HTTP\s*401|Invalid Authentication|Unauthorized/i.test(rest)) return true;
  }
  return false;
}

/** Recognises errors that the user can fix, from the message alone. */
export function classifyWorkbenchError(message: string): "delegation" | "model_configuration" | undefined {
  if (DELEGATION.test(message)) return "delegation";
  return MODEL_CONFIGURATION.test(message) || isModelRefusal(message) ? "model_configuration" : undefined;
}

const REMOTE = "WORKBENCH_ACP_REMOTE";

const stripAcpRemotePrefix = (text: string) =>
  text.startsWith(REMOTE) ? text.slice(REMOTE.length).replace(/^:\s*/, "").trim() : text.trim();

const NETWORK = new RegExp(
  [
    "发生网络错误",
    "\\b(?:ECONNABORTED|ECONNREFUSED|ECONNRESET|EAI_AGAIN|ENETDOWN|ENETUNREACH|ETIMEDOUT)\\b",
    "\\bUND_ERR_[a-z_]+\\b",
    "\\bMODEL_STREAM_ENDED_BEFORE_DONE\\b",
    "fetch failed|network error|network request failed|socket hang up|connection reset|connection timed out",
    "terminated",
  ].join("|"),
  "i",
);
const isWorkbenchNetworkFailure = (text: string) => NETWORK.test(text);

const STARTUP_TIMEOUT =
  /\bWORKBENCH_ACP_STARTUP_TIMEOUT:\s+method=(?:initialize|session\/new|session\/load|corvane\/commands\/list)\b/;
const isAcpStartupTimeout = (text: string) => STARTUP_TIMEOUT.test(text);

/** The codes of a message stream that can't be read or matched with its requests. */
const streamCodes = [
  "BUFFER_LIMIT",
  "LINE_LIMIT",
  "JSON_INVALID",
  "TRUNCATED_MESSAGE",
  "MESSAGE_INVALID",
  "RESPONSE_UNKNOWN",
  "ERROR_INVALID",
  "UPDATE_INVALID",
  "CONTENT_INVALID",
  "SESSION_MISMATCH",
  "REQUEST_ID_INVALID",
  "PLAN_INVALID",
  "TOOL_CALL_INVALID",
  "TOOL_CALL_UNKNOWN",
  "TOOL_CONTENT_INVALID",
  "PERMISSION_INVALID",
  "PERMISSION_DUPLICATE",
  "PROMPT_INVALID",
  "RESOURCE_QUEUE_LIMIT",
  "CONNECTION_CLOSED",
  "REQUEST_TIMEOUT",
  "WRITE_FAILED",
  "UPDATE_STREAM_TRUNCATED",
  "UPDATE_WATERMARK_INVALID",
];
const STREAM = new RegExp(`\\bWORKBENCH_ACP_(?:${streamCodes.join("|")})\\b`);
const isAcpStreamFailure = (text: string) => STREAM.test(text);

/** Maps anything thrown during a turn to a user-facing error and its origin. */
export function classifyWorkbenchExecutionFailure(failure: unknown): WorkbenchExecutionFailure {
  const text = safeWorkbenchFailureText(failure);
  if (text === undefined) return { source: "runtime", message: "CLI 执行失败", code: "runtime" };
  const message = stripAcpRemotePrefix(text);
  const code = classifyWorkbenchError(text);
  if (code === "delegation") return { source: "runtime", message, code };
  if (code === "model_configuration") return { source: code, message, code };
  if (isWorkbenchNetworkFailure(text)) return { source: "network", message, code: "network" };
  if (isAcpStartupTimeout(text)) return { source: "runtime", message: text, code: "runtime" };
  if (isAcpStreamFailure(text)) {
    return { source: "stream", message: `CLI 流读取失败：${text}`, code: "runtime" };
  }
  if (text.startsWith(REMOTE)) {
    const isGeneric = ["", REMOTE, "Internal error"].includes(message);
    return { source: "prompt", message: isGeneric ? "CLI 请求失败" : message, code: "runtime" };
  }
  return { source: "runtime", message: text, code: "runtime" };
}

/** Whether the agent runtime itself rejected the request. */
export const isAcpRefusal = (failure: unknown): boolean =>
  failure instanceof Error && failure.message.startsWith(REMOTE);

/** The agent runtime's error response; only its reason is propagated. */
export function workbenchAcpRemoteError(value: unknown): Error {
  const { data, message } = isRecord(value) ? value : {};
  // "Internal error" is all that the message says when an agent fails.
  const details = isRecord(data) ? safeRemoteErrorText(data["details"]) : undefined;
  const reason = details ?? safeRemoteErrorText(message);
  return new Error(reason === undefined ? REMOTE : `${REMOTE}: ${reason}`);
}
