/*
 * Reads the protocol's tool calls into the workbench's own shape, either whole or as a change to a
 * call that is already known. Both ways share the same field readers, which refuse a malformed
 * value with a code instead of guessing. They differ in what stands in for a field that was left
 * out: a whole call gets defaults, a change keeps what the previous call had. Neither way alters
 * its arguments, so the caller has to store the returned call for the next change to build on.
 */
import { isOneOf, isUuid, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { parseWorkbenchSquadRoutingDisplaySnapshot } from "@corvane/client-sdk/workbench/squads.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import {
  isWorkbenchToolName,
  workbenchToolKinds,
  workbenchToolStatuses,
} from "@corvane/client-sdk/workbench/history.ts";
import {
  readProtocolBoolean,
  readProtocolIdentifier,
  readProtocolText,
  refuse,
  requireRecord,
} from "../readers.ts";
import { corvaneExtensions } from "./extensions.ts";
import { given } from "./given.ts";

const INVALID = "WORKBENCH_ACP_TOOL_CALL_INVALID";
const CONTENT_INVALID = "WORKBENCH_ACP_TOOL_CONTENT_INVALID";
const MAXIMUM_BLOCKS = 1000;

export const readToolCallId = ({ toolCallId }: ValueRecord): string =>
  readProtocolIdentifier(toolCallId, 256, INVALID);

const readTitle = (value: unknown) => readProtocolText(value, INVALID);

const readKind = (value: unknown) => (isOneOf(value, workbenchToolKinds) ? value : refuse(INVALID));

export const parseToolStatus = (value: unknown): AcpToolCall["status"] =>
  isOneOf(value, workbenchToolStatuses) ? value : refuse(INVALID);

/** The texts of a call's content; differences, terminals and pictures are shown in other ways. */
function readTexts(value: unknown): string[] {
  // Exactly 1000 blocks still pass; 1001 refuse the whole content rather than cutting it short.
  if (!Array.isArray(value) || value.length > MAXIMUM_BLOCKS) return refuse(CONTENT_INVALID);
  const texts: string[] = [];
  for (const item of value) {
    const { type, content } = requireRecord(item, CONTENT_INVALID);
    // Other types are skipped before their content is looked at, so its shape can't cause a
    // refusal.
    if (type !== "content") continue;
    const block = requireRecord(content, CONTENT_INVALID);
    if (block["type"] === "text" && typeof block["text"] === "string") texts.push(block["text"]);
  }
  return texts;
}

function readName(value: unknown): string | undefined {
  return value === undefined || isWorkbenchToolName(value) ? value : refuse(INVALID);
}

function readAttemptId(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  // Lower case gives one spelling to ids that differ only in the case of their letters.
  return isUuid(value) ? value.toLowerCase() : refuse(INVALID);
}

function parseCorvaneSquadRouting(meta: unknown) {
  const { squadRouting } = corvaneExtensions(meta);
  return squadRouting === undefined ? undefined : parseWorkbenchSquadRoutingDisplaySnapshot(squadRouting);
}

/** What the product adds to the protocol's tool calls. */
function readExtensions(meta: unknown) {
  const { awaitingUserInput, toolName, executionAttemptId } = corvaneExtensions(meta);
  const isAwaiting = awaitingUserInput !== undefined && readProtocolBoolean(awaitingUserInput, INVALID);
  // A false flag becomes undefined here, just like a missing one. In mergeToolCall it therefore
  // falls back to the previous value and can't clear a flag that was set.
  return {
    awaitingUserInput: isAwaiting || undefined,
    name: readName(toolName),
    executionAttemptId: readAttemptId(executionAttemptId),
    squadRouting: parseCorvaneSquadRouting(meta),
  };
}

/** Reads a whole tool call. One that asks for permission has not begun. */
export function parseToolCall(value: unknown, asksPermission: boolean): AcpToolCall {
  const call = requireRecord(value, INVALID);
  // A call without a status is pending while it asks for permission and in_progress otherwise; a
  // status that is given wins over both.
  return present({
    id: readToolCallId(call),
    title: readTitle(call["title"]),
    kind: given(call["kind"], readKind) ?? "other",
    status: given(call["status"], parseToolStatus) ?? (asksPermission ? "pending" : "in_progress"),
    content: given(call["content"], readTexts),
    ...readExtensions(call["_meta"]),
    input: call["rawInput"],
    output: call["rawOutput"],
  });
}

/** The call after an update, which carries only what has changed. */
export function mergeToolCall(previous: AcpToolCall, update: ValueRecord): AcpToolCall {
  const { awaitingUserInput, name, executionAttemptId, squadRouting } = readExtensions(update["_meta"]);
  // These defaults apply only to undefined, so an explicit null replaces the earlier input or
  // output.
  const { rawInput: input = previous.input, rawOutput: output = previous.output } = update;
  // New content replaces the former texts as a whole: after ["a", "b"], an update whose only text
  // is "c" leaves ["c"].
  return present({
    id: previous.id,
    title: given(update["title"], readTitle) ?? previous.title,
    kind: given(update["kind"], readKind) ?? previous.kind,
    status: given(update["status"], parseToolStatus) ?? previous.status,
    content: given(update["content"], readTexts) ?? previous.content,
    // A question stays one when it is answered, and a task where it was first passed on to.
    awaitingUserInput: awaitingUserInput ?? previous.awaitingUserInput,
    squadRouting: previous.squadRouting ?? squadRouting,
    name: name ?? previous.name,
    executionAttemptId: executionAttemptId ?? previous.executionAttemptId,
    input,
    output,
  });
}
