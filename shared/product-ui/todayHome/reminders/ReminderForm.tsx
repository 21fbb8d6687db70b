/*
 * Edits one reminder in its row, or makes a new one when none is given. The draft holds the fields
 * of every recurrence at once, and `mutationOfDraft` picks the fitting ones when saving. A new
 * reminder is created under a key that stays the same for unchanged content, while an existing one
 * goes through `useSharedEdit` and takes its version along. Saving and deleting share their
 * options, so success in either closes the form and an error appears below the fields.
 */
import type { TodayReminder, TodayReminderMutation } from "@corvane/client-sdk/todayHome/reminders.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import { useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { zoneLabel } from "../../components/forms/timeZoneChoices.ts";
import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
import { FormError } from "../../components/forms/FormError.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { REMINDERS_KEY } from "../keys.ts";
import type { TodayReminderSource } from "../types.ts";
import { mutationOfDraft, reminderDraft, type ReminderDraft } from "./reminderDraft.ts";

/**
 * Counts what is typed, including outer spaces that are trimmed on saving.
 */
const MAX_TITLE = 200;
/**
 * Any other error code ends in `fallback`. `as const` keeps the texts' keys as literals instead of
 * widening them to `string`.
 */
const ERRORS = {
  TODAY_REMINDER_TIME_PAST: "todayHome.reminders.timePast",
  TODAY_REMINDER_NOT_FOUND: "todayHome.reminders.gone",
  fallback: "todayHome.reminders.saveFailed",
} as const;

interface ReminderFormProps {
  readonly source: TodayReminderSource;
  /** A new one without it. */
  readonly reminder?: TodayReminder | undefined;
  /**
   * Called on cancel, on Escape and after a successful save or deletion.
   */
  readonly onClose: () => void;
}

