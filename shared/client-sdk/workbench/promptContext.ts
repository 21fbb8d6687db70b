/** In UTF-16 code units; everything that produces a trusted context must stay within it. */
export const WORKBENCH_TRUSTED_CONTEXT_MAX_CHARACTERS = 64_000;

/** For a runtime that has no mode of its own for conversations over a messaging channel. */
export const ASSISTANT_CONVERSATION_QUESTION_INSTRUCTION =
  "This conversation runs in a chat. When you need something from the user, ask one short question in plain text and end your turn; the next message answers it.";

/** Between what an agent is told about a conversation and what its user has written. */
export const USER_MESSAGE_MARKER = "--- 当前用户消息 ---";

/** Begins what an agent is told for this request alone, behind all that the next one will begin with again. */
export const FOR_THIS_REQUEST = "For this request:";

/**
 * Puts what an agent has to know before the request, which comes last: what stands before it changes little from one
 * request to the next, and the model's provider needn't read it anew.
 */
export function withBackground(background: string, prompt: string): string {
  if (background === "") return prompt;
  const end = prompt.lastIndexOf(USER_MESSAGE_MARKER);
  return end < 0
    ? `${background}\n\n${USER_MESSAGE_MARKER}\n${prompt}`
    : `${prompt.slice(0, end)}${background}\n\n${prompt.slice(end)}`;
}

/** The request alone. */
export function requestOf(prompt: string): string {
  const end = prompt.lastIndexOf(USER_MESSAGE_MARKER);
  return end < 0 ? prompt : prompt.slice(end + USER_MESSAGE_MARKER.length).trim();
}

/** The request first, as people read it. */
export function requestFirst(prompt: string): string {
  const end = prompt.lastIndexOf(USER_MESSAGE_MARKER);
  if (end < 0) return prompt;
  return [prompt.slice(end + USER_MESSAGE_MARKER.length), prompt.slice(0, end)]
    .map((part) => part.trim())
    .join("\n\n");
}
