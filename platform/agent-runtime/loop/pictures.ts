/*
 * Finds a message's pictures, and puts a note in their place for a model that takes none.
 */
import type { Message } from "../sessions/messages.ts";

const UNSEEN =
  "[Pictures left out: you can't see them. To learn what one shows, open its file again, take the screenshot again or analyse the attachment; if that fails, tell the user.]";

/**
 * Other roles and messages without pictures give an empty list, never undefined.
 */
export const picturesOf = (message: Message): readonly string[] =>
  message.role === "user" ? (message.images ?? []) : [];

/** For a model that takes none. */
export const withoutPictures = (message: Message): Message =>
  message.role === "user" && message.images?.length
    ? { role: "user", text: `${message.text}\n${UNSEEN}`, isOwn: message.isOwn }
    : message;
