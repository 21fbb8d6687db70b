import { isString, parseJson, valueAt } from "../validation/values.ts";
import { readHumanRequest, readHumanResolution } from "./messageReaders.ts";
import type { ExecutionMessage } from "./records.ts";

export type ExecutionTimelineEntry =
  | { readonly type: "MESSAGE"; readonly item: ExecutionMessage }
  | { readonly type: "TOOL_GROUP"; readonly calls: ExecutionMessage[] };

/** These are shown with what they answer, or outside the timeline. */
const SKIPPED_KINDS = new Set([
  "TOOL_RESULT",
  "APPROVAL_RESOLVED",
  "HUMAN_REQUEST",
  "HUMAN_RESOLVED",
  "FINAL_RESPONSE",
]);

export function buildExecutionTimeline(messages: readonly ExecutionMessage[]): ExecutionTimelineEntry[] {
  const entries: ExecutionTimelineEntry[] = [];
  for (const item of messages) {
    if (SKIPPED_KINDS.has(item.kind)) continue;
    const last = entries.at(-1);
    if (item.kind !== "TOOL_CALL") entries.push({ type: "MESSAGE", item });
    else if (last?.type === "TOOL_GROUP") last.calls.push(item);
    else entries.push({ type: "TOOL_GROUP", calls: [item] });
  }
  return entries;
}

/** By the `seq` of the call. A result names only its tool, so it belongs to that tool's oldest open call. */
export function toolResultsByCall(messages: readonly ExecutionMessage[]): Map<number, ExecutionMessage> {
  const results = new Map<number, ExecutionMessage>();
  const open: ExecutionMessage[] = [];
  for (const message of messages) {
    if (message.kind === "TOOL_CALL") open.push(message);
    // A question ends the turn, and with it the calls that were still open.
    if (message.kind === "HUMAN_REQUEST") open.length = 0;
    if (message.kind !== "TOOL_RESULT") continue;
    const index = open.findIndex(({ tool }) => tool === message.tool);
    const [call] = index < 0 ? [] : open.splice(index, 1);
    if (call) results.set(call.seq, message);
  }
  return results;
}

/** The questions that are no longer open. One that lapsed has no response. */
export function answeredQuestions(messages: readonly ExecutionMessage[]) {
  const requests = messages.flatMap((message) => readHumanRequest(message) ?? []);
  return messages.flatMap((message) => {
    const resolution = readHumanResolution(message);
    const request = resolution && requests.find(({ requestId }) => requestId === resolution.requestId);
    if (!request) return [];
    const response = valueAt(parseJson(message.content), "response");
    return { ...request, response: isString(response) ? response : undefined };
  });
}
