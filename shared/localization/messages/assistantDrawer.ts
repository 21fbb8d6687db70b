import { defineMessages, OPERATION_FAILED } from "./define.ts";

/**
 * `recent.failed` uses the shared `OPERATION_FAILED`, so its wording changes in `define.ts`
 * together with its other uses. The deletion text promises that history goes from this computer
 * only and that others keep the messages; it has to change if deletion ever reaches further.
 * `backUnread` needs no plural branches: "unread" reads the same after 1 and 5, and the Korean
 * number stands last, without a particle. In `deleteTitle` the Korean 의 has a single form, so it
 * needs no fitting to the name.
 */
export const assistantDrawerMessages = defineMessages({
  "assistantDrawer.draft.image": ["[图片]", "[Picture]", "[画像]", "[사진]"],
  "assistantDrawer.draft.video": ["[视频]", "[Video]", "[動画]", "[동영상]"],
  "assistantDrawer.suggestion.action": ["建议回复", "Suggest a reply", "返信を提案", "답장 제안"],
  "assistantDrawer.suggestion.none": [
    "现在没有需要回复的内容",
    "Nothing needs to be said right now",
    "今は返信の必要はありません",
    "지금은 답할 내용이 없습니다",
  ],
  "assistantDrawer.suggestion.failed": [
    "无法生成建议回复",
    "No reply could be suggested",
    "返信を提案できませんでした",
    "답장을 제안할 수 없습니다",
  ],
  "assistantDrawer.title": ["消息", "Messages", "メッセージ", "메시지"],
  "assistantDrawer.search": [
    "搜索聊天、消息和人",
    "Search chats, messages and people",
    "チャット、メッセージ、人を検索",
    "채팅, 메시지, 사람 검색",
  ],
  "assistantDrawer.people": ["发起聊天", "Start a chat", "チャットを始める", "채팅 시작"],
  "assistantDrawer.expand": [
    "在消息页中打开",
    "Open on the messages page",
    "メッセージページで開く",
    "메시지 페이지에서 열기",
  ],
  "assistantDrawer.backUnread": [
    "返回，其他聊天有 {count} 条未读",
    "Back, {count} unread elsewhere",
    "戻る、ほかに未読 {count} 件",
    "뒤로, 다른 채팅의 읽지 않은 메시지: {count}",
  ],
  "assistantDrawer.recent.emptyHint": [
    "搜索姓名即可开始聊天。",
    "Search for a name to start one.",
    "名前を検索して始めましょう。",
    "이름을 검색해 시작하세요.",
  ],
  "assistantDrawer.recent.hide": [
    "不显示此聊天",
    "Hide until something new comes",
    "新着まで非表示",
    "새 메시지가 올 때까지 숨기기",
  ],
  "assistantDrawer.recent.delete": ["删除聊天记录", "Delete history", "履歴を削除", "채팅 기록 삭제"],
  "assistantDrawer.recent.deleteTitle": [
    "删除“{name}”的聊天记录？",
    "Delete the history of “{name}”?",
    "「{name}」の履歴を削除しますか？",
    "“{name}”의 채팅 기록을 삭제할까요?",
  ],
  "assistantDrawer.recent.deleteDescription": [
    "只从这台电脑上移除，其他人仍能看到这些消息。",
    "It goes from this computer only. Others keep the messages.",
    "このコンピューターからのみ削除されます。ほかの人には残ります。",
    "이 컴퓨터에서만 삭제되며 다른 사람에게는 남아 있습니다.",
  ],
  "assistantDrawer.recent.deleted": [
    "聊天记录已删除",
    "History deleted",
    "履歴を削除しました",
    "채팅 기록을 삭제했습니다",
  ],
  "assistantDrawer.recent.failed": OPERATION_FAILED,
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
