/*
 * Gives the label for opening a link, in four languages.
 */
import { defineMessages } from "./define.ts";

export const orchestrationResultMessages = defineMessages({
  "orchestration.result.openLink": ["打开链接", "Open link", "リンクを開く", "링크 열기"],
});
