/*
 * Maps the reminder calls of the workspace bridge and the "reminders" change signal onto the port
 * that the home page uses, memoized so that subscribers keep one object until the workspace bridge
 * settings change.
 */
import type { TodayReminderSource } from "@corvane/product-ui/todayHome/types.ts";
import { useMemo } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { onTodayChange } from "../signals.ts";

export function useReminderSource(): TodayReminderSource {
  const { productSettings } = useWorkspaceBridge();
  return useMemo(
    () => ({
      list: productSettings.listTodayReminders,
      create: productSettings.createTodayReminder,
      update: productSettings.updateTodayReminder,
      remove: productSettings.deleteTodayReminder,
      onChanged: onTodayChange("reminders"),
    }),
    [productSettings],
  );
}
