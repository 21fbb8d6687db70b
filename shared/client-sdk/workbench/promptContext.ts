/** In UTF-16 code units; everything that produces a trusted context must stay within it. */
export const WORKBENCH_TRUSTED_CONTEXT_MAX_CHARACTERS = 64_000;

/** For a runtime that has no mode of its own for conversations over a messaging channel. */
export const ASSISTANT_CONVERSATION_QUESTION_INSTRUCTION =
  "This conversation runs in a chat. When you need something from the user, ask one short question in plain text and end your turn; the next message answers it.";

/** Between what an agent is told about a conversation and what its user has written. */
export const USER_MESSAGE_MARKER = "--- 当前用户消息 ---";
