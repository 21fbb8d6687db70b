/*
 * Words automations and their runs for lists and forms, with the translator and formatter passed
 * in so that it also works outside React. `startsText` joins the texts of the enabled triggers,
 * and asks `onlyTimeText` whether a schedule has just one time left to name. The status, executor
 * and place texts each go from the most specific wording to a general one.
 */
import type {
  Automation,
  AutomationCreationOptions,
  AutomationRunTick,
} from "@corvane/client-sdk/automations/records.ts";
import type { AutomationRunStatus } from "@corvane/client-sdk/automations/runs.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { Formatter, Locale, Translate } from "@corvane/localization";
import type { BadgeTone } from "../components/feedback/Badge.tsx";
import { localTimeZone, nextScheduledTimes } from "@corvane/client-sdk/automations/schedule.ts";
import { upcomingTimesText } from "@corvane/client-sdk/schedules/scheduleText.ts";
import type { Schedule } from "../components/schedules/ScheduleField.tsx";
import { zonedScheduleText } from "../components/schedules/zonedScheduleText.ts";
import { CLOUD, OWN_COMPUTER } from "./draft.ts";

export const RUN_TONES: Readonly<Record<AutomationRunStatus, BadgeTone>> = {
  QUEUED: "warning",
  RUNNING: "accent",
  COMPLETED: "success",
  FAILED: "danger",
  CANCELLED: "danger",
  SKIPPED: "neutral",
};

export const runStatusText = (
  {
    status,
    isRejected,
    isIncomplete,
    waitsForModel,
    awaySince,
  }: Pick<AutomationRunTick, "status" | "isRejected" | "isIncomplete" | "waitsForModel" | "awaySince">,
  t: Translate,
): string => {
  // The order decides when several flags are set: a rejected run reads so even if it completed,
  // and a computer that is away is named before a wait for a model. `isIncomplete` changes the
  // text of completed runs alone.
  if (isRejected) return t("orchestration.timeline.rejected");
  if (status === "COMPLETED" && isIncomplete) return t("omission.completed");
  if (awaySince) return t("work.execution.state.computerAway");
  return t(waitsForModel ? "work.execution.state.waitingForModel" : `automation.run.${status}`);
};

/** A model has the name that its server knows. Those who may not see an executor still learn what kind it is. */
export const executorName = (
  { executor: { name, source } }: Pick<Automation, "executor">,
  t: Translate,
): string => plainModelName(name) || t(`automation.executor.${source}`);

/** Where the tasks of its runs are done. */
export const placeName = (
  place: string,
  runtimes: AutomationCreationOptions["runtimes"],
  t: Translate,
): string | undefined =>
  ({ [OWN_COMPUTER]: t("automation.place.own"), [CLOUD]: t("automation.place.cloud") })[place] ??
  runtimes.find(({ id }) => id === place)?.name;

/**
 * The dates are optional, so a draft can be worded from its triggers; it then never reads as done
 * once.
 */
type Starts = Pick<Automation, "triggers"> & Partial<Pick<Automation, "createdAt" | "expiresAt">>;

/** The time of what is done only once: its last day allows no second one. */
function onlyTimeText(
  { schedule, timezone }: Schedule,
  { createdAt = "", expiresAt = "" }: Starts,
  format: Formatter,
): string | undefined {
  const since = new Date(createdAt);
  // Two times are enough to tell one from several. Without both dates the list is empty and the
  // usual wording applies.
  const times = expiresAt && createdAt ? nextScheduledTimes(schedule, timezone, 2, since) : [];
  // Exactly one time must fall before the end. Daily at 20:00, created at noon and ending that
  // midnight, counts one; a day more counts two.
  const isOnce = times.filter((time) => time < new Date(expiresAt)).length === 1;
  return isOnce ? upcomingTimesText(schedule, timezone, format, 1, since) : undefined;
}

/** "Weekdays at 9:00 AM and webhook". */
export function startsText(automation: Starts, t: Translate, format: Formatter, locale: Locale): string {
  // Used for triggers that name no time zone of their own.
  const here = localTimeZone();
  const texts = automation.triggers
    .filter(({ enabled }) => enabled)
    .map(({ kind, schedule = "", timezone = here }) => {
      if (kind !== "SCHEDULE") return t(`automation.start.${kind}`);
      const times = { schedule, timezone };
      return zonedScheduleText(times, t, format, locale, onlyTimeText(times, automation, format));
    });
  // The set makes two webhooks read as one. With no enabled trigger the text is that of a manual
  // start.
  return format.list(new Set(texts.length > 0 ? texts : [t("automation.start.MANUAL")]));
}
