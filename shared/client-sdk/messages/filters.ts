/*
 * Decides which message filters a message falls under, from its text and its attachments.
 * messageMatchesFilter settles recalled and system messages first, then texts that are structured
 * payloads, and after that looks at attachments through attachmentMediaClass or at web addresses
 * through linksIn. For one message, TEXT and LINK exclude each other, while an attachment filter
 * can match beside either of them.
 */
import { LINK_REST } from "./links.ts";
import {
  FORWARDED_RECORD_PREFIX,
  parseGroupChatAnnouncement,
  parseOwnerNotice,
  parseSharedTaskMessage,
} from "./markers.ts";

export type MediaClass = "MEDIA" | "AUDIO" | "FILE";
export const MESSAGE_FILTERS = ["ALL", "FILE", "MEDIA", "AUDIO", "LINK", "TEXT"] as const;
export type MessageFilter = (typeof MESSAGE_FILTERS)[number];

const LINK = new RegExp(String.raw`\b(?:https?:\/\/|www\.)${LINK_REST}`, "gi");

interface Attachment {
  readonly mediaType?: string | null | undefined;
  readonly fileName?: string | undefined;
}

const MEDIA_NAME = /\.(?:png|jpe?g|gif|webp|avif|svg|bmp|hei[cf]|tiff?|mp4|webm|mov|mkv|avi|m4v|mpe?g)$/i;
const AUDIO_NAME = /\.(?:mp3|wav|ogg|m4a|flac|aac|opus|amr|aiff)$/i;

export function attachmentMediaClass({ mediaType, fileName = "" }: Attachment): MediaClass {
  const type = mediaType?.split(";", 1)[0]?.trim().toLowerCase();
  // A missing or generic type says nothing about the content, so the file name decides then.
  if (type && type !== "application/octet-stream") {
    return /^(?:image|video)\//.test(type) ? "MEDIA" : type.startsWith("audio/") ? "AUDIO" : "FILE";
  }
  return MEDIA_NAME.test(fileName.trim()) ? "MEDIA" : AUDIO_NAME.test(fileName.trim()) ? "AUDIO" : "FILE";
}

/** The web addresses in a message, as they are written there. */
export const linksIn = (text: string): string[] =>
  Array.from(text.matchAll(LINK), ([link]) => link).filter(
    (link) => URL.parse(/^www/i.test(link) ? `https://${link}` : link)?.hostname,
  );

interface FilteredMessage {
  readonly recalledAt?: unknown;
  readonly role?: string;
  readonly text?: string | null | undefined;
  readonly attachments?: readonly Attachment[] | undefined;
}

export function messageMatchesFilter(message: FilteredMessage, filter: MessageFilter): boolean {
  if (filter === "ALL") return true;
  if (message.recalledAt || message.role === "SYSTEM") return false;
  const text = message.text?.trim() ?? "";
  // This returns before the attachments are looked at, so a forwarded record with an image matches
  // TEXT and not MEDIA.
  if (text.startsWith(FORWARDED_RECORD_PREFIX) || parseGroupChatAnnouncement(text) || parseOwnerNotice(text))
    return filter === "TEXT";
  if (filter !== "TEXT" && filter !== "LINK")
    return message.attachments?.some((each) => attachmentMediaClass(each) === filter) ?? false;
  if (parseSharedTaskMessage(text)) return filter === "LINK";
  // The > binds tighter than ===, so this compares "has a link" with "LINK is asked for": "hi"
  // gives false === false under TEXT and matches.
  return text !== "" && linksIn(text).length > 0 === (filter === "LINK");
}
