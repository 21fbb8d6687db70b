/*
 * Supplies the fixed words a group chat needs, such as a text for a message with attachments only.
 */
import { defineMessages } from "./define.ts";

/**
 * Position alone tells the languages apart: Chinese, English, Japanese, Korean.
 */
export const groupChatMessages = defineMessages({
  "groupChat.attachmentOnlyMessage": ["[附件]", "[Attachment]", "[添付ファイル]", "[첨부 파일]"],
  "groupChat.forward.recordTitle": ["聊天记录", "Chat history", "チャット履歴", "채팅 기록"],
  "groupChat.mention.allMembers": ["所有人", "everyone", "全員", "모두"],
  "groupChat.participant.digitalEmployee": ["数字员工", "Digital employee", "デジタル社員", "디지털 직원"],
  "groupChat.service.unnamedMember": ["未命名成员", "Unnamed member", "名前のないメンバー", "이름 없는 멤버"],
});
