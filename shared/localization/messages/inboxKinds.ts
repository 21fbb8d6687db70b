import { defineMessages } from "./define.ts";

export const inboxKindsMessages = defineMessages({
  "inbox.kind.mention": ["提及", "Mention", "メンション", "멘션"],
  "inbox.kind.assignment": ["指派", "Assignment", "割り当て", "배정"],
  "inbox.kind.subscription": ["订阅", "Subscription", "購読", "구독"],
  "inbox.kind.invitation": ["邀请", "Invitation", "招待", "초대"],
  "inbox.kind.execution": ["执行", "Execution", "実行", "실행"],
  "inbox.kind.integration": ["集成", "Integration", "連携", "연동"],
  "inbox.kind.work_message": ["消息", "Message", "メッセージ", "메시지"],
});
