import type { Message } from "./messages.ts";

/** With more, providers take only small ones. */
const MAX_PICTURES = 20;
/** In characters of their data URLs, which leaves room for the rest of a request. */
const MAX_PICTURE_LENGTH = 24 << 20;
export const REMOVED_PICTURES = "[Pictures left out, to make room. Open the file again to see it.]";

/** Providers limit a request's size and its pictures. Many go at once, since each change has all read anew. */
export function withinPictureLimits(messages: Message[]): Message[] {
  const shown = messages.filter((message) => message.role === "user" && message.images?.length);
  const weigh = () => shown.flatMap((message) => (message.role === "user" ? (message.images ?? []) : []));
  const isWithin = (images: readonly string[], share = 1) =>
    images.length <= MAX_PICTURES * share &&
    images.reduce((sum, { length }) => sum + length, 0) <= MAX_PICTURE_LENGTH * share;
  if (isWithin(weigh())) return messages;
  const removed = new Set<Message | undefined>();
  while (shown.length > 1 && !isWithin(weigh(), 0.5)) removed.add(shown.shift());
  return messages.map((message) =>
    removed.has(message)
      ? { role: "user", text: `${message.text}\n${REMOVED_PICTURES}`, isOwn: true }
      : message,
  );
}

/** Without the latest ones, which no model has seen yet. */
export function withoutRefusedPictures(messages: Message[], reason: string): Message[] {
  const index = messages.findLastIndex((message) => message.role === "user" && message.images?.length);
  const text = `${messages[index]?.text}\n[Left out, because the model's provider refused them: ${reason}]`;
  return index < 0 ? messages : messages.with(index, { role: "user", text, isOwn: true });
}
