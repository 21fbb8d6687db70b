import { toolCallName } from "../toolCalls/names.ts";
import { isWorkbenchClarification } from "../workbench/clarifications.ts";
import type { WorkbenchAgentActor } from "../workbench/history.ts";
import { firstTextField, readJsonRecord } from "../text/embeddedJson.ts";
import { delegatedAgentKey, delegationLane, isSameActor } from "./actors.ts";
import type { TranscriptEntry } from "./types.ts";

type Entries = readonly TranscriptEntry[];

/** Each user message starts a segment. */
export function splitAtUserMessages<Entry extends { readonly kind: string }>(
  entries: readonly Entry[],
): Entry[][] {
  const segments: Entry[][] = [];
  for (const entry of entries) {
    if (entry.kind === "user-message" || segments.length === 0) segments.push([]);
    segments.at(-1)?.push(entry);
  }
  return segments;
}

/** A delegated agent's call is announced once more without an actor, and stays pending there. */
export const dropMirroredPendingCalls = (entries: Entries): TranscriptEntry[] =>
  splitAtUserMessages(entries).flatMap((segment) => {
    const originals = segment.flatMap((entry) =>
      entry.kind === "tool" && entry.actor && entry.toolCall.id.startsWith("subagent:")
        ? [entry.toolCall.id.replace(/^(?:subagent:[^:]+:)+/, "")]
        : [],
    );
    const byId = Map.groupBy(originals, (id) => id);
    return segment.filter(
      (entry) =>
        entry.kind !== "tool" ||
        entry.actor ||
        entry.toolCall.status !== "pending" ||
        byId.get(entry.toolCall.id)?.length !== 1,
    );
  });

/** When one delegated agent did all the work and answered, what the primary agent said around it is noise. */
export function hideCoordinatorScaffolding(entries: Entries): Entries {
  const [key, ...otherKeys] = new Set(entries.flatMap((entry) => delegatedAgentKey(entry) ?? []));
  if (key === undefined || otherKeys.length > 0) return entries;
  const hasAnswered = entries.some(
    (entry) => entry.kind === "agent-message" && entry.actor?.id.toLowerCase() === key,
  );
  const hasOwnWork = entries.some(
    (entry) => entry.kind === "tool" && entry.toolCall.kind !== "think" && !delegatedAgentKey(entry),
  );
  if (!hasAnswered || hasOwnWork) return entries;
  const isScaffolding = (entry: TranscriptEntry) =>
    entry.kind === "plan" ||
    entry.kind === "agent-message" ||
    (entry.kind === "tool" && entry.toolCall.kind === "think");
  return entries.filter((entry) => entry.actor || !isScaffolding(entry));
}

/** The sequences of failed calls after which the same agent went on. A failed question always stands out. */
export function supersededFailedCalls(entries: Entries): Set<number> {
  const work = entries.filter(
    ({ kind }) => kind === "tool" || kind === "thought" || kind === "agent-message",
  );
  const isSameLane = (one: TranscriptEntry, other: TranscriptEntry) => {
    const [lane, otherLane] = [delegationLane(one), delegationLane(other)];
    return lane && otherLane ? lane === otherLane : isSameActor(one.actor, other.actor);
  };
  const superseded = work.filter(
    (entry, index) =>
      entry.kind === "tool" &&
      entry.toolCall.status === "failed" &&
      !isWorkbenchClarification(entry.toolCall) &&
      work.slice(index + 1).some((later) => isSameLane(entry, later)),
  );
  return new Set(superseded.map(({ sequence }) => sequence));
}

export const isCallNamed = (entry: TranscriptEntry, name: string): boolean =>
  entry.kind === "tool" && toolCallName(entry.toolCall) === name;

/** Whether the turn only hands the task to the agent. `record` is a stored result that the turn has to show. */
export function isDelegationOnlyTurn(
  entries: Entries,
  record: unknown,
  agent: WorkbenchAgentActor | undefined,
): boolean {
  const last = entries.findLast((entry) => isCallNamed(entry, "agent_run"));
  if (record || !agent || last?.kind !== "tool") return false;
  const id = agent.id.toLowerCase();
  const ownsThoughts = delegatedAgentKey(last) === id;
  return (
    entries.every(
      (entry) =>
        isCallNamed(entry, "agent_run") || (ownsThoughts && entry.kind === "thought" && !entry.actor),
    ) && firstTextField(readJsonRecord(last.toolCall.input), "agentId")?.toLowerCase() === id
  );
}
