/*
 * Provides one general failure text in Chinese, English, Japanese and Korean.
 */
import { defineMessages } from "./define.ts";

export const settingsUnifiedTodosMessages = defineMessages({
  "settings.unifiedTodos.noticeFailed": [
    "没有成功，请稍后重试",
    "That didn't work. Try again later",
    "できませんでした。後でもう一度お試しください",
    "실패했습니다. 나중에 다시 시도하세요",
  ],
});
