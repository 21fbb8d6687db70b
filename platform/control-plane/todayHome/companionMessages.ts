/*
 * Keeps the messages that the companion has for each member, and which of them have been read.
 * Posting and marking as read are transactions that also announce the change, so the member's
 * other desktops hear of exactly what was stored. Listing reads one page, newest first, together
 * with the number of unread messages.
 */
import type {
  TodayCompanionMessage,
  TodayCompanionMessagePage,
} from "@corvane/client-sdk/todayHome/companionMessages.ts";
import { newId } from "../ids.ts";
import type { ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { pageByNumber, type NumberedPageRequest } from "../storage/paging.ts";
import { announceTodayChange, memberAudience, type TodayMember } from "./changes.ts";
import type { NewCompanionMessage } from "./services.ts";

/**
 * The message is kept whole as JSON; only what is filtered or sorted by here has its own column.
 * The index follows the member and then the order of the list.
 */
export const companionMessagesMigration = `
  CREATE TABLE today_companion_messages (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    message TEXT NOT NULL,
    read INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT;
  CREATE INDEX today_companion_messages_in_order
    ON today_companion_messages (workspace_id, actor_id, created_at, id)`;

export const createMessagePoster =
  (plane: ControlPlane) =>
  (member: TodayMember, message: NewCompanionMessage): string =>
    plane.transaction(() => {
      const id = newId();
      // The read column is left out and falls back to 0, so a new message starts as unread.
      plane.sql.run`INSERT INTO today_companion_messages (id, workspace_id, actor_id, message, created_at)
        VALUES (${id}, ${member.workspaceId}, ${member.actorId}, ${JSON.stringify(message)}, ${plane.now()})`;
      announceTodayChange(plane, memberAudience(member), "messages");
      return id;
    });

export function listCompanionMessages(
  plane: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  request: NumberedPageRequest,
): TodayCompanionMessagePage {
  // The id decides between messages of the same millisecond; without it their order could differ
  // from one page to the next.
  const { items, ...page } = pageByNumber(
    plane,
    fragment`SELECT id, message, read, created_at FROM today_companion_messages
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} ORDER BY created_at DESC, id DESC`,
    request,
  );
  // Counts all of the member's unread messages, not just those on this page.
  const counted = plane.sql.get`SELECT count(*) AS unread FROM today_companion_messages
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND read = 0`;
  return {
    ...page,
    unreadCount: Number(counted?.["unread"]),
    items: items.map((row): TodayCompanionMessage => ({
      ...(JSON.parse(row["message"] as string) as NewCompanionMessage),
      id: row["id"] as string,
      read: row["read"] === 1,
      createdAt: new Date(row["created_at"] as number).toISOString(),
    })),
  };
}

/** Two desktops may show a message at once, so one that has been read already is no failure. */
export const readCompanionMessage = (plane: ControlPlane, caller: TodayMember, id: string) =>
  plane.transaction(() => {
    // Finds the message only if it belongs to the caller, which is why the update below can go by
    // the id alone.
    const row = plane.sql.get`SELECT read FROM today_companion_messages
      WHERE id = ${id} AND workspace_id = ${caller.workspaceId} AND actor_id = ${caller.actorId}`;
    // Only the step from unread to read is written and announced; a repeated call causes no
    // further event.
    if (row?.["read"] === 0) {
      plane.sql.run`UPDATE today_companion_messages SET read = 1 WHERE id = ${id}`;
      announceTodayChange(plane, memberAudience(caller), "messages");
    }
    // True for a message that had been read before as well; false means that the member has no
    // such message.
    return { changed: row !== undefined };
  });
