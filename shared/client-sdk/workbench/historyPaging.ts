import { absentOr, isCount, present } from "../validation/values.ts";
import { attachWorkbenchClarificationContexts } from "./clarifications.ts";
import { workbenchSquadHistoryContext } from "./squads.ts";
import type { StructuredHistoryEntry } from "./history.ts";
import type {
  WorkbenchHistoryNavigation,
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "./historyPages.ts";

const USUAL_LIMIT = 30;
const MAXIMUM_LIMIT = 100;
const MAXIMUM_ANCHORS = 20;
export const MAXIMUM_SUMMARY = 160;

const isBoolean = absentOr((value) => typeof value === "boolean");

/** Gives the request's limit. Pages send it, so it may be anything. */
export function validateWorkbenchHistoryPageRequest(request: WorkbenchHistoryPageRequest): number {
  const { beforeSequence, afterSequence, aroundSequence, includeNavigation, completeTurns } = request;
  const limit = request.limit ?? USUAL_LIMIT;
  const cursors = [beforeSequence, afterSequence, aroundSequence].filter((cursor) => cursor !== undefined);
  const isValid =
    isCount(limit) &&
    limit >= 1 &&
    limit <= MAXIMUM_LIMIT &&
    cursors.length <= 1 &&
    cursors.every(isCount) &&
    isBoolean(includeNavigation) &&
    isBoolean(completeTurns);
  if (!isValid) throw new Error("WORKBENCH_HISTORY_PAGE_INVALID");
  return limit;
}

type History = readonly StructuredHistoryEntry[];

const isUserMessage = (entry: StructuredHistoryEntry | undefined) => entry?.kind === "user-message";

function nearest(history: History, sequence: number, limit: number): History {
  const distance = (entry: StructuredHistoryEntry) => Math.abs(entry.sequence - sequence);
  return history
    .toSorted((one, other) => distance(one) - distance(other) || one.sequence - other.sequence)
    .slice(0, limit)
    .sort((one, other) => one.sequence - other.sequence);
}

/** From the message that began the first turn to the last entry before the next turn. */
function wholeTurns(history: History, window: History): History {
  const [first] = window;
  const last = window.at(-1);
  if (!first || !last) return window;
  let start = history.indexOf(first);
  while (start > 0 && !isUserMessage(history[start])) start -= 1;
  let end = history.lastIndexOf(last) + 1;
  while (end < history.length && !isUserMessage(history[end])) end += 1;
  return history.slice(start, end);
}

/** A page of a history that is held in memory. */
export function historyPageFromEntries(
  entries: History,
  request: WorkbenchHistoryPageRequest = {},
): WorkbenchHistoryPage {
  const limit = validateWorkbenchHistoryPageRequest(request);
  const { beforeSequence = Infinity, afterSequence = -Infinity, aroundSequence } = request;
  const history = attachWorkbenchClarificationContexts(entries);
  const isRequested = ({ sequence }: StructuredHistoryEntry) =>
    sequence < beforeSequence && sequence > afterSequence;

  let window: History;
  if (aroundSequence !== undefined) window = nearest(history, aroundSequence, limit);
  else if (request.afterSequence !== undefined) window = history.filter(isRequested).slice(0, limit);
  else window = history.filter(isRequested).slice(-limit);
  if (request.completeTurns) window = wholeTurns(history, window).filter(isRequested);

  const oldestSequence = window[0]?.sequence;
  const newestSequence = window.at(-1)?.sequence;
  const squadContext = request.includeNavigation ? workbenchSquadHistoryContext(history) : [];
  return present({
    entries: window,
    squadContext: squadContext.length > 0 ? squadContext : undefined,
    hasMoreBefore: history.some(({ sequence }) => oldestSequence !== undefined && sequence < oldestSequence),
    hasMoreAfter: history.some(({ sequence }) => newestSequence !== undefined && sequence > newestSequence),
    total: history.length,
    oldestSequence,
    newestSequence,
    navigation: request.includeNavigation ? navigationFromEntries(history) : undefined,
  });
}

/** Evenly chosen ones of a history's user messages, the first and the last among them. */
export function spreadAnchors<Message>(messages: readonly Message[]): Message[] {
  const count = Math.min(messages.length, MAXIMUM_ANCHORS);
  return Array.from({ length: count }, (_, index) =>
    Math.floor((index * (messages.length - 1)) / Math.max(count - 1, 1)),
  ).flatMap((position) => messages[position] ?? []);
}

/** Where to jump to: the ends, and user messages spread over the whole. */
export function navigationFromEntries(history: History): WorkbenchHistoryNavigation | undefined {
  const [first] = history;
  const last = history.at(-1);
  if (!first || !last) return undefined;
  const turns = spreadAnchors(history.filter((entry) => entry.kind === "user-message"));
  return {
    firstSequence: first.sequence,
    lastSequence: last.sequence,
    turns: turns.map(({ sequence, at, text }) => ({ sequence, at, summary: text.slice(0, MAXIMUM_SUMMARY) })),
  };
}
