/*
 * Turns the statuses, times, failures and raw outputs of runs and nodes into localized text. The
 * functions keep nothing between calls: translator, locale or formatter come in as arguments, and
 * statuses go through fixed key tables. The history line takes its duration from the elapsed-time
 * function, which uses the duration formatter for what has ended and counts whole seconds for what
 * still runs. Results take another path: the whole output is first reduced to one text, which is
 * then shown as it is if it holds several values, or unwrapped to its inner summary if not.
 */
import type { OrchestrationRunSummary } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import type { OrchestrationRunStatus } from "@corvane/client-sdk/orchestrations/records.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { resultIn, saysNothing } from "@corvane/client-sdk/orchestrations/resultTexts.ts";
import { looksLikeJson } from "@corvane/client-sdk/text/embeddedJson.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import {
  isFilledText,
  isRecord,
  isString,
  parseJson,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { missedTimesText } from "@corvane/client-sdk/schedules/missedTimes.ts";
import type { Formatter, Locale, Translate } from "@corvane/localization";
import { createFormatter } from "@corvane/localization/intl.ts";
import { omissionTexts } from "@corvane/client-sdk/results/omissions.ts";
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";

const STATUS_TEXTS = {
  PREPARING: "orchestration.runStatus.preparing",
  QUEUED: "orchestration.runStatus.queued",
  RUNNING: "orchestration.runStatus.running",
  WAITING: "orchestration.runStatus.waiting",
  PAUSING: "orchestration.runStatus.pausing",
  PAUSED: "orchestration.runStatus.paused",
  CANCELLING: "orchestration.runStatus.cancelling",
  COMPLETED: "orchestration.runs.statusSucceeded",
  FAILED: "orchestration.runStatus.failed",
  CANCELLED: "orchestration.runStatus.cancelled",
  TIMED_OUT: "orchestration.runStatus.timedOut",
} as const;

/**
 * Relies on the type alone: a status outside the table would hand the translator an undefined key,
 * whereas the timeline function below has a text for unknown ones.
 */
export const runStatusText = (status: OrchestrationRunStatus, t: Translate): string =>
  t(STATUS_TEXTS[status]);

/**
 * The cast to string lets a status without an entry be looked up. Those, such as QUEUED, PAUSED,
 * CANCELLED and TIMED_OUT, get "warning".
 */
export const runStatusTone = (status: OrchestrationRunStatus) =>
  ({ FAILED: "danger", COMPLETED: "success", RUNNING: "running" } as const)[status as string] ?? "warning";

/**
 * Borrows the message with a count and leaves the count empty. Trimming takes off the space this
 * leaves, provided that the count stands at one end of the message.
 */
export const skippedText = (t: Translate) => t("orchestration.runHistory.skippedCount", { count: "" }).trim();

const TIMELINE_TEXTS = {
  cancelled: "orchestration.runStatus.cancelled",
  timed_out: "orchestration.runStatus.timedOut",
  done: "orchestration.timeline.done",
  active: "orchestration.timeline.active",
  waiting: "orchestration.timeline.waiting",
  failed: "orchestration.timeline.failed",
  rejected: "orchestration.timeline.rejected",
  queued: "orchestration.timeline.queued",
} as const;

/** Of one node, whatever the case of its status. */
export function nodeTimelineStatusText(status: string, t: Translate): string {
  const name = status.toLowerCase();
  if (name === "skipped") return skippedText(t);
  // An own-key check, since a plain lookup would also find inherited names such as "constructor"
  // and pass a function to the translator.
  return Object.hasOwn(TIMELINE_TEXTS, name)
    ? t(TIMELINE_TEXTS[name as keyof typeof TIMELINE_TEXTS])
    : t("orchestration.runStatus.unknown");
}

