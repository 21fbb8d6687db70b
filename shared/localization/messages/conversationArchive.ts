/*
 * Labels for an archived conversation: whether the user or the agent spoke, and when it was
 * archived.
 */
import { defineMessages } from "./define.ts";

export const conversationArchiveMessages = defineMessages({
  "conversationArchive.user": ["用户", "User", "ユーザー", "사용자"],
  "conversationArchive.agent": ["智能体", "Agent", "エージェント", "에이전트"],
  "conversationArchive.capturedAt": [
    "归档于 {time}",
    "Archived at {time}",
    "{time} にアーカイブ",
    "{time}에 보관됨",
  ],
});
