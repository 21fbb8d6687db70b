/*
 * Turns a tool call reported by an agent into the record that history keeps. Identifying fields
 * are checked first and throw when they are bad, while text and structured values are cleaned
 * through normalizeOutput. Content is then compared with the cleaned output and left out if it
 * repeats it.
 */
import { normalizeOutput } from "@corvane/client-sdk/text/redaction.ts";
import { isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import { sanitizeWorkbenchHistoryValue } from "@corvane/client-sdk/workbench/historyValues.ts";
import { parseWorkbenchSquadRoutingDisplaySnapshot } from "@corvane/client-sdk/workbench/squads.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { isWorkbenchToolName, type WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";

const MAX_ID_LENGTH = 256;
// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/g;

/**
 * Control characters go before the cut, so they don't use up the 256 characters. An id made of
 * nothing else ends as undefined, which sanitizeToolCall refuses.
 */
export const normalizeMessageId = (id: string | undefined): string | undefined =>
  id?.replace(CONTROL_CHARACTERS, "").slice(0, MAX_ID_LENGTH) || undefined;

export const sanitizeStructuredValue = (value: unknown): unknown =>
  sanitizeWorkbenchHistoryValue(value, normalizeOutput);

function safeStructuredText(value: unknown): string {
  if (value === undefined || value === null) return "";
  try {
    // JSON.stringify returns undefined for a function and throws on a cycle or a BigInt. Both end
    // as "", which never equals non-blank content.
    return (JSON.stringify(value) ?? "").trim();
  } catch {
    return "";
  }
}

/** A tool call as the runtime reported it, in the form that history keeps. */
export function sanitizeToolCall(call: AcpToolCall): WorkbenchToolCall {
  const id = normalizeMessageId(call.id);
  if (id === undefined) throw new Error("WORKBENCH_TOOL_ID_INVALID");
  const name = call.name?.trim();
  if (name !== undefined && !isWorkbenchToolName(name)) throw new Error("WORKBENCH_TOOL_NAME_INVALID");
  const executionAttemptId = call.executionAttemptId?.toLowerCase();
  if (executionAttemptId !== undefined && !isUuid(executionAttemptId))
    throw new Error("WORKBENCH_EXECUTION_ATTEMPT_ID_INVALID");

  const output = sanitizeStructuredValue(call.output);
  const content = call.content?.map(normalizeOutput);
  // Trimmed on both sides: output "ok\n" and content ["ok"] both compare as "ok", so content is
  // dropped. An object is compared as compact JSON, so an indented print of it is kept.
  const contentText = content?.join("\n").trim() ?? "";
  // A result is never stored twice.
  const addsContent =
    contentText !== "" &&
    contentText !== (typeof output === "string" ? output.trim() : safeStructuredText(output));
  return present({
    id,
    name,
    executionAttemptId,
    squadRouting: parseWorkbenchSquadRoutingDisplaySnapshot(call.squadRouting),
    title: normalizeOutput(call.title),
    kind: call.kind,
    status: call.status,
    awaitingUserInput: call.awaitingUserInput === true ? true : undefined,
    input: sanitizeStructuredValue(call.input),
    output,
    content: addsContent ? content : undefined,
  });
}
