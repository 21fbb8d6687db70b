import { isOneOf, isRecord, isTextList, isUuid } from "../validation/values.ts";
import { isWorkbenchSteeringMessageId } from "./messageIds.ts";

export const squadRoutingStrategies = ["CAPABILITY_MATCH", "SEQUENTIAL", "PARALLEL"] as const;
export type SquadRoutingStrategy = (typeof squadRoutingStrategies)[number];

/** How a squad passed a tool call on, as far as people see it. */
export interface WorkbenchSquadRouting {
  readonly squadId: string;
  readonly leaderId: string;
  readonly leaderName: string;
  readonly strategy: SquadRoutingStrategy;
  readonly memberIds: readonly string[];
}

const MAXIMUM_NAME = 100;
/** The maximum length of the list sent to pages. */
const MAXIMUM_MEMBERS = 100;

/** Parses it from the agent runtime or a stored conversation; anything else yields nothing. */
export function parseWorkbenchSquadRoutingDisplaySnapshot(value: unknown): WorkbenchSquadRouting | undefined {
  if (!isRecord(value)) return undefined;
  const { squadId, leaderId, leaderName, strategy, memberIds } = value;
  if (!isUuid(squadId) || !isUuid(leaderId) || typeof leaderName !== "string") return undefined;
  if (!isOneOf(strategy, squadRoutingStrategies)) return undefined;
  if (!isTextList(memberIds) || !memberIds.every(isUuid)) return undefined;
  return {
    squadId,
    leaderId,
    leaderName: leaderName.trim().slice(0, MAXIMUM_NAME),
    strategy,
    memberIds: memberIds.slice(0, MAXIMUM_MEMBERS),
  };
}

interface HistoryRow {
  readonly kind: string;
  readonly actor?: { readonly id: string; readonly type: string };
  readonly messageId?: string;
  readonly messagePhase?: string;
  readonly text?: string;
  readonly activity?: { readonly status: string };
  readonly toolCall?: {
    readonly id: string;
    readonly name?: string;
    readonly title: string;
    readonly squadRouting?: unknown;
  };
}

const beginsTurn = ({ kind, messageId }: HistoryRow) =>
  kind === "user-message" && !isWorkbenchSteeringMessageId(messageId);

const isDispatch = ({ toolCall }: HistoryRow) =>
  toolCall !== undefined &&
  (toolCall.squadRouting !== undefined ||
    [toolCall.name, toolCall.title, toolCall.id].some((text) => text && /squad_dispatch/i.test(text)));

/** Whether the entry describes what its author is doing. */
function isWork({ kind, messagePhase, text, activity }: HistoryRow): boolean {
  if (kind === "activity") return activity?.status === "in_progress";
  if (kind === "agent-message" && messagePhase === "discarded") return false;
  if (kind === "agent-message" || kind === "thought") return text?.trim() !== "";
  return kind === "tool" || kind === "plan";
}

/**
 * What the view of a squad at work needs of the latest turn: the task, how it was passed on, and the
 * newest thing that each member does. Without a squad it is nothing. Entries that were selected like
 * this before give the same again.
 */
export function workbenchSquadHistoryContext<Entry extends HistoryRow>(entries: readonly Entry[]): Entry[] {
  const turn = entries.slice(Math.max(entries.findLastIndex(beginsTurn), 0));
  if (!turn.some((entry) => entry.actor?.type === "SQUAD" || isDispatch(entry))) return [];
  const authors = new Set<string>();
  return turn
    .toReversed()
    .filter((entry) => {
      const author = isWork(entry) ? entry.actor?.id.toLowerCase() : undefined;
      const isNewest = author !== undefined && !authors.has(author);
      if (isNewest) authors.add(author);
      return isNewest || beginsTurn(entry) || isDispatch(entry);
    })
    .toReversed();
}
