import { defineMessages } from "./define.ts";

/** The companion's chat window. */
export const companionChatMessages = defineMessages({
  "desktop.digitalCompanion.chatGreeting": [
    "我是{name}，有什么可以帮你？",
    "I'm {name}. What can I do for you?",
    "{name}です。何をお手伝いしましょうか？",
    "{name}입니다. 무엇을 도와드릴까요?",
  ],
  "desktop.digitalCompanion.chatEmptyHint": [
    "聊聊今天的事，交代一件小任务，或者说一句“记住……”。",
    "Talk over your day, hand me a small task, or say “remember that…”.",
    "今日のことを話したり、ちょっとした仕事を頼んだり、「覚えておいて…」と言ってみてください。",
    "오늘 일을 이야기하거나 작은 일을 맡기거나 “기억해 줘…”라고 말해 보세요.",
  ],
  "desktop.digitalCompanion.chatLoadFailed": [
    "暂时打不开对话",
    "The conversation can't be opened right now",
    "会話を開けません",
    "지금은 대화를 열 수 없습니다",
  ],
  "desktop.digitalCompanion.working": ["正在处理…", "Working on it…", "対応しています…", "처리하는 중…"],
  "desktop.digitalCompanion.messageTooLong": [
    "一条消息最多 20,000 字，更长的内容请作为文件添加",
    "A message can hold 20,000 characters. Add a longer text as a file.",
    "メッセージは20,000文字までです。長い文章はファイルとして追加してください。",
    "메시지는 20,000자까지입니다. 더 긴 글은 파일로 추가하세요",
  ],
  "desktop.digitalCompanion.newConversation": ["新对话", "New conversation", "新しい会話", "새 대화"],
  "desktop.digitalCompanion.newConversationFailed": [
    "没能开始新对话，请重试",
    "A new conversation couldn't be started. Try again.",
    "新しい会話を始められませんでした。もう一度お試しください。",
    "새 대화를 시작하지 못했습니다. 다시 시도하세요",
  ],
  "desktop.digitalCompanion.history": ["对话记录", "Past conversations", "これまでの会話", "지난 대화"],
  "desktop.digitalCompanion.historyDescription": [
    "选一段接着聊",
    "Pick one to carry on",
    "選んで続きを話せます",
    "골라서 이어가세요",
  ],
  "desktop.digitalCompanion.historyEmpty": [
    "还没有对话",
    "No conversations yet",
    "会話はまだありません",
    "아직 대화가 없습니다",
  ],
  "desktop.digitalCompanion.historyOpenFailed": [
    "没能打开这段对话，请重试",
    "This conversation couldn't be opened. Try again.",
    "この会話を開けませんでした。もう一度お試しください。",
    "이 대화를 열지 못했습니다. 다시 시도하세요",
  ],
  "desktop.digitalCompanion.showHistory": ["对话记录", "Past conversations", "これまでの会話", "지난 대화"],
  "desktop.digitalCompanion.archivedHistory": [
    "已归档的对话",
    "Archived conversations",
    "アーカイブした会話",
    "보관한 대화",
  ],
  "desktop.digitalCompanion.archivedHistoryDescription": [
    "点一段，把它放回对话记录",
    "Select one to put it back with the others",
    "選ぶと一覧に戻ります",
    "고르면 목록으로 돌아갑니다",
  ],
  "desktop.digitalCompanion.archivedHistoryEmpty": [
    "没有归档的对话",
    "No archived conversations",
    "アーカイブした会話はありません",
    "보관한 대화가 없습니다",
  ],
  "desktop.digitalCompanion.showArchivedHistory": ["已归档", "Archived", "アーカイブ", "보관함"],
  "desktop.digitalCompanion.archiveConversation": [
    "归档“{name}”",
    "Archive “{name}”",
    "「{name}」をアーカイブ",
    "“{name}” 보관",
  ],
  "desktop.digitalCompanion.conversationArchived": [
    "已归档",
    "Archived",
    "アーカイブしました",
    "보관했습니다",
  ],
  "desktop.digitalCompanion.conversationArchiveFailed": [
    "没能归档，请重试",
    "The conversation couldn't be archived. Try again.",
    "アーカイブできませんでした。もう一度お試しください。",
    "보관하지 못했습니다. 다시 시도하세요",
  ],
  "desktop.digitalCompanion.restoreConversation": [
    "恢复“{name}”",
    "Restore “{name}”",
    "「{name}」を戻す",
    "“{name}” 되돌리기",
  ],
  "desktop.digitalCompanion.conversationRestored": ["已恢复", "Restored", "元に戻しました", "되돌렸습니다"],
  "desktop.digitalCompanion.conversationRestoreFailed": [
    "没能恢复，请重试",
    "The conversation couldn't be restored. Try again.",
    "元に戻せませんでした。もう一度お試しください。",
    "되돌리지 못했습니다. 다시 시도하세요",
  ],
});
