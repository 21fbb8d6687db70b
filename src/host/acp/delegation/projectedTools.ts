/*
 * Turns a worker's tool messages into the conversation's tool calls. The tool's name gives a kind,
 * the kind decides how the message's free text is read, and the result becomes a closed copy of
 * the call that was begun. No state is kept between the two steps, so the caller must hold the
 * open call and pair it with its result.
 */
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { isRecord, isString, parseJson, present } from "@corvane/client-sdk/validation/values.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { isWorkbenchToolName } from "@corvane/client-sdk/workbench/history.ts";

type ToolKind = AcpToolCall["kind"];

const KIND_PREFIXES: readonly (readonly [ToolKind, readonly string[]])[] = [
  ["execute", ["run_command", "shell", "exec", "execute", "terminal"]],
  ["read", ["read", "open", "list"]],
  ["search", ["search", "find", "grep", "rg"]],
  ["edit", ["write", "edit", "replace", "patch", "apply_patch"]],
  ["delete", ["delete", "remove", "rm"]],
  ["move", ["move", "rename", "mv"]],
  ["fetch", ["fetch", "web", "browser"]],
];

function remoteAgentToolKind(name: string): ToolKind {
  if (name === "loading") return "think";
  // A prefix must stop at the name's end or at a separator: "read_file" is a read, but "reader"
  // matches nothing and becomes "other".
  const hasPrefix = (prefix: string) =>
    name.startsWith(prefix) && /^(?:$|[_.:-])/.test(name.slice(prefix.length));
  return KIND_PREFIXES.find(([, prefixes]) => prefixes.some(hasPrefix))?.[0] ?? "other";
}

/** The JSON may follow a readable envelope, such as a verb and the tool's name. */
function parseRemoteAgentToolPayload(text: string): unknown {
  const start = text.search(/[{[]/);
  // A start of 0 isn't retried, because that slice is the very text that has just failed.
  return parseJson(text) ?? (start > 0 ? parseJson(text.slice(start)) : undefined);
}

function remoteAgentToolInput(kind: ToolKind, text: string): unknown {
  const payload = parseRemoteAgentToolPayload(text);
  // An execute input has a string `command` either way: `{"cmd":"ls"}` lacks one, so the whole
  // text becomes the command.
  if (kind !== "execute") return payload ?? text;
  return isRecord(payload) && isString(payload["command"]) ? payload : { command: text };
}

function remoteAgentToolOutput(kind: ToolKind, text: string): unknown {
  return parseRemoteAgentToolPayload(text) ?? (kind === "execute" ? { text } : text);
}

export function beginProjectedTool(
  attemptId: string,
  { seq, tool = "", content }: ExecutionMessage,
): AcpToolCall {
  const name = tool.trim();
  const kind = remoteAgentToolKind(name.toLowerCase());
  const isThinking = kind === "think";
  return present({
    id: `${isThinking ? "loading:" : ""}${attemptId}:remote-tool:${seq}`,
    // A name that the history refuses would fail the whole turn.
    name: isWorkbenchToolName(name) ? name : undefined,
    title: isThinking ? "execute loading" : name || "数字员工工具调用",
    kind,
    status: "in_progress",
    input: isThinking ? undefined : remoteAgentToolInput(kind, content.trim()),
  });
}

export function endProjectedTool(call: AcpToolCall, content: string): AcpToolCall {
  const output = remoteAgentToolOutput(call.kind, content.trim());
  // Only a parsed object can report failure; plain text such as "failed" still completes the call.
  const hasFailed = isRecord(output) && output["status"] === "failed";
  return { ...call, status: hasFailed ? "failed" : "completed", output };
}
