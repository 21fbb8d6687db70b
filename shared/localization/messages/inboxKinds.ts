/*
 * Names the kinds of inbox notification and reports how marking as read or archiving ended.
 * Successes have texts of their own, while one failure text serves for updates in general and
 * names no operation.
 */
import { defineMessages } from "./define.ts";

/**
 * The kind suffixes are lower case with underscores, as work_message shows, unlike the camel case
 * of the other keys. The archive texts differ by what was archived: selected, read or finished
 * tasks' notifications; archiveSuccess names no such group.
 */
export const inboxKindsMessages = defineMessages({
  "inbox.kind.mention": ["提及", "Mention", "メンション", "멘션"],
  "inbox.kind.assignment": ["指派", "Assignment", "割り当て", "배정"],
  "inbox.kind.subscription": ["订阅", "Subscription", "購読", "구독"],
  "inbox.kind.invitation": ["邀请", "Invitation", "招待", "초대"],
  "inbox.kind.execution": ["执行", "Execution", "実行", "실행"],
  "inbox.kind.integration": ["集成", "Integration", "連携", "연동"],
  "inbox.kind.work_message": ["消息", "Message", "メッセージ", "메시지"],
  "inbox.markReadSuccess": ["已标为已读", "Marked as read", "既読にしました", "읽음으로 표시했습니다"],
  "inbox.markAllReadSuccess": [
    "已全部标为已读",
    "All marked as read",
    "すべて既読にしました",
    "모두 읽음으로 표시했습니다",
  ],
  "inbox.archiveSuccess": [
    "通知已归档",
    "Notifications archived",
    "通知をアーカイブしました",
    "알림을 보관했습니다",
  ],
  "inbox.archiveSelectedSuccess": [
    "所选通知已归档",
    "Selected notifications archived",
    "選択した通知をアーカイブしました",
    "선택한 알림을 보관했습니다",
  ],
  "inbox.archiveReadSuccess": [
    "已读通知已归档",
    "Read notifications archived",
    "既読の通知をアーカイブしました",
    "읽은 알림을 보관했습니다",
  ],
  "inbox.archiveCompletedSuccess": [
    "已完成任务的通知已归档",
    "Notifications of finished tasks archived",
    "完了したタスクの通知をアーカイブしました",
    "완료된 작업의 알림을 보관했습니다",
  ],
  "inbox.operationFailed": [
    "无法更新通知，请重试。",
    "The notifications could not be updated. Try again.",
    "通知を更新できませんでした。もう一度お試しください。",
    "알림을 업데이트하지 못했습니다. 다시 시도하세요.",
  ],
});
