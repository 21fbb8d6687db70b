import { defineMessages } from "./define.ts";

export const assistantDrawerMessages = defineMessages({
  "assistantDrawer.ownerNotice.hiddenSummary": [
    "助理有一条通知，请打开查看。",
    "Your assistant has a notice for you.",
    "アシスタントからお知らせがあります。",
    "어시스턴트의 알림이 있습니다.",
  ],
  "assistantDrawer.recent.preferenceUpdated": [
    "消息设置已更新",
    "Message settings updated",
    "メッセージ設定を更新しました",
    "메시지 설정을 업데이트했습니다",
  ],
  "assistantDrawer.recent.preferenceUpdateFailed": [
    "无法更新消息设置",
    "The message settings couldn't be updated",
    "メッセージ設定を更新できませんでした",
    "메시지 설정을 업데이트할 수 없습니다",
  ],
});
