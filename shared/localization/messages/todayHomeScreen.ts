/*
 * Names the parts of the home page a user can go to or set up, in Chinese, English, Japanese and
 * Korean.
 */
import { defineMessages } from "./define.ts";

export const todayHomeScreenMessages = defineMessages({
  "todayHome.briefsTab": ["今天", "Today", "今日", "오늘"],
  "todayHome.settings": ["首页设置", "Home settings", "ホームの設定", "홈 설정"],
  "todayHome.memory": ["记忆", "Memory", "記憶", "기억"],
  "todayHome.partner": ["伙伴", "Companion", "パートナー", "파트너"],
  "todayHome.sections": ["首页栏目", "Sections of the home page", "ホームのセクション", "홈 섹션"],
});
