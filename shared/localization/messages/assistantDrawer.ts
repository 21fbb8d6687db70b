import { defineMessages } from "./define.ts";

export const assistantDrawerMessages = defineMessages({
  "assistantDrawer.ownerNotice.hiddenSummary": [
    "助理有一条通知，请打开查看。",
    "Your assistant has a notice for you.",
    "アシスタントからお知らせがあります。",
    "어시스턴트의 알림이 있습니다.",
  ],
});
