/*
 * Lists reminders in groups by time and lets one at a time be added or edited in place. The pages
 * loaded so far are grouped against the current time, and each group becomes a timeline with a
 * heading. One piece of state says what is being edited: a new reminder has its form above the
 * list, an existing one has it inside its row. Opening a form first goes through the page part's
 * leave step, and closing it just clears that state.
 */
import type { TodayReminder, TodayReminderPage } from "@corvane/client-sdk/todayHome/reminders.ts";
import AlarmClock from "lucide-react/icons/alarm-clock";
import Plus from "lucide-react/icons/plus";
import Repeat from "lucide-react/icons/repeat";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { TimeLine, type TimeLineEntry } from "../../components/lists/TimeLine.tsx";
import { zoneLabel } from "../../components/forms/timeZoneChoices.ts";
import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
import { useNow } from "../../components/text/useNow.ts";
import { useCursorQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { DocumentTabContext, useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { usePagePart } from "../../shell/tabs/usePagePart.ts";
import { useTodayHome } from "../context.ts";
import { REMINDERS_KEY } from "../keys.ts";
import { todayReminderScheduleSummary } from "@corvane/client-sdk/todayHome/reminderText.ts";
import { groupReminders, type EditedReminder, type ReminderGroups } from "../reminders/reminderDraft.ts";
import { ReminderForm } from "../reminders/ReminderForm.tsx";
import { PanelHeading } from "../today/PanelHeading.tsx";
import type { TodayReminderSource } from "../types.ts";

/**
 * Sent with each request and used again to tell whether another page follows, so the two must stay
 * the same number.
 */
const PAGE_SIZE = 100;
const MINUTE_MS = 60_000;
/**
 * Takes the place of a reminder's id while a new one is written.
 */
const NEW = "new";

function Reminders({ source }: { readonly source: TodayReminderSource }) {
  const t = useTranslate();
  const locale = useLocale();
  const format = useFormat();
  // The groups are worked out from this time, so a row can change group without a reload.
  const now = useNow(MINUTE_MS);
  // Holds one reminder at most, so opening another row closes the form in the first.
  const [edited, setEdited] = useState<EditedReminder>();
  const close = () => setEdited(undefined);
  const { part, leave } = usePagePart();
  // The next edit is set in the callback of leave and not at the click itself, so what is open can
  // be left first.
  const open = (next: EditedReminder) => void leave(() => setEdited(next));
  const reminders = useCursorQuery({
    key: [...REMINDERS_KEY, "all"],
    enabled: useDocumentTabVisible(),
    invalidateOn: [source.onChanged],
    async load(page: number = 1) {
      const { items, total }: TodayReminderPage = await source.list(page, PAGE_SIZE);
      // Pages count from 1. With 250 reminders, 1 × 100 and 2 × 100 are below the total and lead
      // to pages 2 and 3; 3 × 100 isn't, and the loading ends there.
      return { items, nextCursor: page * PAGE_SIZE < total ? page + 1 : undefined };
    },
  });

  // Today needs just the time of day, and later the date too. The other groups, and a reminder
  // without a next time, get the summary of their schedule.
  function timeOf(reminder: TodayReminder, group: keyof ReminderGroups): string {
    const { nextFireAt } = reminder;
    if (group === "today" && nextFireAt) return format.time(nextFireAt);
    if (group === "later" && nextFireAt)
      return format.date(nextFireAt, { month: "short", day: "numeric", hour: "2-digit", minute: "2-digit" });
    return todayReminderScheduleSummary(reminder, locale, t);
  }
  // A recurring reminder of today says how it recurs, since its time doesn't tell. One that fires
  // once has no note there.
  function noteOf({ recurrence, timeZone }: TodayReminder, group: keyof ReminderGroups) {
    if (group === "today" && recurrence !== "ONCE")
      return (
        <span className="flex items-center gap-1">
          {decorativeIcon(Repeat)}
          {t(`todayHome.reminders.recurrence.${recurrence}`)}
        </span>
      );
    // Times of day are those of the reminder's own zone.
    const isElsewhere = group !== "today" && group !== "later" && timeZone !== localTimeZone();
    // A repeating reminder kept in Asia/Tokyo names its zone to someone in Europe/Berlin, and
    // names none to someone in Tokyo.
    return isElsewhere ? zoneLabel(locale, timeZone) : undefined;
  }
  // Takes the group first, so that the result can be mapped over that group's reminders. The row
  // being edited gets the form as its content.
  const toEntry =
    (group: keyof ReminderGroups) =>
    (reminder: TodayReminder): TimeLineEntry => ({
      id: reminder.id,
      time: timeOf(reminder, group),
      title: reminder.title,
      // The group is kept with the id, because the grouping is given the edited reminder too.
      onOpen: () => open({ id: reminder.id, group }),
      note: noteOf(reminder, group),
      ...(edited?.id === reminder.id && {
        content: <ReminderForm source={source} reminder={reminder} onClose={close} />,
      }),
    });

  const add = (
    <Button
      icon={Plus}
      tone={reminders.data?.length === 0 ? "primary" : "secondary"}
      onClick={() => open({ id: NEW })}
    >
      {t("todayHome.reminders.add")}
    </Button>
  );
  // While a new reminder is written, the button for adding is left out of both the first heading
  // and the empty state.
  const isAdding = edited?.id === NEW;
  const form = isAdding && (
    <div className="mb-4 rounded-lg border border-line px-3 py-2">
      <ReminderForm source={source} onClose={close} />
    </div>
  );
  return (
    <DocumentTabContext value={part}>
      {form}
      <AsyncView
        query={reminders}
        errors={{ fallback: "todayHome.reminders.loadFailed" }}
        empty={
          isAdding ? (
            <></>
          ) : (
            <EmptyState
              icon={AlarmClock}
              title={t("todayHome.reminders.empty")}
              description={t("todayHome.reminders.emptyHint")}
              action={add}
            />
          )
        }
      >
        {(items) => {
          const groups = groupReminders(items, now, edited);
          // The order is fixed and empty groups drop out before the index is counted. So the
          // button for adding sits in the first group shown, such as "repeating" when today and
          // later have nothing.
          const shown = (["today", "later", "repeating", "past"] as const).filter(
            (name) => groups[name].length > 0,
          );
          return (
            <div className="grid gap-6">
              {shown.map((name, index) => (
                <section key={name} aria-labelledby={`reminders-${name}`}>
                  <PanelHeading id={`reminders-${name}`} title={t(`todayHome.reminders.${name}`)}>
                    {index === 0 && !isAdding && add}
                  </PanelHeading>
                  <TimeLine wide hasNext={name === "today"} entries={groups[name].map(toEntry(name))} />
                </section>
              ))}
            </div>
          );
        }}
      </AsyncView>
      <LoadMore query={reminders} />
    </DocumentTabContext>
  );
}

/** The member's reminders: today, later and repeating. Each is edited in its row. */
export function RemindersSection() {
  // The list is a component of its own, so its hooks run with a source that is there.
  const { reminderSource } = useTodayHome();
  return (
    reminderSource && (
      <div className="w-full max-w-160 pt-3 pb-10">
        <Reminders source={reminderSource} />
      </div>
    )
  );
}