/** "350 ms", "4.2 sec", "3 min 5 sec". */
export function formatOrchestrationRunDuration(milliseconds: number, locale: Locale, t: Translate): string {
  const { number } = createFormatter(locale);
  // Rounded before the unit is chosen, so 999.6 becomes 1000 and is shown in seconds. A negative
  // span, as from clocks that disagree, counts as 0.
  const ms = Math.max(0, Math.round(milliseconds));
  if (ms < 1000) return t("orchestration.runHistory.durationMs", { duration: number(ms) });
  // Rounds to tenths of a second: 4234 ms gives 42 tenths, shown as 4.2.
  if (ms < 60_000)
    return t("orchestration.runHistory.durationSeconds", { seconds: number(Math.round(ms / 100) / 10) });
  // Whole seconds are rounded before they are split, so the remainder can't reach 60: 119,600 ms
  // becomes 120 seconds, thus 2 min 0 sec and not 1 min 60 sec.
  const seconds = Math.round(ms / 1000);
  return t("orchestration.runHistory.durationMinutesSeconds", {
    minutes: number(Math.floor(seconds / 60)),
    seconds: number(seconds % 60),
  });
}

interface Timed {
  readonly status: string;
  readonly startedAt?: string | undefined;
  readonly endedAt?: string | undefined;
}

const TERMINAL = ["COMPLETED", "SUCCEEDED", "FAILED", "CANCELLED", "TIMED_OUT", "SKIPPED"];
/**
 * Takes statuses in any case and with spaces around them, so "succeeded" of a node and "COMPLETED"
 * of a run both count as ended.
 */
export const isTerminal = ({ status }: Pick<Timed, "status">) =>
  TERMINAL.includes(status.trim().toUpperCase());

const UNKNOWN_TIME = "—";

/** While it goes on, in whole seconds. */
export function formatRunElapsed(run: Timed, locale: Locale, t: Translate, now = Date.now()): string {
  // A missing time is parsed as an empty string and gives NaN, just like an unreadable one, so one
  // check below covers both.
  const start = Date.parse(run.startedAt ?? "");
  const end = Date.parse(run.endedAt ?? "");
  // What still goes on needs only its start. What has ended needs both times, or its length would
  // be counted up to now and keep growing.
  if (Number.isNaN(start) || (isTerminal(run) && Number.isNaN(end))) return UNKNOWN_TIME;
  if (isTerminal(run)) return formatOrchestrationRunDuration(end - start, locale, t);
  const { number } = createFormatter(locale);
  // Rounded down, so that a second is shown only once it has passed: 59,900 ms reads 59. A start
  // that lies ahead of this clock reads 0.
  const seconds = Math.floor(Math.max(0, now - start) / 1000);
  if (seconds < 60) return t("orchestration.runHistory.durationSeconds", { seconds: number(seconds) });
  return t("orchestration.runHistory.durationMinutesSeconds", {
    minutes: number(Math.floor(seconds / 60)),
    seconds: number(seconds % 60),
  });
}

export function runHistoryMetadataText(
  run: Pick<
    OrchestrationRunSummary,
    "status" | "mode" | "source" | "definitionVersion" | "startedAt" | "endedAt"
  >,
  locale: Locale,
  t: Translate,
): string {
  // Whose rights a trigger's run has says nothing of how it came to start.
  const mode =
    run.source === "TRIGGER_DELIVERY"
      ? t("orchestration.run.source.TRIGGER_DELIVERY")
      : t(`orchestration.runHistory.${run.mode === "SINGLE_NODE" ? "singleNode" : "fullFlow"}`);
  const version = String(run.definitionVersion);
  // The duration is added only for a finished run whose end can be read. If just its start is
  // missing, the dash stands in the place of the duration.
  return isFinishedRunStatus(run.status) && !Number.isNaN(Date.parse(run.endedAt ?? ""))
    ? t("orchestration.runHistory.metadata", { mode, version, duration: formatRunElapsed(run, locale, t) })
    : t("orchestration.runHistory.metadataPending", { mode, version });
}

