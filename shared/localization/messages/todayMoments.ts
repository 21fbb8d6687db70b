import { defineMessages } from "./define.ts";

export const todayMomentsMessages = defineMessages({
  "todayMoments.title": ["今日时刻", "Moments", "今日のモーメント", "오늘의 순간"],
});
