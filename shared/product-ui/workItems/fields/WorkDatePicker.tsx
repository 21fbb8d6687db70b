/*
 * Lets the user pick a day, either from shortcuts or by typing a date. A draft exists only while
 * the popover is open, and the same state also says whether it is open. Shortcuts, Enter, Save and
 * Clear all go through one function, which closes the popover and reports the day as text. Days
 * are built and read in local time throughout, so the date shown is the one that was picked.
 */
import CalendarDays from "lucide-react/icons/calendar-days";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { FieldButton, type FieldVariant } from "./pickers.tsx";

interface WorkDatePickerProps {
  readonly label: string;
  readonly value: string | undefined;
  readonly disabled?: boolean;
  readonly variant?: FieldVariant;
  /** A button in place of the one that shows the value. */
  readonly trigger?: ReactNode;
  /** A day, or the empty string for none. */
  readonly onChange: (day: string) => void;
}

/** The usual days in local time; next week starts on Monday, which on a Sunday is tomorrow. */
function usualDays() {
  const now = new Date();
  // The Date constructor carries overflow into the next month, so 31 January plus one day gives 1
  // February. Adding calendar days also avoids errors on days that don't last 24 hours.
  const dayIn = (days: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);
  const days = { today: dayIn(0), tomorrow: dayIn(1) };
  // From a Monday this is 7 days ahead, from a Saturday 2. Sunday counts as 0 and would give 8, a
  // week too far, so it gets no such entry.
  return now.getDay() === 0 ? days : { ...days, nextWeek: dayIn(8 - now.getDay()) };
}

/**
 * Reads the local parts, because toISOString converts to UTC and could name the day before or
 * after. Months count from 0, hence the 1: 5 March 2025 becomes "2025-03-05".
 */
const toDay = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");

/** The usual days take one click. The field saves on request only, since it reports every half-typed year. */
export function WorkDatePicker({ label, value, disabled, variant, trigger, onChange }: WorkDatePickerProps) {
  const [t, format] = [useTranslate(), useFormat()];
  // Undefined means closed. The empty string means open without a date, so test against undefined
  // and not for truth.
  const [day, setDay] = useState<string>();
  // Drops a time if there is one, leaving the form that a date input takes.
  const current = value?.slice(0, 10) ?? "";
  // With a time but no zone the text is read as local midnight. A bare date would be read as UTC
  // and show the day before in zones west of it.
  const text = value ? format.date(new Date(`${current}T00:00`)) : t("work.detail.noDate");
  // Called without a day it clears the value. An unchanged day is not reported, except with a
  // custom trigger, where every choice counts, even one equal to the value.
  function save(next = "") {
    setDay(undefined);
    if (next !== current || trigger) onChange(next);
  }
  // Opening starts the draft from the saved day, and closing without saving throws it away.
  return (
    <Popover modal open={day !== undefined} onOpenChange={(open) => setDay(open ? current : undefined)}>
      <PopoverTrigger disabled={disabled}>
        {trigger ?? (
          <FieldButton
            variant={variant}
            aria-label={`${label}: ${text}`}
            className={value ? undefined : "text-muted"}
          >
            <CalendarDays aria-hidden="true" className="size-4 shrink-0 text-muted" />
            <span className="truncate">{value || variant !== "pill" ? text : label}</span>
          </FieldButton>
        )}
      </PopoverTrigger>
      <PopoverContent aria-label={label} className="grid w-56 gap-2">
        <div className="-mx-1 grid">
          {Object.entries(usualDays()).map(([name, date]) => (
            <Button
              key={name}
              size="compact"
              tone="ghost"
              className="justify-start font-normal"
              onClick={() => save(toDay(date))}
            >
              <span className="grow text-left">{t(`workItems.date.${name as "today"}`)}</span>
              <span className="text-muted">
                {format.date(date, { year: undefined, month: "short", day: "numeric" })}
              </span>
            </Button>
          ))}
        </div>
        <Input
          type="date"
          max="9999-12-31"
          aria-label={label}
          value={day ?? ""}
          onValueChange={setDay}
          onEnter={() => day && save(day)}
        />
        <div className="flex justify-end gap-2">
          <Button size="compact" tone="ghost" disabled={!value && !trigger} onClick={() => save()}>
            {t("common.clear")}
          </Button>
          <Button size="compact" tone="primary" disabled={!day} onClick={() => save(day)}>
            {t("common.save")}
          </Button>
        </div>
      </PopoverContent>
    </Popover>
  );
}