/** A reminder in its row: what, how often and when. */
export function ReminderForm({ source, reminder, onClose }: ReminderFormProps) {
  const t = useTranslate();
  const locale = useLocale();
  const format = useFormat();
  // 1 January 2024 was a Monday.
  const weekDayName = (day: number) =>
    format.date(`2024-01-0${day}T00:00Z`, { weekday: "long", timeZone: "UTC" });
  // Fixed at opening, because the draft fills missing fields from the clock. A daily reminder has
  // no date of its own: at 22:59 it would be given today's, at 23:00 tomorrow's, and a clock read
  // anew could make that look like an edit.
  const [openedAt] = useState(Date.now);
  // The initializer runs once, so a reminder that is reloaded meanwhile doesn't overwrite what was
  // typed.
  const [draft, setDraft] = useState(() => reminderDraft(reminder, openedAt));
  // Where a label is a pair, its second part puts the value into words, so that day 3 reads as
  // Wednesday.
  const write = useSharedEdit(reminder, draft, {
    fieldsOf: (shown) => reminderDraft(shown, openedAt),
    reloads: [REMINDERS_KEY],
    labels: {
      title: t("todayHome.reminders.title"),
      recurrence: [
        t("todayHome.reminders.recurrence"),
        (recurrence) => t(`todayHome.reminders.recurrence.${recurrence}`),
      ],
      localTime: t("todayHome.reminders.time"),
      localDate: t("todayHome.reminders.date"),
      weekDay: [t("todayHome.reminders.weekDay"), weekDayName],
      timeZone: [t("todayHome.reminders.time"), (zone) => zoneLabel(locale, zone)],
    },
  });
  /** What is sent again unchanged, after an answer got lost, makes no second reminder. */
  const attempt = useRef({ content: "", key: "" });
  // Compares the mutation and not the draft: a space added after the title is trimmed away and
  // keeps the key, while another time gives a new one.
  function keyOf(value: TodayReminderMutation): string {
    const content = JSON.stringify(value);
    if (attempt.current.content !== content) attempt.current = { content, key: createUuidV7() };
    return attempt.current.key;
  }
  // Builds on the draft of this render, so fields that change together belong in one call; of two
  // calls before the next render only the second would last.
  const change = (fields: Partial<ReminderDraft>) => setDraft({ ...draft, ...fields });
  const options = {
    invalidates: [REMINDERS_KEY],
    errors: ERRORS,
    inlineError: true,
    onSuccess: onClose,
  };
  const save = useMutation(async () => {
    const value = mutationOfDraft(draft);
    // The version comes from the state that `write` hands over, not from the prop, with 0 when
    // there is none.
    return reminder
      ? write((fields, shown) => source.update(reminder.id, shown?.version ?? 0, mutationOfDraft(fields)))
      : source.create(value, keyOf(value));
  }, options);
  // Unlike saving, this sends the version of the reminder as it was passed in.
  const remove = useMutation(async () => reminder && source.remove(reminder.id, reminder.version), options);
  const confirmDeletion = useConfirmDeletion();
  async function startRemoval({ title: name }: TodayReminder): Promise<void> {
    if (await confirmDeletion(t("todayHome.reminders.deleteTitle", { name }))) remove.mutate();
  }
  const { title, recurrence, localTime, localDate, weekDay, timeZone } = draft;
  // Only a one-time reminder needs a date: a weekly one with an empty date can be saved, and a
  // title of mere spaces never can.
  const isComplete = title.trim() !== "" && localTime !== "" && (recurrence !== "ONCE" || localDate !== "");
  // Hiding the date or the weekday leaves its value in the draft, so switching the recurrence back
  // brings it up again. The zone is written out only where it differs from the local one.
  return (
    <form
      data-slot="reminder-form"
      className="grid gap-2 py-1"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Checked here besides the disabled button, so an incomplete draft isn't sent however the
        // submit came about.
        if (isComplete) save.mutate();
      }}
      onKeyDown={(event) => {
        // An Escape that a control inside has already handled must not close the form as well.
        if (event.key !== "Escape" || event.defaultPrevented) return;
        event.preventDefault();
        // Keeps the same key press from also closing something around the form.
        event.stopPropagation();
        onClose();
      }}
    >
      <Input
        readOnly={save.isPending}
        autoFocus
        value={title}
        maxLength={MAX_TITLE}
        aria-label={t("todayHome.reminders.title")}
        placeholder={t("todayHome.reminders.title")}
        onValueChange={(next) => change({ title: next })}
      />
      <div className="flex flex-wrap items-center gap-2">
        <Select
          className="w-28"
          aria-label={t("todayHome.reminders.recurrence")}
          value={recurrence}
          onValueChange={(next) => change({ recurrence: next })}
          choices={(["ONCE", "DAILY", "WEEKLY"] as const).map((value) => ({
            value,
            label: t(`todayHome.reminders.recurrence.${value}`),
          }))}
        />
        {recurrence === "ONCE" && (
          <Input
            readOnly={save.isPending}
            type="date"
            className="w-36"
            aria-label={t("todayHome.reminders.date")}
            value={localDate}
            onValueChange={(next) => change({ localDate: next })}
          />
        )}
        {recurrence === "WEEKLY" && (
          <Select
            className="w-28"
            aria-label={t("todayHome.reminders.weekDay")}
            value={String(weekDay)}
            onValueChange={(next) => change({ weekDay: Number(next) })}
            choices={[1, 2, 3, 4, 5, 6, 7].map((day) => ({
              value: String(day),
              label: weekDayName(day),
            }))}
          />
        )}
        <Input
          readOnly={save.isPending}
          type="time"
          aria-label={t("todayHome.reminders.time")}
          value={localTime}
          onValueChange={(next) => change({ localTime: next })}
        />
        {timeZone !== localTimeZone() && (
          <span className="text-sm text-muted">{zoneLabel(locale, timeZone)}</span>
        )}
        <span className="ml-auto flex gap-2">
          {reminder && (
            <Button
              tone="ghost"
              className="text-danger-ink"
              busy={remove.isPending}
              onClick={() => void startRemoval(reminder)}
            >
              {t("common.delete")}
            </Button>
          )}
          <Button onClick={onClose}>{t("common.cancel")}</Button>
          <Button type="submit" tone="primary" busy={save.isPending} disabled={!isComplete}>
            {t("common.save")}
          </Button>
        </span>
      </div>
      <FormError text={save.errorText ?? remove.errorText} />
    </form>
  );
}
