/*
 * Tells on which {date} a memory was updated, in four languages.
 */
import { defineMessages } from "./define.ts";

export const todayHomeSourcesMessages = defineMessages({
  "todayHome.sources.memoryUpdated": ["更新于 {date}", "Updated {date}", "{date}に更新", "{date} 업데이트"],
});
