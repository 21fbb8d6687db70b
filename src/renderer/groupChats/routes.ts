/*
 * Translates between the query string of the group chat page and the values that the page works
 * with. Parsing trims and bounds what the address carries, and building a href leaves out what is
 * unset, so kind, room and a search within the length limit survive the round trip. The "before"
 * sequence is only read here, never written.
 */
import type { RoomKind } from "@corvane/client-sdk/groupChats/records.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { MessagesTab } from "@corvane/product-ui/chats/MessagesFrame.tsx";
import type { GroupChatRoute } from "@corvane/product-ui/chats/rooms/ProductGroupChatPage.tsx";

const MAX_SEARCH_LENGTH = 200;

export const trimmedValue = (query: URLSearchParams, key: string): string | undefined =>
  query.get(key)?.trim() || undefined;

/**
 * A missing key gives Number(null), which is 0, and "abc" gives NaN; both fail the test above zero
 * and come back as undefined.
 */
export function sequenceValue(query: URLSearchParams, key: string): number | undefined {
  const sequence = Number(query.get(key));
  return isCount(sequence) && sequence > 0 ? sequence : undefined;
}

export const parseGroupChatRoute = (query: URLSearchParams): GroupChatRoute => ({
  roomId: trimmedValue(query, "room"),
  beforeSequence: sequenceValue(query, "before"),
  searchQuery: (trimmedValue(query, "search") ?? "").slice(0, MAX_SEARCH_LENGTH),
  kind: query.get("kind") === "direct" ? "DIRECT" : "GROUP",
});

interface RoomRoute {
  readonly kind?: RoomKind | undefined;
  readonly roomId?: string | undefined;
  readonly searchQuery?: string | undefined;
}

export function groupChatHref({ kind, roomId, searchQuery }: RoomRoute): string {
  // Spreading false, undefined or an empty string adds no key. Passed on as it is, an undefined
  // value would end up in the address as the text "undefined".
  const query = new URLSearchParams({
    ...(kind === "DIRECT" && { kind: "direct" }),
    ...(roomId && { room: roomId }),
    ...(searchQuery && { search: searchQuery }),
  });
  return query.size > 0 ? `/group-chat?${query}` : "/group-chat";
}

export const messagesTabHref = (tab: MessagesTab): string =>
  tab === "WORKERS" ? "/chat" : groupChatHref({ kind: tab });
