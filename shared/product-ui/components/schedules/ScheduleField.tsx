import { nextScheduledTimes } from "@corvane/client-sdk/automations/schedule.ts";
import { timeZoneLabel } from "@corvane/localization";
import { useMemo, useState } from "react";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { TextButton } from "../buttons/TextButton.tsx";
import { cn } from "../cn.ts";
import { Combobox } from "../forms/Combobox.tsx";
import { Field } from "../forms/Field.tsx";
import { Input } from "../forms/Input.tsx";
import { Select } from "../forms/Select.tsx";
import { timeZoneChoices } from "../forms/timeZoneChoices.ts";
import {
  formatSchedulePattern,
  LAST_DAY,
  MINUTE_INTERVALS,
  parseSchedulePattern,
  SCHEDULE_KINDS,
  skipsMonths,
  type SchedulePattern,
} from "@corvane/client-sdk/schedules/pattern.ts";
import { upcomingTimesText, weekdayName } from "@corvane/client-sdk/schedules/scheduleText.ts";

export interface Schedule {
  /** Five CRON fields. */
  readonly schedule: string;
  readonly timezone: string;
}

/** Whether there is a time at which it comes due, before `end` if that is given. */
export function comesDue({ schedule, timezone }: Schedule, end?: string): boolean {
  const [next] = nextScheduledTimes(schedule, timezone);
  return next !== undefined && (end === undefined || next.getTime() <= Date.parse(end));
}

interface ScheduleFieldProps {
  readonly label: string;
  readonly value: Schedule;
  /** What else keeps it from coming due. */
  readonly error?: string | undefined;
  readonly onValueChange: (value: Schedule) => void;
}

function Weekdays({ pattern: { weekdays }, onChange }: PartProps) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <div role="group" aria-label={t("schedule.weekdays")} className="flex gap-1">
      {[1, 2, 3, 4, 5, 6, 0].map((day) => {
        const isChosen = weekdays.includes(day);
        return (
          <button
            key={day}
            type="button"
            aria-pressed={isChosen}
            aria-label={weekdayName(format, day, "long")}
            className={cn(
              "h-8 min-w-9 rounded-md border px-1.5 text-sm transition-colors",
              isChosen
                ? "border-accent bg-accent text-on-accent"
                : "border-edge/60 text-muted hover:border-edge hover:text-ink",
            )}
            onClick={() =>
              onChange({
                weekdays: isChosen
                  ? weekdays.filter((each) => each !== day)
                  : [...weekdays, day].toSorted((one, other) => one - other),
              })
            }
          >
            {weekdayName(format, day)}
          </button>
        );
      })}
    </div>
  );
}

interface PartProps {
  readonly pattern: SchedulePattern;
  readonly onChange: (change: Partial<SchedulePattern>) => void;
}

function Time({ pattern: { hour, minute }, onChange }: PartProps) {
  const t = useTranslate();
  const two = (value: number) => String(value).padStart(2, "0");
  return (
    <Input
      type="time"
      required
      id={undefined}
      aria-label={t("schedule.time")}
      value={`${two(hour)}:${two(minute)}`}
      onValueChange={(text) => {
        const [hours, minutes] = text.split(":").map(Number);
        if (hours !== undefined && minutes !== undefined) onChange({ hour: hours, minute: minutes });
      }}
    />
  );
}

