import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { extensionOf } from "../sessions/prompt.ts";
import type { SessionChannel } from "../sessions/session.ts";
import type { Turn } from "../sessions/turn.ts";

/**
 * These would change the state of the whole conversation, or appear without the reasoning that they contain.
 */
const HIDDEN_TOOLS = new Set<unknown>(["analysis", "context_compaction", "model_reconnect"]);

/** Shows a node's tool calls and permission requests in the graph's turn. Its words are not shown. */
export function nodeChannel(turn: Turn, callPrefix: string): SessionChannel {
  const hiddenCalls = new Set<unknown>();
  // Providers may number the calls of each conversation from zero.
  const renamed = (call: ValueRecord) => ({ ...call, toolCallId: callPrefix + String(call.toolCallId) });
  return {
    notify(_method, params) {
      const { update } = params as { update: ValueRecord };
      const { modelCall, toolName } = extensionOf(update);
      if (modelCall && turn.session.hasCapability("modelCallUsage")) turn.update(update);
      if (HIDDEN_TOOLS.has(toolName)) hiddenCalls.add(update.toolCallId);
      if (update.toolCallId !== undefined && !hiddenCalls.has(update.toolCallId))
        turn.update(renamed(update));
    },
    request(method, params: ValueRecord, signal: AbortSignal) {
      const { toolCall } = params;
      return turn.request(
        method,
        isRecord(toolCall) ? { ...params, toolCall: renamed(toolCall) } : params,
        signal,
      );
    },
  };
}
