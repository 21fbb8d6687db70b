import { toldToolResults } from "@corvane/client-sdk/text/earlierTexts.ts";
import {
  isRecord,
  isString,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { longPoll } from "../events/longPoll.ts";
import { executionQueue } from "../executions/services.ts";
import {
  isFrozen,
  requireAllowed,
  requireNotFrozen,
  workspaceFreeze,
  type AuditedCaller,
  type ModelReading,
} from "../governance/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";

/** Longer than a runtime takes to stop an agent. */
const PAUSE_GRACE_MS = 60_000;

function textOf(value: unknown): string {
  if (isString(value)) return value;
  if (Array.isArray(value)) return value.map(textOf).join("\n");
  return isRecord(value) ? textOf(value["text"] ?? "") : "";
}

/** What an agent has called a tool with comes back to the model too. */
const callsOf = ({ tool_calls: calls }: ValueRecord): string[] =>
  recordsIn(calls).map((call) => textOf(valueAt(call, "function", "arguments")));

function readingOf(messages: unknown): ModelReading {
  const reading = { messages: [] as string[], toolResults: [] as string[], own: [] as string[] };
  for (const message of recordsIn(messages)) {
    const { role, content } = message;
    const place = role === "user" ? "messages" : role === "tool" ? "toolResults" : "own";
    const text = textOf(content);
    reading[place].push(text, ...callsOf(message));
    // A summary is asked for with the whole conversation as a text.
    if (role === "user" || role === "assistant") reading.toolResults.push(...toldToolResults(text));
  }
  return reading;
}

/** Throws if a rule refuses the call. Speech is not read before it is sent. */
export const requireModelAllowed = (
  plane: ControlPlane,
  caller: AuditedCaller,
  { provider, model }: { readonly provider: string; readonly model: string },
  messages: () => unknown = () => [],
): void => {
  requireNotFrozen(plane, caller.workspaceId);
  requireAllowed(plane, caller, {
    capability: "model.call",
    resourceType: "model",
    resourceId: `${provider}/${model}`,
    reads: () => readingOf(messages()),
  });
};

/**
 * An execution in a frozen workspace is being paused, and would fail if its model refused it in the meantime.
 * Its call waits until the agent has stopped.
 */
export async function waitForPause(plane: ControlPlane, caller: WorkspaceCaller): Promise<void> {
  const { workspaceId, sessionId, signal } = caller;
  if (!isFrozen(plane, workspaceId) || !plane.services(executionQueue)[0]?.find(sessionId)) return;
  await longPoll(
    plane,
    { waitMs: PAUSE_GRACE_MS, signal },
    ({ aggregateType }) => aggregateType === "governance_incident",
    () => (isFrozen(plane, workspaceId) ? undefined : true),
  );
  signal.throwIfAborted();
}

/** Ends with the request, and with a freeze. An execution is paused instead, so that it can go on. */
export function callSignal(plane: ControlPlane, caller: WorkspaceCaller): AbortSignal {
  const [freeze] = plane.services(workspaceFreeze);
  if (!freeze || plane.services(executionQueue)[0]?.find(caller.sessionId)) return caller.signal;
  return AbortSignal.any([caller.signal, freeze.signal(caller.workspaceId)]);
}
