/*
 * Turns the tool calls of an agent into rows that say what was changed on the home page and offer
 * to take it back. HomeOutcomes hands a render function to the transcript through a context; for
 * each call it looks for a receipt and picks the matching row. The reminder rows compare their
 * receipt with the current list of reminders before they offer a button, as the transcript may be
 * older than that list. Every undo goes through useUndo, which refreshes reminders, schedule and
 * brief.
 */
import {
  todayReminderDeletionReceipt,
  todayReminderReceipt,
  todaySettingReceipt,
  type TodayReminderReceipt,
  type TodaySettingReceipt,
} from "@corvane/client-sdk/todayHome/agentTools/receipts.ts";
import { reminderKey } from "@corvane/client-sdk/todayHome/agentTools/reminderTime.ts";
import type { TodayReminder } from "@corvane/client-sdk/todayHome/reminders.ts";
import type { WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";
import BellOff from "lucide-react/icons/bell-off";
import BellRing from "lucide-react/icons/bell-ring";
import Newspaper from "lucide-react/icons/newspaper";
import { useCallback, useState, type ReactNode } from "react";
import { DoneRow } from "../../components/lists/DoneRow.tsx";
import { useNow } from "../../components/text/useNow.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { OutcomeContext } from "../../transcript/Turn.tsx";
import { BRIEF_KEY, REMINDERS_KEY, SCHEDULE_KEY } from "../keys.ts";
import {
  reminderMutationOf,
  todayReminderScheduleSummary,
} from "@corvane/client-sdk/todayHome/reminderText.ts";
import type { TodayReminderSource } from "../types.ts";
import { useRemindersOf } from "../useReminders.ts";
import { MemoryChanges, type MemoryChangeSource } from "./MemoryChanges.tsx";

const MINUTE_MS = 60_000;

/** Takes back what agents have changed on the home page, wherever their conversation is held. */
export interface HomeOutcomeSource {
  readonly reminders: TodayReminderSource;
  readonly restoreSetting: (receipt: TodaySettingReceipt) => Promise<unknown>;
  readonly memory: MemoryChangeSource;
}

interface RowProps<Receipt> {
  readonly source: HomeOutcomeSource;
  readonly receipt: Receipt;
}

/** A change that can be taken back once. */
function useUndo(perform: () => Promise<unknown>) {
  // Lasts only as long as the row is mounted. After a reload the note is gone, and the reminder
  // rows rely on the current list alone.
  const [undone, setUndone] = useState(false);
  const undo = useMutation(perform, {
    invalidates: [REMINDERS_KEY, SCHEDULE_KEY, BRIEF_KEY],
    errors: { fallback: "todayHome.done.failed" },
    // A failed attempt doesn't get here, so the row doesn't claim to be undone.
    onSuccess: () => setUndone(true),
  });
  return { undone, undo };
}

function ReminderRow({
  source: { reminders },
  receipt: { reminder, outcome, before },
}: RowProps<TodayReminderReceipt>) {
  const t = useTranslate();
  const locale = useLocale();
  // Undefined until the list is read, and then there is no undo button yet.
  const current = useRemindersOf(reminders).data?.items;
  const { id, version } = reminder;
  // With an earlier state, undo writes that state back; without one it removes the reminder. Both
  // calls name the version from the receipt, the same one that the button depends on.
  const { undone, undo } = useUndo(() =>
    before ? reminders.update(id, version, reminderMutationOf(before)) : reminders.remove(id, version),
  );
  // One that was changed since is no longer what was made here.
  const isThere = current?.some((each) => each.id === id && each.version === version);
  return (
    <DoneRow
      icon={BellRing}
      note={undone ? t("todayHome.done.undone") : undefined}
      action={
        isThere && outcome === "saved"
          ? { label: t("todayHome.done.undo"), onPress: undo.mutate, busy: undo.isPending }
          : undefined
      }
    >
      {todayReminderScheduleSummary(reminder, locale, t)} · {reminder.title}
    </DoneRow>
  );
}

function DeletedReminderRow({
  source: { reminders },
  receipt: { reminder },
}: RowProps<{ readonly reminder: TodayReminder }>) {
  const t = useTranslate();
  // Renders the row again as time passes, so the restore button goes away within about a minute
  // once a single reminder's time is over.
  const now = useNow(MINUTE_MS);
  const current = useRemindersOf(reminders).data?.items;
  const { undone, undo } = useUndo(() => reminders.create(reminderMutationOf(reminder)));
  const { recurrence, nextFireAt = "" } = reminder;
  // The negated comparison also covers a missing time: an empty text parses to NaN, NaN is never
  // greater than now, and so the reminder counts as over. Recurring reminders are never over.
  const isOver = recurrence === "ONCE" && !(Date.parse(nextFireAt) > now);
  // It may have been restored before this page was opened, or on another desktop.
  const isMissing = current?.every((each) => !each.nextFireAt || reminderKey(each) !== reminderKey(reminder));
  // An empty list counts as missing, so the button shows; a list that isn't read yet doesn't.
  // Entries without a next time are passed over in the comparison, so they don't stand in the way
  // of restoring.
  return (
    <DoneRow
      icon={BellOff}
      note={undone ? t("todayHome.done.undone") : undefined}
      action={
        isMissing && !isOver
          ? { label: t("todayHome.done.restore"), onPress: undo.mutate, busy: undo.isPending }
          : undefined
      }
    >
      {t("todayHome.done.reminderDeleted", { title: reminder.title })}
    </DoneRow>
  );
}

function SettingRow({ source, receipt }: RowProps<TodaySettingReceipt>) {
  const t = useTranslate();
  // The whole receipt goes back to the source, which has to find in it what to restore.
  const { undone, undo } = useUndo(() => source.restoreSetting(receipt));
  return (
    <DoneRow
      icon={Newspaper}
      note={undone ? t("todayHome.done.undone") : undefined}
      action={{ label: t("todayHome.done.undo"), onPress: undo.mutate, busy: undo.isPending }}
    >
      {t(`todayHome.done.${receipt.setting}`)}
    </DoneRow>
  );
}

/**
 * Tries the receipts in turn, and the first that fits decides, so a call gets one row at most. A
 * call without a receipt gives nothing to render.
 */
function renderOutcome(source: HomeOutcomeSource, call: WorkbenchToolCall): ReactNode {
  const reminder = todayReminderReceipt(call);
  if (reminder) return <ReminderRow source={source} receipt={reminder} />;
  const deleted = todayReminderDeletionReceipt(call);
  if (deleted) return <DeletedReminderRow source={source} receipt={deleted} />;
  const setting = todaySettingReceipt(call);
  return setting && <SettingRow source={source} receipt={setting} />;
}

interface HomeOutcomesProps {
  /** Keep it stable. */
  readonly source: HomeOutcomeSource;
  readonly children: ReactNode;
}

/** What an agent did on the home page, or learned, is a row in its answer, which the member can take back. */
export function HomeOutcomes({ source, children }: HomeOutcomesProps) {
  // The context value changes only with the source. A source built anew on each render would make
  // every consumer of the context render again.
  const render = useCallback((call: WorkbenchToolCall) => renderOutcome(source, call), [source]);
  return (
    <OutcomeContext value={render}>
      <MemoryChanges source={source.memory}>{children}</MemoryChanges>
    </OutcomeContext>
  );
}
