/*
 * Turns timeline events into groups of decisions and then into one employee's present state.
 * Grouping parses each event's summary and puts the deciding entry of a group last; the state
 * function picks the employee's latest group and compares it with the current attempt. Times are
 * compared as text throughout, which needs timestamps of one format.
 */
import * as z from "zod/mini";
import { tryParse } from "../validation/parse.ts";
import { parseJson } from "../validation/values.ts";
import type { WorkTimelineEntry } from "./collaboration.ts";

/** What collaborating digital employees have decided about an attempt's result, as the timeline records it. */

const DECISION_EVENT = "COLLABORATION_DECISION";

const decisionSchema = z.lazy(() =>
  z.object({
    sourceAttemptId: z.string(),
    autonomous: z.boolean(),
    employeeId: z.optional(z.string()),
    decisionVersion: z.optional(z.int()),
    status: z.string(),
  }),
);

type DecisionEvent = Pick<WorkTimelineEntry, "eventId" | "type" | "occurredAt" | "summary">;

export interface DecisionEntry {
  readonly event: DecisionEvent;
  readonly decision: z.infer<typeof decisionSchema>;
}

/** Its newest entry, with all of them oldest first. */
export interface DecisionGroup extends DecisionEntry {
  readonly key: string;
  readonly history: readonly DecisionEntry[];
}

const compareText = (one: string, other: string) => Number(one > other) - Number(one < other);
const byTime = ({ event: one }: DecisionEntry, { event: other }: DecisionEntry) =>
  compareText(one.occurredAt, other.occurredAt) || compareText(one.eventId, other.eventId);
/**
 * Decisions that aren't autonomous all get version 0, so time alone orders them. An autonomous one
 * without a version ranks with 0 too.
 */
const versionOf = ({ decision }: DecisionEntry) =>
  decision.autonomous ? (decision.decisionVersion ?? 0) : 0;

export function groupAttemptDecisionEvents(events: readonly DecisionEvent[]): DecisionGroup[] {
  const entries = events.flatMap((event) => {
    const decision =
      event.type === DECISION_EVENT ? tryParse(decisionSchema, parseJson(event.summary)) : undefined;
    // An event of another type, or with a summary that doesn't fit the schema, is dropped without
    // an error.
    return decision ? [{ event, decision }] : [];
  });
  // One group for each attempt and employee, such as "a:e". An attempt's decisions that aren't
  // autonomous share one group.
  const groups = Map.groupBy(
    entries,
    ({ decision }) => `${decision.sourceAttemptId}:${decision.autonomous ? decision.employeeId : "legacy"}`,
  );
  return Array.from(groups, ([key, group]) => {
    // A repeated event id keeps only its last copy. Version goes before time, so a low version
    // that arrives late doesn't become the decision.
    const history = [...new Map(group.map((entry) => [entry.event.eventId, entry])).values()].toSorted(
      (one, other) => versionOf(one) - versionOf(other) || byTime(one, other),
    );
    // `groupBy` makes no empty groups, so there is a last entry to spread.
    return { key, ...(history.at(-1) as DecisionEntry), history };
  });
}

/** Another attempt than the one decided about, if it has started since. */
function newRoundAfter(
  latest: DecisionEntry | undefined,
  attemptId: string | undefined,
  state: string | undefined,
  startedAt: string | undefined,
) {
  if (!latest || attemptId === undefined || state === undefined || startedAt === undefined) return undefined;
  // Both conditions are needed: the decided attempt itself is no new round, nor is another that
  // started before the decision or at the same time.
  const isNew = attemptId !== latest.decision.sourceAttemptId && startedAt > latest.event.occurredAt;
  return isNew ? { attemptId, state, startedAt } : undefined;
}

/** What an employee has decided, seen beside the work item's present attempt. */
export function employeeAttemptDecisionState(
  employeeId: string,
  groups: readonly DecisionGroup[],
  attemptId: string | undefined,
  attemptState: string | undefined,
  startedAt: string | undefined,
  considersNewRound = true,
) {
  // An employee may have a group for each of several attempts. Between groups the time of the
  // deciding event counts, not the version, so the newest comes first.
  const records = groups
    .filter(({ decision }) => decision.autonomous && decision.employeeId === employeeId)
    .toSorted((one, other) => byTime(other, one));
  const [latest] = records;
  const newRound = considersNewRound ? newRoundAfter(latest, attemptId, attemptState, startedAt) : undefined;
  // A new round hides the old decision, though `latest` and `records` still show it. With a
  // decision at 09:00 and another attempt started at 12:00, the status becomes "WAITING".
  const currentDecision = newRound ? undefined : latest?.decision;
  return {
    records,
    latest,
    newRound,
    currentDecision,
    waitingForResult: newRound !== undefined && newRound.state !== "CANCELLED",
    status: currentDecision?.status ?? (considersNewRound ? "WAITING" : "IDLE"),
  };
}