function Details(props: PartProps) {
  const { pattern, onChange } = props;
  const t = useTranslate();
  switch (pattern.kind) {
    case "MINUTES":
      return (
        <Select
          aria-label={t("schedule.interval")}
          className="w-40"
          value={String(pattern.interval)}
          onValueChange={(value) => onChange({ interval: Number(value) })}
          choices={MINUTE_INTERVALS.map((interval) => ({
            value: String(interval),
            label: t("schedule.text.MINUTES", { interval }),
          }))}
        />
      );
    case "HOURLY":
      return (
        <Select
          aria-label={t("schedule.minute")}
          className="w-40"
          value={String(pattern.minute)}
          onValueChange={(value) => onChange({ minute: Number(value) })}
          choices={[...new Set([0, 10, 15, 20, 30, 40, 45, 50, pattern.minute])]
            .toSorted((one, other) => one - other)
            .map((minute) => ({ value: String(minute), label: t("schedule.atMinute", { minute }) }))}
        />
      );
    case "WEEKLY":
      return (
        <>
          <Weekdays {...props} />
          <Time {...props} />
        </>
      );
    case "MONTHLY":
      return (
        <>
          <Select
            aria-label={t("schedule.dayOfMonth")}
            className="w-28"
            value={String(pattern.dayOfMonth)}
            onValueChange={(value) => onChange({ dayOfMonth: value === LAST_DAY ? value : Number(value) })}
            choices={[
              ...Array.from({ length: 31 }, (_, index) => ({
                value: String(index + 1),
                label: t("schedule.day", { day: index + 1 }),
              })),
              { value: LAST_DAY, label: t("schedule.lastDay") },
            ]}
          />
          <Time {...props} />
        </>
      );
    case "CUSTOM":
      return (
        <Input
          spellCheck={false}
          maxLength={120}
          id={undefined}
          aria-label={t("schedule.expression")}
          placeholder="0 9 * * 1-5"
          className="w-48 font-mono"
          value={pattern.expression}
          onValueChange={(expression) => onChange({ expression })}
        />
      );
    case "DAILY":
    case "WEEKDAYS":
      return <Time {...props} />;
  }
}

/** When something recurs, with the next times below. What would never come due shows as an error. */
export function ScheduleField({ label, value, error, onValueChange }: ScheduleFieldProps) {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  const { schedule, timezone } = value;
  // A weekly schedule without a day has no expression that could be read back.
  const [pattern, setPattern] = useState(() => parseSchedulePattern(schedule));
  const [isChoosingZone, setChoosingZone] = useState(false);
  const times = useMemo(() => upcomingTimesText(schedule, timezone, format), [schedule, timezone, format]);
  const zone = useMemo(() => timeZoneLabel(locale, timezone), [locale, timezone]);

  function change(fields: Partial<SchedulePattern>): void {
    const next = { ...pattern, ...fields };
    setPattern(next);
    onValueChange({ schedule: formatSchedulePattern(next), timezone });
  }
  const problem = pattern.kind === "WEEKLY" && schedule === "" ? "schedule.noWeekday" : "schedule.neverDue";
  return (
    <Field
      label={label}
      aside={
        isChoosingZone ? undefined : (
          <TextButton
            className="text-sm"
            aria-label={t("schedule.changeZone", { zone })}
            onClick={() => setChoosingZone(true)}
          >
            {zone}
          </TextButton>
        )
      }
      description={[
        t("schedule.next", { times }),
        ...(skipsMonths(pattern) ? [t("schedule.skipsMonths")] : []),
      ].join(" · ")}
      error={times === "" ? t(problem) : error}
    >
      <div className="flex flex-wrap items-center gap-2">
        <Select
          className="w-40"
          value={pattern.kind}
          onValueChange={(kind) =>
            change({
              kind,
              // A start for an expression of one's own.
              ...(kind === "CUSTOM" && { expression: formatSchedulePattern(pattern) }),
            })
          }
          choices={SCHEDULE_KINDS.map((kind) => ({ value: kind, label: t(`schedule.kind.${kind}`) }))}
        />
        <Details pattern={pattern} onChange={change} />
        {isChoosingZone && (
          <Combobox
            aria-label={t("schedule.timezone")}
            className="w-64"
            value={timezone}
            onValueChange={(next) => onValueChange({ schedule, timezone: next })}
            choices={timeZoneChoices([...Intl.supportedValuesOf("timeZone"), timezone], locale)}
          />
        )}
      </div>
    </Field>
  );
}
