import type { Message } from "../sessions/messages.ts";

/** What the model reads once its answer was cut off. */
export const GO_ON = "Go on exactly where you stopped.";

/** The model's last answer, with all the messages that it took. */
export function lastAnswer(messages: readonly Message[]): string {
  let index = messages.findLastIndex(({ role }) => role === "assistant");
  let text = messages[index]?.text ?? "";
  while (messages[index - 1]?.text === GO_ON && messages[index - 2]?.role === "assistant") {
    index -= 2;
    text = `${messages[index]?.text ?? ""}${text}`;
  }
  return text;
}
