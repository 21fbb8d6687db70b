import type { Locale, MessageKey, Translate } from "@corvane/localization";
import { isOneOf } from "../validation/values.ts";
import { QUEUE_REASONS, type ExecutionRecord } from "./records.ts";

/** Shown in place of "RUNNING" while the model is busy or out of reach. Nobody has to answer. */
export const WAITING_FOR_MODEL = "WAITING_FOR_MODEL";

/** Shown in place of "RUNNING" while the computer on which the agent works sleeps, is off or has no network. */
export const COMPUTER_AWAY = "COMPUTER_AWAY";

/** Shown in place of "SUCCEEDED" where the result lacks something. */
export const INCOMPLETE = "INCOMPLETE";

/** What a badge says of an execution. */
export function shownExecutionState({
  state,
  waitsForModel,
  awaySince,
  omissions = [],
}: Pick<ExecutionRecord, "state" | "waitsForModel" | "awaySince" | "omissions">): string {
  if (state === "SUCCEEDED" && omissions.length > 0) return INCOMPLETE;
  if (awaySince !== undefined && state === "RUNNING") return COMPUTER_AWAY;
  return waitsForModel && state === "RUNNING" ? WAITING_FOR_MODEL : state;
}

/** Why it stands still, and that it goes on by itself, for those of the shown states that say so. */
export const STANDSTILL_KEYS: ReadonlyMap<string, MessageKey> = new Map([
  [WAITING_FOR_MODEL, "work.execution.modelAway"],
  [COMPUTER_AWAY, "work.execution.computerAway"],
]);

const STATE_KEYS = new Map<string, MessageKey>([
  ["QUEUED", "work.execution.state.queued"],
  ["LEASED", "work.execution.state.leased"],
  ["STARTING", "work.execution.state.starting"],
  ["RUNNING", "work.execution.state.running"],
  [WAITING_FOR_MODEL, "work.execution.state.waitingForModel"],
  [COMPUTER_AWAY, "work.execution.state.computerAway"],
  ["AWAITING_APPROVAL", "work.execution.state.awaitingApproval"],
  ["AWAITING_INPUT", "work.execution.state.awaitingInput"],
  ["AWAITING_INTERVENTION", "work.execution.state.awaitingIntervention"],
  ["SUCCEEDED", "work.execution.state.succeeded"],
  [INCOMPLETE, "omission.completed"],
  /** Of an orchestration's run. */
  ["REJECTED", "orchestration.timeline.rejected"],
  ["FAILED", "work.execution.state.failed"],
  ["CANCELLED", "work.execution.state.cancelled"],
  ["EXPIRED", "work.execution.state.expired"],
]);

export function executionStateLabel(state: string, t: Translate): string {
  const key = STATE_KEYS.get(state.toUpperCase());
  return key ? t(key) : state;
}

export const isWaitingExecutionState = (state: string): boolean =>
  isOneOf(state.toUpperCase(), ["AWAITING_APPROVAL", "AWAITING_INPUT", "AWAITING_INTERVENTION"]);

const COUNTED: readonly (readonly [MessageKey, (state: string) => boolean])[] = [
  ["work.detail.executionRunningCount", (state) => isOneOf(state, ["LEASED", "STARTING", "RUNNING"])],
  ["work.detail.executionQueuedCount", (state) => state === "QUEUED"],
  ["work.detail.executionWaitingCount", isWaitingExecutionState],
];

export const executionCountSummary = (
  executions: readonly { readonly state: string }[],
  locale: Locale,
  t: Translate,
): string =>
  COUNTED.flatMap(([key, counts]) => {
    const { length } = executions.filter(({ state }) => counts(state.toUpperCase()));
    return length > 0 ? t(key, { count: length.toLocaleString(locale) }) : [];
  }).join(" · ");

/** Why a queued execution hasn't begun. */
export function queueReasonText(
  { queueReason, computer }: Pick<ExecutionRecord, "queueReason" | "computer">,
  t: Translate,
): string | undefined {
  if (queueReason === "TARGET_OFFLINE" && computer) return t("work.execution.queue.computer", { computer });
  return queueReason && t(`work.execution.queue.${queueReason}`);
}

const MINUTE_MS = 60_000;
/** Nobody has to see to what has more than a day left. */
const MAX_MINUTES = 24 * 60;

interface QueuedExecution {
  readonly state: string;
  readonly lastActivityAt?: string | undefined;
  readonly queueExpiresAt?: string | undefined;
  readonly queueReason?: string | undefined;
}

/** The minutes until a queued execution expires; none while its wait is still an ordinary one. */
export function queueWaitMinutes(execution: QueuedExecution, now: number): number | undefined {
  const { state, lastActivityAt = "", queueExpiresAt = "", queueReason = "" } = execution;
  const [activeAt, expiresAt] = [Date.parse(lastActivityAt), Date.parse(queueExpiresAt)];
  if (state.toUpperCase() !== "QUEUED" || Number.isNaN(activeAt + expiresAt)) return undefined;
  if (!isOneOf(queueReason, QUEUE_REASONS) && now - activeAt < MINUTE_MS) return undefined;
  const minutes = Math.max(1, Math.ceil((expiresAt - now) / MINUTE_MS));
  return minutes > MAX_MINUTES ? undefined : minutes;
}
