/*
 * Labels reminders and the current day on the home page.
 */
import { defineMessages } from "./define.ts";

export const todayHomeTitlesMessages = defineMessages({
  "todayHome.remindersTab": ["提醒", "Reminders", "リマインダー", "리마인더"],
  "todayHome.today": ["今天", "Today", "今日", "오늘"],
});
