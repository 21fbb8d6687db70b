import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import {
  isWorkbenchFollowupMessage,
  isWorkbenchSteeringMessageId,
} from "@corvane/client-sdk/workbench/messageIds.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { INTERRUPTED } from "../workbench/records/history.ts";
import { codeOf } from "./failures.ts";

/** Which part of a conversation answers which message, and what becomes of one that a quit or a crash cut off. */

type History = readonly StructuredHistoryEntry[];

interface TurnPlace {
  readonly sourceMessageId: string;
  /** The turn's entries come after this one. */
  readonly fromSequence: number;
  /** Set once the conversation goes on with something else. */
  readonly ended?: { readonly throughSequence: number } | undefined;
}

/** Goes with a person's answer to a question of the agent, which continues the message's turn. */
export const answerMessageId = (sourceMessageId: string): string =>
  `${sourceMessageId}:answer:${crypto.randomUUID()}`;

const beginsTurn = (entry: StructuredHistoryEntry) =>
  entry.kind === "user-message" &&
  !isWorkbenchFollowupMessage(entry) &&
  !isWorkbenchSteeringMessageId(entry.messageId);

/**
 * From the message itself to the next one. A message without an id has been typed at the desktop; where nobody can do
 * that, it is an older one, and belongs to the turn in whose place it stands.
 */
export function turnEntries(
  history: History,
  { sourceMessageId, fromSequence, ended }: TurnPlace,
  ownsUnnamed: boolean,
): { readonly entries: History; readonly isOver: boolean } {
  const isOwn = (entry: StructuredHistoryEntry) => {
    const messageId = "messageId" in entry ? entry.messageId : undefined;
    return messageId === undefined ? ownsUnnamed : messageId.split(":answer:")[0] === sourceMessageId;
  };
  const last = ended?.throughSequence ?? Infinity;
  const later = history
    .slice(history.findLastIndex(({ sequence }) => sequence <= fromSequence) + 1)
    .filter(({ sequence }) => sequence <= last);
  const begin = later.findIndex((entry) => beginsTurn(entry) && isOwn(entry));
  if (begin < 0) return { entries: [], isOver: false };
  const next = later.findIndex((entry, index) => index > begin && beginsTurn(entry) && !isOwn(entry));
  return { entries: later.slice(begin, next < 0 ? undefined : next), isOver: next >= 0 };
}

/** After that many interruptions a message is no longer run again. */
const MAX_RERUNS = 5;

interface CutOffTurn {
  readonly isStopped?: true | undefined;
  readonly ended?: object | undefined;
  readonly failure?: string | undefined;
  readonly reruns?: number | undefined;
}

/**
 * A quit or a crash has ended the turn with these entries, and the next start runs it again. Nobody is told that it has
 * failed.
 */
export function isCutOff(
  { isStopped, ended, failure, reruns = 0 }: CutOffTurn,
  entries: History,
  { state, history }: Pick<StoredWorkbenchSession, "state" | "history">,
): boolean {
  if (isStopped || ended || failure !== undefined || reruns >= MAX_RERUNS || state !== "failed") return false;
  const end = history.findLast(({ kind }) => kind === "error" || kind === "status");
  return (
    end !== undefined && "message" in end && end.message === INTERRUPTED.message && entries.includes(end)
  );
}

/** The application is just ending, so the message is for the next start. */
export const isShuttingDown = (failure: unknown): boolean =>
  codeOf(failure).startsWith("WORKBENCH_SHUTTING_DOWN");
