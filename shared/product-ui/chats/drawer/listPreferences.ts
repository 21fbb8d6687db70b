import * as z from "zod/mini";
import { readDraft, useDraft, writeDraft } from "../../data/drafts.ts";
import type { ChatPage } from "../timeline/chatTimeline.ts";

/** A room, or a conversation with a worker. */
export interface ChatPlace {
  readonly channel: "GROUP" | "DIRECT";
  readonly id: string;
  /** A message that was looked for. */
  readonly sequence?: number | undefined;
}

const preferencesSchema = z.record(
  z.string(),
  z.object({
    /** Of conversations with workers; rooms are pinned for all of one's desktops. */
    pinned: z.optional(z.boolean()),
    /** The list shows the chat again once something newer has been written. */
    hiddenThrough: z.optional(z.number()),
    /** Messages up to here aren't shown any more. */
    deletedThrough: z.optional(z.number()),
  }),
);

type ListPreferences = z.infer<typeof preferencesSchema>;
export type ListPreference = ListPreferences[string];

const keyOf = (draftPrefix: string) => `${draftPrefix}:list`;

export const chatKey = ({ channel, id }: Pick<ChatPlace, "channel" | "id">): string => `${channel}:${id}`;

/** How the reader has arranged the list of chats on this computer, by `chatKey`. */
export const useListPreferences = (draftPrefix: string): ListPreferences =>
  useDraft(keyOf(draftPrefix), preferencesSchema) ?? {};

const read = (draftPrefix: string) => readDraft(keyOf(draftPrefix), preferencesSchema) ?? {};

export function changeListPreference(draftPrefix: string, place: ChatPlace, change: ListPreference): void {
  const all = read(draftPrefix);
  const key = chatKey(place);
  writeDraft(keyOf(draftPrefix), { ...all, [key]: { ...all[key], ...change } });
}

/** `deletedThrough` only ever grows. */
export function hideChat(
  draftPrefix: string,
  place: ChatPlace,
  sequence: number,
  deletedThrough?: number,
): void {
  const known = read(draftPrefix)[chatKey(place)]?.deletedThrough ?? 0;
  changeListPreference(draftPrefix, place, {
    pinned: false,
    hiddenThrough: Math.max(sequence, deletedThrough ?? 0),
    ...(deletedThrough !== undefined && { deletedThrough: Math.max(known, deletedThrough) }),
  });
}

/** Leaves out the history that the reader has deleted. */
export function withoutDeleted<View>(
  page: ChatPage<View>,
  draftPrefix: string,
  place: ChatPlace,
): ChatPage<View> {
  const { deletedThrough = 0 } = read(draftPrefix)[chatKey(place)] ?? {};
  const messages = page.messages.filter(({ sequence }) => sequence > deletedThrough);
  if (messages.length === page.messages.length) return page;
  const unread = page.unread && page.latestSequence > deletedThrough ? page.unread : undefined;
  return {
    ...page,
    messages,
    hasMoreBefore: false,
    unread: unread && { ...unread, firstSequence: Math.max(unread.firstSequence, deletedThrough + 1) },
  };
}
