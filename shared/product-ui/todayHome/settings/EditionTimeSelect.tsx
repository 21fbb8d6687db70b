/*
 * Lets the member pick a time for the morning or evening edition, or none at all. The times are
 * built once as "HH:MM" strings, and each edition shows those within its own part of the day.
 */
import { Select } from "../../components/forms/Select.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";

const STEP_MINUTES = 30;
/**
 * The padding to two digits matters beyond looks: the times are compared and sorted as text, which
 * matches clock order only at equal length.
 */
const two = (value: number) => String(value).padStart(2, "0");

/**
 * Gives 48 entries from "00:00" to "23:30"; index 15, for example, is 450 minutes and becomes
 * "07:30".
 */
const TIMES = Array.from({ length: (24 * 60) / STEP_MINUTES }, (_, index) => {
  const minutes = index * STEP_MINUTES;
  return `${two(Math.floor(minutes / 60))}:${two(minutes % 60)}`;
});

/**
 * First and last time of each edition, both inclusive, so "12:00" is on offer in both. The evening
 * list ends at "23:30", the last step before its bound.
 */
const HALVES = { morning: ["04:00", "12:00"], evening: ["12:00", "23:59"] } as const;

interface EditionTimeSelectProps {
  readonly edition: keyof typeof HALVES;
  /** Without it there is none. */
  readonly value: string | undefined;
  readonly onValueChange: (value: string | undefined) => void;
}

/** When an edition of the brief appears, on the half hour. */
export function EditionTimeSelect({ edition, value, onValueChange }: EditionTimeSelectProps) {
  const t = useTranslate();
  const format = useFormat();
  const [first, last] = HALVES[edition];
  const times = TIMES.filter((time) => time >= first && time <= last);
  // A stored time off the half hour or outside the edition's range stays selectable: "07:15" is
  // sorted in between "07:00" and "07:30".
  const choices = value === undefined || times.includes(value) ? times : [...times, value].toSorted();
  return (
    <Select
      className="w-36"
      value={value ?? ""}
      onValueChange={(next) => onValueChange(next || undefined)}
      choices={[
        { value: "", label: t("todayHome.settings.noEdition") },
        ...choices.map((time) => ({
          value: time,
          label: format.date(`2024-01-01T${time}Z`, { timeStyle: "short", timeZone: "UTC" }),
        })),
      ]}
    />
  );
}
