import type { WorkbenchAgentActor } from "../workbench/history.ts";
import type { TranscriptEntry } from "./types.ts";

type Actor = WorkbenchAgentActor | undefined;

export const isSameActor = (one: Actor, other: Actor): boolean =>
  one?.type === other?.type && one?.id.toLowerCase() === other?.id.toLowerCase();

/** The agent whose delegated work an entry belongs to. A call made inside a delegation names it in its id. */
export function delegatedAgentKey(entry: TranscriptEntry): string | undefined {
  const mirrored = entry.kind === "tool" ? /^subagent:([^:]+):/.exec(entry.toolCall.id)?.[1] : undefined;
  return (entry.actor?.id ?? mirrored)?.toLowerCase();
}

/** Distinguishes parallel delegated runs. */
export const delegationLane = (entry: TranscriptEntry): string | undefined =>
  entry.kind === "tool" ? entry.toolCall.executionAttemptId : undefined;
