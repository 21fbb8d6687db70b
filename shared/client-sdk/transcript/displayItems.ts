import { OFFER_TO_REMEMBER } from "../agents/memory.ts";
import { isString, valueAt } from "../validation/values.ts";
import { WORKBENCH_FOLLOWUP_START_PREFIX } from "../workbench/messageIds.ts";
import { isCallNamed, dropMirroredPendingCalls, hideCoordinatorScaffolding } from "./entryPasses.ts";
import { delegatedAgentKey, delegationLane } from "./actors.ts";
import { assignSquadExecutionStarts, numberSquadAttempts } from "./squadTurns.ts";
import { isGoingOn, isSaidByAgent, isStatusNotice, isStopNotice } from "./statusNotices.ts";
import type { DisplayItem, TranscriptEntry, TurnItem } from "./types.ts";

function isVisible(entry: TranscriptEntry): boolean {
  if (entry.kind === "activity") return false;
  if (entry.kind === "status") return isStatusNotice(entry.message);
  if (entry.kind === "thought") return /\S/.test(entry.text);
  if (entry.kind === "plan") return entry.entries.length > 0;
  // The plan, the compaction notice, the attachment and the question that these calls produce say it all.
  if (entry.kind === "tool") {
    return (
      entry.toolCall.status !== "completed" ||
      !["update_plan", "context_compaction", "attachment_upload", OFFER_TO_REMEMBER].some((name) =>
        isCallNamed(entry, name),
      )
    );
  }
  if (entry.kind !== "agent-message") return true;
  // The marker of a queued message's start only repeats that message.
  if (entry.messageId?.startsWith(WORKBENCH_FOLLOWUP_START_PREFIX)) return false;
  return entry.messagePhase !== "discarded" && (/\S/.test(entry.text) || Boolean(entry.attachments?.length));
}

/** Whether the entry beside an end says it already: the agent's own words, or that the user has stopped the work. */
const isRepetition = (
  entry: TranscriptEntry,
  previous: TranscriptEntry | undefined,
  next: TranscriptEntry | undefined,
): boolean =>
  (entry.kind === "status" || entry.kind === "error") &&
  (next?.kind === "user-stopped" || (previous?.kind === "agent-message" && isSaidByAgent(entry.message)));

/** Plans and goal reports repeat their predecessors, so only the latest of each is shown. */
function snapshotKey(entry: TranscriptEntry): string | undefined {
  if (entry.kind === "plan") return `plan:${entry.actor?.id}`;
  return entry.kind === "runtime" ? `run:${entry.event.loopRunId ?? entry.event.graphRunId}` : undefined;
}

/** It only repeats the user's message, so it is shown just until the delegate shows itself. */
const isHandOver = (entry: TranscriptEntry) =>
  entry.kind === "tool" && !entry.actor && entry.toolCall.kind === "think" && isCallNamed(entry, "agent_run");

/** The direct reports that work side by side, with the id of the call that dispatched them. */
function dispatchedTeams(segment: readonly TranscriptEntry[]): Map<string | undefined, string> {
  const members = segment.flatMap((entry) => {
    if (entry.kind !== "tool" || !isCallNamed(entry, "team_dispatch")) return [];
    const listed = valueAt(entry.toolCall.input, "members");
    const ids =
      Array.isArray(listed) && listed.length > 1 ? listed.map((member) => valueAt(member, "agentId")) : [];
    return ids.filter(isString).map((id) => [id.toLowerCase(), entry.toolCall.id] as const);
  });
  return new Map(members);
}

const STANDALONE_KINDS = new Set(["user-message", "error", "user-stopped", "status", "runtime"]);

/** The entries from one user message up to the next, as single entries and the turns of their actors. */
export function buildSegmentItems(segment: readonly TranscriptEntry[]): DisplayItem[] {
  const latest = new Map(segment.map((entry) => [snapshotKey(entry), entry]));
  const lastStart = segment.findLastIndex((entry) => entry.kind === "status" && isGoingOn(entry.message));
  const passedStops = new Set(
    segment
      .slice(0, Math.max(lastStart, 0))
      .filter((entry) => entry.kind === "status" && isStopNotice(entry.message)),
  );
  const hasDelegateBegun = segment.some((entry) => entry.actor && isVisible(entry));
  const entries = hideCoordinatorScaffolding(dropMirroredPendingCalls(segment))
    .filter((entry) => {
      if (passedStops.has(entry) || (hasDelegateBegun && isHandOver(entry))) return false;
      const key = snapshotKey(entry);
      return isVisible(entry) && (key === undefined || latest.get(key) === entry);
    })
    .filter((entry, index, shown) => !isRepetition(entry, shown[index - 1], shown[index + 1]));
  const routing = segment
    .flatMap((entry) => (entry.kind === "tool" ? (entry.toolCall.squadRouting ?? []) : []))
    .at(-1);
  const isSquad =
    routing !== undefined ||
    segment.some((entry) => entry.actor?.type === "SQUAD" || isCallNamed(entry, "squad_dispatch"));

  const teams = dispatchedTeams(segment);

  type OpenTurn = Omit<TurnItem, "entries"> & { entries: TranscriptEntry[]; attemptId: string | undefined };
  const items: DisplayItem[] = [];
  /** Members that work in parallel interleave, so each keeps its turn open until another actor takes over. */
  const open = new Map<string | undefined, OpenTurn>();
  for (const entry of entries) {
    if (STANDALONE_KINDS.has(entry.kind)) {
      open.clear();
      items.push({ kind: "entry", entry });
      continue;
    }
    const { actor } = entry;
    const key = delegatedAgentKey(entry);
    const lane = delegationLane(entry);
    let turn = open.get(key);
    if (!turn || (lane && turn.attemptId && lane !== turn.attemptId)) {
      const squadCoordinator =
        isSquad &&
        (actor?.type === "SQUAD" || (key !== undefined && key === routing?.leaderId.toLowerCase()));
      const squadMember = isSquad && key !== undefined && !squadCoordinator;
      const isParallelMember = squadMember && routing?.strategy === "PARALLEL";
      const parallelGroupId = isParallelMember ? routing.squadId : teams.get(key);
      for (const [other, each] of open) if (!parallelGroupId || !each.parallelGroupId) open.delete(other);
      turn = {
        kind: "turn",
        actor,
        entries: [],
        squadCoordinator,
        squadMember,
        squadId: squadMember || squadCoordinator ? routing?.squadId : undefined,
        parallelGroupId,
        attemptId: lane,
      };
      open.set(key, turn);
      items.push(turn);
    }
    turn.attemptId ??= lane;
    turn.entries.push(entry);
  }
  return numberSquadAttempts(assignSquadExecutionStarts(items));
}
