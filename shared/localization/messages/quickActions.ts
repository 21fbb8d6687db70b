import { defineMessages } from "./define.ts";

export const quickActionsMessages = defineMessages({
  "quickActions.searchTitle": ["搜索", "Search", "検索", "검색"],
});
