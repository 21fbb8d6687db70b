import { MENTION_TOKEN } from "../messages/mentionTokens.ts";

/** "What does this receipt come to?" is often sent before the receipt, and an earlier one would pass for it. */
export const NO_FILE_YET =
  "No file came with this request. If it speaks of a new one, that hasn't arrived yet: say so, and take no earlier one for it.";

/** Stands below such a request. */
export const NO_FILE_NOTE = `\n\n(${NO_FILE_YET})`;

/** Many send a file first, and say then what it is for. */
const NEW_MS = 60 * 60_000;

/** Whether a file that came before a request may be what that is about: nobody was asked since it came. */
export const isStillNew = (sentAt: string, requestedAt: string, lastAskedAt = ""): boolean =>
  sentAt > lastAskedAt && Date.parse(requestedAt) - Date.parse(sentAt) < NEW_MS;

interface SentMessage {
  readonly text: string;
  readonly files: readonly unknown[];
}

/** Agents answer such a message, too, mostly by asking what they can do with the files. */
export const hasOnlyFiles = ({ text, files }: SentMessage): boolean =>
  files.length > 0 && text.replace(MENTION_TOKEN, "").trim() === "";

/** Whether the message before a request has brought the files that this is about. */
export const followsFiles = (
  before: (SentMessage & { readonly createdAt: number }) | undefined,
  requestedAt: number,
): boolean => before !== undefined && hasOnlyFiles(before) && requestedAt - before.createdAt < NEW_MS;
