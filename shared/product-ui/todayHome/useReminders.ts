/*
 * Queries the first hundred reminders under one fixed key, only while the document tab is visible
 * and a reminder source exists, and passes on the source's change signal so that the result can be
 * invalidated.
 */
import type { TodayReminderPage } from "@corvane/client-sdk/todayHome/reminders.ts";
import { useQuery, type Query } from "../data/useQuery.ts";
import { useDocumentTabVisible } from "../shell/tabs/documentTab.ts";
import { useTodayHome } from "./context.ts";
import { REMINDERS_KEY } from "./keys.ts";
import type { TodayReminderSource } from "./types.ts";

const PAGE_SIZE = 100;

/** The member's next reminders, for every part of the page that shows some. */
export const useReminders = () => useRemindersOf(useTodayHome().reminderSource);

export function useRemindersOf(
  reminderSource: TodayReminderSource | undefined,
): Query<TodayReminderPage | undefined> {
  const visible = useDocumentTabVisible();
  return useQuery({
    key: REMINDERS_KEY,
    enabled: visible && reminderSource !== undefined,
    invalidateOn: reminderSource && [reminderSource.onChanged],
    // The optional call satisfies the type: without a source `enabled` is already false.
    load: async () => reminderSource?.list(1, PAGE_SIZE),
  });
}
