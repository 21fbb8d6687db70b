import { isDelegatingCall } from "../toolCalls/names.ts";
import { isSameActor } from "./actors.ts";
import { isCallNamed } from "./entryPasses.ts";
import type { DisplayItem, TranscriptEntry, TurnItem } from "./types.ts";

type Items = readonly DisplayItem[];

const isUserMessage = (item: DisplayItem) => item.kind === "entry" && item.entry.kind === "user-message";

export function turnCompletionTime({ entries, squadCoordinator }: TurnItem): number | undefined {
  const last =
    entries.findLast(
      (entry) => entry.kind === "agent-message" && (entry.messagePhase ?? "final_answer") === "final_answer",
    ) ??
    entries.findLast(
      (entry) =>
        entry.kind === "tool" && entry.toolCall.status === "completed" && isCallNamed(entry, "finish"),
    ) ??
    entries.findLast(
      (entry) => squadCoordinator && entry.kind === "tool" && isDelegatingCall(entry.toolCall),
    ) ??
    entries.at(-1);
  return last?.at;
}

/** A squad's turn starts when the one before it ended, and the first with the user's message. */
export function assignSquadExecutionStarts(items: Items): DisplayItem[] {
  let segmentStart: number | undefined;
  let latestCompletion: number | undefined;
  let hasSeenTurn = false;
  return items.map((item) => {
    if (item.kind === "entry" && isUserMessage(item))
      [segmentStart, latestCompletion, hasSeenTurn] = [item.entry.at, undefined, false];
    if (item.kind !== "turn" || !(item.squadCoordinator || item.squadMember)) return item;
    const start =
      item.executionStartedAt ??
      (hasSeenTurn ? latestCompletion : segmentStart) ??
      item.entries[0]?.at ??
      NaN;
    const completion = turnCompletionTime(item) ?? NaN;
    if (Number.isFinite(completion)) latestCompletion = Math.max(latestCompletion ?? completion, completion);
    hasSeenTurn = true;
    return Number.isFinite(start) ? { ...item, executionStartedAt: start } : item;
  });
}

const attemptKey = (item: DisplayItem) =>
  item.kind === "turn" && item.squadMember && item.actor && item.attemptId
    ? `${item.actor.type}:${item.actor.id.toLowerCase()}`
    : undefined;

export function numberSquadAttempts(items: Items): DisplayItem[] {
  const attempts = Map.groupBy(items, attemptKey);
  const counters = new Map<string, number>();
  return items.map((item) => {
    if (isUserMessage(item)) counters.clear();
    const key = attemptKey(item);
    if (key === undefined || item.kind !== "turn" || attempts.get(key)?.length === 1) return item;
    const attemptNumber = (counters.get(key) ?? 0) + 1;
    counters.set(key, attemptNumber);
    return { ...item, attemptNumber };
  });
}

export function isActorHandover(previous: DisplayItem | undefined, next: DisplayItem | undefined): boolean {
  if (previous?.kind !== "turn" || next?.kind !== "turn" || !previous.actor || !next.actor) return false;
  if (previous.parallelGroupId || next.parallelGroupId || isSameActor(previous.actor, next.actor))
    return false;
  const isVisible = (entry: TranscriptEntry) => {
    if (entry.kind === "plan") return entry.entries.length > 0;
    if (entry.kind === "tool") return isSameActor(entry.actor, next.actor);
    return (
      (entry.kind === "thought" || (entry.kind === "agent-message" && entry.messagePhase !== "discarded")) &&
      /\S/.test(entry.text)
    );
  };
  return next.entries.some(isVisible);
}
