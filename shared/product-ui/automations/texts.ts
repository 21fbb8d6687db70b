import type {
  Automation,
  AutomationCreationOptions,
  AutomationRunTick,
} from "@corvane/client-sdk/automations/records.ts";
import type { AutomationRunStatus } from "@corvane/client-sdk/automations/runs.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { Formatter, Locale, Translate } from "@corvane/localization";
import type { BadgeTone } from "../components/feedback/Badge.tsx";
import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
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

/** "Weekdays at 9:00 AM and webhook". */
export function startsText(
  { triggers }: Pick<Automation, "triggers">,
  t: Translate,
  format: Formatter,
  locale: Locale,
): string {
  const here = localTimeZone();
  const texts = triggers
    .filter(({ enabled }) => enabled)
    .map(({ kind, schedule = "", timezone = here }) => {
      if (kind !== "SCHEDULE") return t(`automation.start.${kind}`);
      return zonedScheduleText({ schedule, timezone }, t, format, locale);
    });
  return format.list(new Set(texts.length > 0 ? texts : [t("automation.start.MANUAL")]));
}