/** Why a run has failed, never was or stands still, or that something is missing from its results. */
export function runReasonText(
  {
    status,
    errorMessage,
    missed,
    omissions = [],
    isFrozen,
    waitsForModel,
  }: Pick<
    OrchestrationRunSummary,
    "status" | "errorMessage" | "missed" | "omissions" | "isFrozen" | "waitsForModel"
  >,
  t: Translate,
  format: Formatter,
): string | undefined {
  // Must come before the general check on missed runs, which would give the plain failure text
  // instead of the one about the missed times.
  if (missed && errorMessage === "ORCHESTRATION_RUN_MISSED") return missedTimesText(missed, t, format);
  // A cancelled run counts here only if it has an error message. One without goes on to the checks
  // below and may still report omissions.
  const isEnded = status === "FAILED" || status === "TIMED_OUT" || (status === "CANCELLED" && errorMessage);
  if (missed || isEnded) return runFailureText(errorMessage, t);
  if (isFrozen) return t("orchestration.run.frozen");
  if (waitsForModel) return t("work.execution.modelAway");
  // An empty join becomes undefined, so callers can tell by that alone that there is no reason to
  // show.
  return omissionTexts(omissions, t, format).join(" ") || undefined;
}

interface PlaygroundSnapshot {
  readonly startedAt: string;
  readonly endedAt: string;
  readonly errorMessage?: string | undefined;
  readonly outputs: unknown;
}

/** The log of a node that ran by itself. */
export function playgroundLogLines(snapshot: PlaygroundSnapshot | undefined, t: Translate): string {
  if (!snapshot) return t("orchestration.playground.noLogs");
  const { startedAt, endedAt, errorMessage, outputs } = snapshot;
  return [
    `${startedAt}  INFO  ${t("orchestration.playground.nodeStarted")}`,
    errorMessage
      ? `${endedAt}  ERROR ${runFailureText(errorMessage, t, outputs)}`
      : `${endedAt}  INFO  ${t("orchestration.playground.nodeCompleted")}`,
  ].join("\n");
}

/**
 * The order is the priority: the first of these that holds filled text wins, so "summary" is taken
 * before "result".
 */
const SUMMARY_FIELDS = ["summary", "text", "answer", "conclusion", "result", "out"];

/** The text that a result is really about, from within at most three layers of JSON. */
export function pickSummaryText(given: string): string | undefined {
  let text = trimText(given);
  // Each round peels one layer. From {"result": "{\"text\": \"Hi\"}"} the first round takes the
  // inner JSON and the second takes Hi, which is no JSON and ends the loop. A record without a
  // filled field ends it too and stays as JSON text.
  for (let round = 0; round < 3 && text !== ""; round += 1) {
    const value = parseJson(text);
    const inner = isRecord(value)
      ? SUMMARY_FIELDS.map((name) => value[name]).find(isFilledText)
      : typeof value === "string"
        ? value
        : undefined;
    if (inner === undefined) break;
    text = trimText(inner);
  }
  return text || undefined;
}

/** All that a run has given: a summary among other values would pass for the whole result. */
export function runResultText({
  text,
  files,
  is_partial: _mark,
  ...values
}: ValueRecord): string | undefined {
  // True if anything besides text, files and the partial mark says something. The mark is taken
  // out above so that it neither counts as a value nor appears in the result.
  const isNamed = !Object.values(values).every(saysNothing);
  // An output of named values has them in its text, too, as JSON.
  const isRepeated = isNamed && isString(text) && looksLikeJson(text);
  // Beside named values, text that only repeats them as JSON is dropped, and so are the files. For
  // { answer: "A", text: "{\"answer\":\"A\"}" } only the answer goes on.
  const given = resultIn({ ...values, ...(!isRepeated && { text }), ...(!isNamed && { files }) });
  const said = parseJson(given);
  // With { summary: "S", score: 3 } two values say something, so the JSON is kept whole. Empty
  // ones don't count, so a summary beside an empty note is still unwrapped.
  const isSeveral = isRecord(said) && Object.values(said).filter((each) => !saysNothing(each)).length > 1;
  return isSeveral ? given : pickSummaryText(given);
}
