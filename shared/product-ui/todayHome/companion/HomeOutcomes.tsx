import {
  todayReminderDeletionReceipt,
  todayReminderReceipt,
  todaySettingReceipt,
  type TodayReminderReceipt,
  type TodaySettingReceipt,
} from "@corvane/client-sdk/todayHome/agentTools/receipts.ts";
import type { TodayReminder } from "@corvane/client-sdk/todayHome/reminders.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";
import BellOff from "lucide-react/icons/bell-off";
import BellRing from "lucide-react/icons/bell-ring";
import Bookmark from "lucide-react/icons/bookmark";
import Newspaper from "lucide-react/icons/newspaper";
import { useState, type ReactNode } from "react";
import { DoneRow } from "../../components/lists/DoneRow.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { OutcomeContext } from "../../transcript/Turn.tsx";
import { useTodayHome } from "../context.ts";
import { REMINDERS_KEY, SCHEDULE_KEY } from "../keys.ts";
import { reminderMutationOf, todayReminderScheduleSummary } from "../reminderText.ts";
import { useReminders } from "../useReminders.ts";

/** A change that can be taken back once. */
function useUndo(perform: () => Promise<unknown>) {
  const [undone, setUndone] = useState(false);
  const undo = useMutation(perform, {
    invalidates: [REMINDERS_KEY, SCHEDULE_KEY],
    errors: { fallback: "todayHome.done.failed" },
    onSuccess: () => setUndone(true),
  });
  return { undone, undo };
}

function ReminderRow({ receipt: { reminder, outcome } }: { readonly receipt: TodayReminderReceipt }) {
  const t = useTranslate();
  const locale = useLocale();
  const { reminderSource } = useTodayHome();
  const reminders = useReminders().data?.items;
  const { undone, undo } = useUndo(async () => reminderSource?.remove(reminder.id, reminder.version));
  // One that was changed since is no longer what was made here.
  const isThere = reminders?.some(({ id, version }) => id === reminder.id && version === reminder.version);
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

function DeletedReminderRow({ reminder }: { readonly reminder: TodayReminder }) {
  const t = useTranslate();
  const { reminderSource } = useTodayHome();
  const { undone, undo } = useUndo(async () => reminderSource?.create(reminderMutationOf(reminder)));
  return (
    <DoneRow
      icon={BellOff}
      note={undone ? t("todayHome.done.undone") : undefined}
      action={{ label: t("todayHome.done.restore"), onPress: undo.mutate, busy: undo.isPending }}
    >
      {t("todayHome.done.reminderDeleted", { title: reminder.title })}
    </DoneRow>
  );
}

function SettingRow({ receipt }: { readonly receipt: TodaySettingReceipt }) {
  const t = useTranslate();
  const { onRestoreSetting } = useTodayHome();
  const { undone, undo } = useUndo(() => onRestoreSetting(receipt));
  return (
    <DoneRow
      icon={Newspaper}
      note={undone ? t("todayHome.done.undone") : undefined}
      // Only the companion hides cards and brings them back.
      action={
        receipt.setting === "cards"
          ? undefined
          : { label: t("todayHome.done.undo"), onPress: undo.mutate, busy: undo.isPending }
      }
    >
      {t(`todayHome.done.${receipt.setting}`)}
    </DoneRow>
  );
}

function MemoryRow({ content }: { readonly content: string }) {
  const t = useTranslate();
  const { memorySource, onForgetMemory } = useTodayHome();
  const fact = memorySource?.facts.find((each) => each.content === content);
  const { undone, undo } = useUndo(async () => fact && onForgetMemory(fact.id));
  return (
    <DoneRow
      icon={Bookmark}
      note={undone ? t("todayHome.done.undone") : undefined}
      action={fact && { label: t("todayHome.done.forget"), onPress: undo.mutate, busy: undo.isPending }}
    >
      {t("todayHome.done.remembered", { text: content })}
    </DoneRow>
  );
}

function rememberedContent({ name = "", status, input }: WorkbenchToolCall): string | undefined {
  if (status !== "completed" || !name.endsWith("memory_save") || !isRecord(input)) return undefined;
  const { content } = input;
  return isString(content) ? content.trim() : undefined;
}

function renderOutcome(call: WorkbenchToolCall): ReactNode {
  const reminder = todayReminderReceipt(call);
  if (reminder) return <ReminderRow receipt={reminder} />;
  const deleted = todayReminderDeletionReceipt(call);
  if (deleted) return <DeletedReminderRow reminder={deleted.reminder} />;
  const setting = todaySettingReceipt(call);
  if (setting) return <SettingRow receipt={setting} />;
  const content = rememberedContent(call);
  return content && <MemoryRow content={content} />;
}

/** What the companion did or learned is a row in its answer, which the member can take back. */
export const HomeOutcomes = ({ children }: { readonly children: ReactNode }) => (
  <OutcomeContext value={renderOutcome}>{children}</OutcomeContext>
);
