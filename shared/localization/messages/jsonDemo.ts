/*
 * Gives the close control its label in four languages.
 */
import { defineMessages } from "./define.ts";

export const jsonDemoMessages = defineMessages({
  "jsonDemo.close": ["关闭", "Close", "閉じる", "닫기"],
});
