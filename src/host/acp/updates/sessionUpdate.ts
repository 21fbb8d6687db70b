/*
 * Turns one raw session update from the agent runtime into a typed event, or into nothing. Product
 * extensions in the update's `_meta` are looked at first; without one of them, the protocol's own
 * kind picks the parser for chunks, plans or tool calls. Tool calls are matched through a map that
 * the caller passes in: a beginning call is stored there, and later partial updates are merged
 * into the stored one. Updates of one session must therefore be parsed with the same map and in
 * the order they arrive.
 */
import { present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { SessionUpdate, ToolCallUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import { parseWorkbenchResourceDelta } from "../../../main/workbench/sessions/workbenchResources.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { refuse, requireRecord } from "../readers.ts";
import { parseCorvaneActor } from "./actors.ts";
import { parseContextUsageSource, parseCorvaneContextCompaction } from "./contextUsage.ts";
import { corvaneExtensions } from "./extensions.ts";
import { isChunkKind, parseActivity, parseMessageChunk, type DeliveredCloudFiles } from "./messages.ts";
import { parsePlan } from "./plans.ts";
import { parseCorvaneRuntime } from "./runtimeEvents.ts";
import { mergeToolCall, parseToolCall, readToolCallId } from "./toolCalls.ts";

const INVALID = "WORKBENCH_ACP_UPDATE_INVALID";

/** A session's unfinished tool calls by their ids, as their updates have left them. */
export type ToolCalls = Map<string, AcpToolCall>;

function parseCorvaneResourceDelta(meta: unknown) {
  const { resourceDelta } = corvaneExtensions(meta);
  return resourceDelta === undefined ? undefined : parseWorkbenchResourceDelta(resourceDelta);
}

function toolEvent(kind: ToolCallUpdate["kind"], toolCall: AcpToolCall, meta: unknown): ToolCallUpdate {
  return present({
    kind,
    toolCall,
    resourceDelta: parseCorvaneResourceDelta(meta),
    actor: parseCorvaneActor(meta),
  });
}

function beginToolCall(update: ValueRecord, toolCalls: ToolCalls): ToolCallUpdate {
  // With false, a call that names no status counts as in_progress, since it isn't a request for
  // permission.
  const toolCall = parseToolCall(update, false);
  toolCalls.set(toolCall.id, toolCall);
  return toolEvent("tool-call", toolCall, update["_meta"]);
}

function updateToolCall(update: ValueRecord, toolCalls: ToolCalls): ToolCallUpdate | undefined {
  const id = readToolCallId(update);
  const previous = toolCalls.get(id);
  // Never begun, or ended before.
  if (!previous) return undefined;
  const toolCall = mergeToolCall(previous, update);
  const hasEnded = toolCall.status === "completed" || toolCall.status === "failed";
  // A call that has ended is forgotten, so a further update with its id is dropped above. The
  // event returned here still carries the merged call with its final status.
  if (hasEnded) toolCalls.delete(id);
  else toolCalls.set(id, toolCall);
  return toolEvent("tool-call-update", toolCall, update["_meta"]);
}

/**
 * Parses a turn update from the agent runtime. Returns nothing for irrelevant updates and for those that
 * later versions of the protocol may add; anything malformed throws its code.
 */
export function parseSessionUpdate(
  value: unknown,
  toolCalls: ToolCalls,
  deliveredFiles: DeliveredCloudFiles,
): SessionUpdate | undefined {
  const update = requireRecord(value, INVALID);
  const { sessionUpdate: kind } = update;
  const { activity, contextCompaction, contextUsage, runtime } = corvaneExtensions(update["_meta"]);
  // Extensions go before the kind, and the first one present wins: an update with both activity
  // and runtime yields only the activity. Checked after the kind, an extension on a message chunk
  // would be passed over.
  if (activity !== undefined) return parseActivity(activity, update);
  if (contextCompaction !== undefined) {
    return { kind: "context-compacted", compaction: parseCorvaneContextCompaction(contextCompaction) };
  }
  if (contextUsage !== undefined) {
    return { kind: "context-usage", contextUsage: parseContextUsageSource(contextUsage) };
  }
  if (runtime !== undefined) return { kind: "runtime", event: parseCorvaneRuntime(runtime) };
  if (isChunkKind(kind)) return parseMessageChunk(kind, update, deliveredFiles);
  if (kind === "plan") return parsePlan(update);
  if (kind === "tool_call") return beginToolCall(update, toolCalls);
  if (kind === "tool_call_update") return updateToolCall(update, toolCalls);
  // Only a kind that is no string, such as a missing one, counts as malformed here.
  return typeof kind === "string" ? undefined : refuse(INVALID);
}
