/*
 * Finds messages by text, file name and kind, in one room or in all those the caller is in, newest
 * first. One SQL condition narrows the rows as far as the table allows; they are then read page by
 * page, and messageMatchesFilter makes the final choice in code. The hits become previews with
 * their room's title. No transaction spans a search and other requests run between pages, so rooms
 * and messages may change meanwhile.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { MAX_FOUND_MESSAGES, type FoundMessage } from "@corvane/client-sdk/groupChats/records.ts";
import {
  linksIn,
  MESSAGE_FILTERS,
  messageMatchesFilter,
  type MessageFilter,
} from "@corvane/client-sdk/messages/filters.ts";
import { SHARED_TASK_PREFIX } from "@corvane/client-sdk/messages/markers.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { messagesByFileName } from "../files/fileStore.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import { requireReadable } from "./access.ts";
import { createAppearances } from "./actors.ts";
import { foldedQuery, matchingPart } from "./searchText.ts";
import { contains, findRoom, isShownTo, ownRoomIds, selectMessages, type StoredMessage } from "./store.ts";
import { attachmentsOf, previewOf, roomView } from "./views.ts";

/**
 * Size of the later pages. The first is only as large as the result may be, which is enough when
 * every row matches.
 */
const READ_AT_ONCE = 1000;

/** What a filter can be looked for by without reading the messages. */
function mayMatch(filter: MessageFilter): Fragment {
  if (filter === "ALL" || filter === "TEXT") return fragment`TRUE`;
  if (filter === "LINK")
    return fragment`(content LIKE '%http%' OR content LIKE '%www.%' OR content LIKE ${`${SHARED_TASK_PREFIX}%`})`;
  // Refers to the outer row as message, so it works only in a query that gives the messages table
  // this name.
  return fragment`EXISTS (SELECT 1 FROM chat_files AS file
    WHERE file.room_id = message.room_id AND file.sequence = message.sequence)`;
}

/**
 * Matches the message's own text or the name of a file attached to it. USING merges the two
 * room_id columns, which lets the rooms condition name room_id without a table.
 */
function holds(text: string, rooms: Fragment): Fragment {
  if (text === "") return fragment`TRUE`;
  const withFiles = fragment`SELECT id AS message_id, search_text AS text, file_id
    FROM chat_files JOIN chat_messages USING (room_id, sequence) WHERE ${rooms}`;
  return fragment`(${contains(fragment`search_text`, text)} OR id IN ${messagesByFileName(withFiles, text)})`;
}

/** The newest that match, read a page at a time: few of them may. In between, the server answers others. */
async function selectMatching(
  plane: ControlPlane,
  filter: MessageFilter,
  condition: Fragment,
  isOneRoom: boolean,
): Promise<StoredMessage[]> {
  const found: StoredMessage[] = [];
  // Attachments are looked up message by message, so this is done only for the filters that depend
  // on them.
  const isOfFiles = filter === "FILE" || filter === "MEDIA" || filter === "AUDIO";
  // Both are ordered by time, but a room's messages are stored by their sequence.
  const order = isOneRoom ? fragment`sequence` : fragment`id`;
  let earlier = fragment`TRUE`;
  for (let size = MAX_FOUND_MESSAGES; ; size = READ_AT_ONCE) {
    const page = selectMessages(
      plane,
      fragment`${condition} AND ${earlier} ORDER BY ${order} DESC LIMIT ${size}`,
    );
    for (const message of page) {
      const { recalledAt, content, roomId, sequence } = message;
      const attachments = isOfFiles ? attachmentsOf(plane, roomId, sequence) : [];
      if (messageMatchesFilter({ recalledAt, text: content, attachments }, filter)) found.push(message);
      if (found.length === MAX_FOUND_MESSAGES) return found;
    }
    const last = page.at(-1);
    // A page that isn't full was the last one.
    if (!last || page.length < size) return found;
    // Continues below the last row instead of counting an offset. After a page ending at sequence
    // 340 the next takes those under 340, so messages that arrive during the pause shift nothing.
    earlier = fragment`${order} < ${isOneRoom ? last.sequence : last.id}`;
    // oxlint-disable-next-line no-await-in-loop -- one page after the other
    await nextTurn();
  }
}

export async function searchMessages(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  query: string,
  roomId: string,
  beforeMessageId: string,
  wanted: string,
): Promise<FoundMessage[]> {
  const text = foldedQuery(query);
  const filter = isOneOf(wanted, MESSAGE_FILTERS) ? wanted : "ALL";
  // An unknown filter counts as ALL, so without text it finds nothing either.
  if (text === "" && filter === "ALL") return [];
  // For a single room this throws before anything is searched if the caller can't read it.
  const rooms =
    roomId === ""
      ? fragment`room_id IN (${ownRoomIds(caller)})`
      : fragment`room_id = ${requireReadable(plane, caller, roomId).room.id}`;
  // Without a message to start from the bound is "g", which sorts after every string that begins
  // with a digit or with a to f.
  const found = await selectMatching(
    plane,
    filter,
    fragment`${rooms} AND id < ${beforeMessageId || "g"} AND ${holds(text, rooms)}
      AND sender_type <> 'SYSTEM' AND ${isShownTo(caller.actorId)} AND ${mayMatch(filter)}`,
    roomId !== "",
  );
  const appearance = createAppearances(plane, caller);
  // Decides what the excerpt is cut around: the text searched for, or the first link when only
  // links were asked for. If both are empty, the message goes to the preview whole.
  const soughtIn = ({ content }: StoredMessage) =>
    text || (filter === "LINK" ? foldedQuery(linksIn(content)[0] ?? "") : "");
  const titles = new Map<string, string>();
  const titleOf = (id: string) => {
    const room = findRoom(plane, caller.workspaceId, id);
    // It may have been deleted since the first page.
    return room ? roomView(plane, caller, room, appearance).title : "";
  };
  return found.map((message) => {
    const sought = soughtIn(message);
    // An empty title is remembered too, since only undefined leads to a lookup. A deleted room is
    // thus looked up once, however many hits it has.
    const roomTitle = titles.get(message.roomId) ?? titleOf(message.roomId);
    titles.set(message.roomId, roomTitle);
    return {
      roomId: message.roomId,
      roomTitle,
      message: previewOf(
        sought === "" ? message : { ...message, content: matchingPart(message, sought) },
        attachmentsOf(plane, message.roomId, message.sequence).map(({ fileName }) => fileName),
        appearance,
      ),
    };
  });
}
