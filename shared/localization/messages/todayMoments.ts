/*
 * Titles the moments and words the notification of a new one, which names no content and asks the
 * user to open it.
 */
import { defineMessages } from "./define.ts";

export const todayMomentsMessages = defineMessages({
  "todayMoments.title": ["今日时刻", "Moments", "今日のモーメント", "오늘의 순간"],
  "todayMoments.notificationTitle": [
    "伙伴发布了新时刻",
    "New moment from your companion",
    "パートナーの新しいモーメント",
    "파트너의 새로운 순간",
  ],
  "todayMoments.notificationBody": [
    "点击查看你的工作有什么新进展",
    "Open it to see what is new in your work",
    "クリックして仕事の新しい動きを確認できます",
    "클릭하여 업무의 새로운 소식을 확인하세요",
  ],
});
