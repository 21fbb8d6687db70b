/*
 * Tells the reader in four languages that a view can't be shown.
 */
import { defineMessages } from "./define.ts";

export const jsonRenderMessages = defineMessages({
  "jsonRender.unavailable": [
    "无法显示此视图。",
    "This view can't be shown.",
    "このビューは表示できません。",
    "이 보기를 표시할 수 없습니다.",
  ],
});
