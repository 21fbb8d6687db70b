/*
 * Stores one notification per recipient, turns rows into what clients read and implements the
 * notifier that other modules call. A new one passes through membership, channel preferences,
 * wording and the check for a repeated occasion before its row is inserted. Completing and
 * correcting find rows by occasion, withdrawing by occasion or target. Each of these writes runs
 * in a transaction that also appends an event for every person whose rows changed, so the event
 * and the change are saved together.
 */
import {
  MAX_NOTIFICATION_BODY,
  MAX_NOTIFICATION_TITLE,
  type InboxMutationResult,
  type InboxNotification,
} from "@corvane/client-sdk/inbox/types.ts";
import { NOTIFICATION_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import { isUuid, toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { createFormatter, createTranslator } from "@corvane/localization";
import { defaultLocale, supportedLocales, type Locale } from "@corvane/localization/locales.ts";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { allRows, fragment, runStatement, type Fragment, type Row } from "../storage/fragments.ts";
import { workspaceScopeOf } from "../workspaces/membership.ts";
import { readPreferences } from "./preferences.ts";
import type { NewNotification, Notifier } from "./services.ts";

/**
 * `occasion` holds the caller's key and is unique for each recipient in a workspace. SQLite treats
 * NULLs as distinct in a UNIQUE constraint, so notifications without a key never collide.
 */
export const notificationsMigration = `
  CREATE TABLE notifications (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    source_event_id TEXT NOT NULL,
    occasion TEXT,
    kind TEXT NOT NULL,
    source TEXT NOT NULL,
    title TEXT NOT NULL,
    body TEXT NOT NULL,
    target_type TEXT NOT NULL,
    target_id TEXT,
    context TEXT,
    occurred_at TEXT NOT NULL,
    completed INTEGER NOT NULL,
    read INTEGER NOT NULL DEFAULT 0,
    archived INTEGER NOT NULL DEFAULT 0,
    UNIQUE (workspace_id, occasion, actor_id),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT;
  CREATE INDEX notifications_in_order ON notifications (workspace_id, actor_id, archived, occurred_at, id);
  CREATE INDEX notifications_unread ON notifications (workspace_id, actor_id, occurred_at, id)
    WHERE read = 0 AND archived = 0`;

/** By language: whoever changes theirs reads older notifications in the new one. */
export const wordingsMigration = "ALTER TABLE notifications ADD COLUMN wordings TEXT";

/** Earlier ones may hold Markdown. */
export const textKindsMigration = "ALTER TABLE notifications ADD COLUMN text_kind TEXT";

/** Of earlier ones, only conversations and flows tell what they ask for. */
export const asksMigration = `
  ALTER TABLE notifications ADD COLUMN asks TEXT;
  UPDATE notifications SET asks = iif(context ->> 'kind' = 'CLARIFICATION', 'ANSWER', 'PERMISSION')
    WHERE completed = 0 AND (context ->> 'kind' IN ('AUTHORIZATION', 'CLARIFICATION')
      OR occasion GLOB 'orchestration-approval:*');
  CREATE INDEX notifications_asking ON notifications (workspace_id, actor_id, occurred_at)
    WHERE asks IS NOT NULL`;

interface Wording {
  readonly title: string;
  readonly body: string;
}

/**
 * Falls back to the title and body columns if the reader has chosen no language, if the texts were
 * plain strings and have no wordings, or if the chosen language isn't among them.
 */
function wordingIn(locale: Locale | null | undefined, row: Row): Wording {
  const wordings = JSON.parse((row["wordings"] as string | null) ?? "{}") as Partial<Record<Locale, Wording>>;
  return (locale && wordings[locale]) ?? { title: row["title"] as string, body: row["body"] as string };
}

/** Without a language of the reader's choice, a notification keeps the one that it was made in. */
export const toNotification = (locale: Locale | null | undefined) => (row: Row) =>
  ({
    id: row["id"],
    sourceEventId: row["source_event_id"],
    kind: row["kind"],
    ...wordingIn(locale, row),
    targetType: row["target_type"],
    targetId: row["target_id"] ?? undefined,
    completed: row["completed"] === 1,
    read: row["read"] === 1,
    archived: row["archived"] === 1,
    occurredAt: row["occurred_at"],
    context: JSON.parse((row["context"] as string | null) ?? "null") ?? undefined,
    textKind: row["text_kind"] ?? undefined,
    asks: row["asks"] ?? undefined,
  }) as InboxNotification;

/**
 * What is archived doesn't count, even if it was never read.
 */
export const countUnread = ({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): number =>
  sql.get`SELECT count(*) AS unread FROM notifications
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND read = 0 AND archived = 0`?.[
    "unread"
  ] as number;

/**
 * Several notifications about one task count once, and DISTINCT passes over a null target: three
 * about one task and one without an id give 1.
 */
export const countUnreadWorkItems = ({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller) =>
  sql.get`SELECT count(DISTINCT target_id) AS unread FROM notifications
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND read = 0 AND archived = 0
      AND target_type = 'WORK_ITEM'`?.["unread"] as number;

/**
 * The newest come first, so with 60 waiting, the 10 oldest stay out until others are dealt with.
 */
const MAX_WAITING = 50;

/** What waits for the caller. Whoever has read of a failure knows it; a question stands until it is answered. */
export const listWaiting = (
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  locale: Locale | null | undefined,
): InboxNotification[] =>
  plane.sql.all`SELECT * FROM notifications INDEXED BY notifications_asking
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND asks IS NOT NULL
      AND (asks <> 'FAILURE' OR (read = 0 AND archived = 0))
    ORDER BY occurred_at DESC LIMIT ${MAX_WAITING}`.map(toNotification(locale));

/**
 * The event names the person and the sort of change, not the notification. Its version is 0 each
 * time, so it can't serve to order these events or to notice a gap.
 */
function announce(plane: ControlPlane, workspaceId: string, actorId: string, eventType: string): void {
  appendEvent(
    plane,
    { ...workspaceScopeOf(plane, workspaceId), targetUserId: actorId },
    { aggregateType: NOTIFICATION_AGGREGATE, aggregateId: actorId, aggregateVersion: 0, eventType },
  );
}

/** Changes those of the caller's notifications that meet the condition. */
export function updateNotifications(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  assignment: Fragment,
  condition: Fragment,
): InboxMutationResult {
  const { workspaceId, actorId } = caller;
  return plane.transaction(() => {
    // The condition is appended with AND after the caller's scope. One that contains an OR needs
    // its own parentheses, or it would reach beyond the caller's rows.
    const { changes } = runStatement(
      plane,
      fragment`UPDATE notifications SET ${assignment}
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND ${condition}`,
    );
    // A call that changes nothing, such as marking the same ids twice, sends no event. The count
    // is taken after the update in the same transaction, so it already includes the change.
    if (changes > 0) announce(plane, workspaceId, actorId, "NOTIFICATIONS_UPDATED");
    return { changed: Number(changes), unreadCount: countUnread(plane, caller) };
  });
}

/** The switch of subscriptions is about followed tasks. All else of that kind was ordered by its recipient or is for them. */
const canBeTurnedOff = ({ kind, source, always }: NewNotification): boolean =>
  !always && (kind !== "SUBSCRIPTION" || source === "WORK_ITEM");

/**
 * Creates the notification for one recipient, or none. It reads the preferences, frees the key and
 * inserts in separate statements, so it has to run inside a transaction, which `notify` opens.
 */
function notifyOne(
  plane: ControlPlane,
  notification: NewNotification,
  actorId: string,
  sourceEventId: string,
): void {
  const {
    workspaceId,
    kind,
    source,
    title,
    body = "",
    target,
    context,
    key,
    completed = false,
    asks,
  } = notification;
  // The language in the profile wins, then `currentLocale`, then `shown_locale`; the fallback and
  // the default follow further down. The left join keeps members without a profile, so only a
  // missing membership gives no row.
  const member = plane.sql
    .get`SELECT coalesce(locale, ${notification.currentLocale ?? null}, shown_locale) AS locale FROM memberships LEFT JOIN profiles USING (actor_id)
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  if (!member) return;
  const channels = readPreferences(plane, workspaceId, actorId).enabledChannels[kind];
  // The kind is off only if both channels are. With DESKTOP alone, the notification is stored and
  // counted as unread like any other.
  const isOff = !channels.includes("IN_APP") && !channels.includes("DESKTOP");
  const isSilent = isOff && canBeTurnedOff(notification);
  // Who wants no notices still finds what waits for them.
  if (isSilent && (asks === undefined || asks === "FAILURE")) return;
  const locale = (member["locale"] as Locale | null) ?? notification.fallbackLocale ?? defaultLocale;
  // Clients refuse a whole list for one item that is too long, holds a control character or has an odd id.
  const render = (text: NewNotification["title"], locale: Locale) =>
    toPlainText(typeof text === "string" ? text : text(createTranslator(locale), createFormatter(locale)));
  // The title is cut at a fixed length, which can split a surrogate pair; toWellFormed replaces
  // the half that is left.
  const wordingOf = (locale: Locale): Wording => ({
    title: render(title, locale).slice(0, MAX_NOTIFICATION_TITLE).toWellFormed(),
    // Subscribers read an automation's whole report here.
    body: shortenText(render(body, locale), MAX_NOTIFICATION_BODY, { locale }).toWellFormed(),
  });
  // One function among the two texts is enough to render both in every supported language. Two
  // plain strings read the same everywhere, so nothing is stored for them.
  const isTranslated = typeof title !== "string" || typeof body !== "string";
  const wordings = isTranslated
    ? JSON.stringify(Object.fromEntries(supportedLocales.map((each) => [each, wordingOf(each)])))
    : null;
  // Goes into the title and body columns, which `wordingIn` uses for readers without a chosen
  // language.
  const own = wordingOf(locale);
  // Takes the key from a notification that is already completed, so that the insert below can use
  // it again while the old one stays in the list. One that is still open keeps its key, and the
  // insert then does nothing. A new notification that arrives completed frees no key, so it is
  // never added a second time for the same occasion.
  if (key !== undefined && !completed)
    plane.sql.run`UPDATE notifications SET occasion = NULL
      WHERE workspace_id = ${workspaceId} AND occasion = ${key} AND actor_id = ${actorId} AND completed = 1`;
  // A key still in use makes this a no-op: no changes, and so no event. A silent notification goes
  // in as read and archived, which keeps it out of the unread count, yet `listWaiting` finds it
  // because it looks at those flags only for a FAILURE. A target id that isn't a UUID is stored as
  // null.
  const { changes } = plane.sql.run`INSERT INTO notifications
      (id, workspace_id, actor_id, source_event_id, occasion, kind, source, title, body,
       target_type, target_id, context, occurred_at, completed, wordings, text_kind, asks, read, archived)
    VALUES (${newId()}, ${workspaceId}, ${actorId}, ${sourceEventId}, ${key ?? null}, ${kind}, ${source},
      ${own.title}, ${own.body},
      ${target?.type ?? ""}, ${isUuid(target?.id) ? target.id : null}, ${context ? JSON.stringify(context) : null},
      ${new Date(plane.now()).toISOString()}, ${Number(completed)}, ${wordings}, 'literal',
      ${asks ?? null}, ${Number(isSilent)}, ${Number(isSilent)})
    ON CONFLICT DO NOTHING`;
  if (changes > 0) announce(plane, workspaceId, actorId, "NOTIFICATION_CREATED");
}

export const createNotifier = (plane: ControlPlane): Notifier => ({
  notify: (notification) =>
    plane.transaction(() => {
      // All recipients share this id, as they are told of the same event. The Set below sees to it
      // that someone listed twice is handled once.
      const sourceEventId = newId();
      for (const actorId of new Set(notification.recipientIds))
        notifyOne(plane, notification, actorId, sourceEventId);
    }),
  complete: (workspaceId, key, context = {}) =>
    plane.transaction(() => {
      // Rows already completed are left out, so a second call neither changes the context nor
      // announces anything. json_patch merges: {"a":1} patched with {"b":2} keeps both, and a null
      // value removes its key. Clearing `asks` takes the notification off the waiting list.
      const rows = plane.sql.all`UPDATE notifications
        SET completed = 1, read = 1, asks = NULL, context = json_patch(ifnull(context, '{}'), ${JSON.stringify(context)})
        WHERE workspace_id = ${workspaceId} AND occasion = ${key} AND completed = 0 RETURNING actor_id`;
      for (const row of rows)
        announce(plane, workspaceId, row["actor_id"] as string, "NOTIFICATIONS_UPDATED");
    }),
  correct: (workspaceId, key, body, mayRead) =>
    plane.transaction(() => {
      // Rows that already hold this text are left out, so repeating a correction announces
      // nothing.
      const rows = plane.sql.all`SELECT id, actor_id FROM notifications
        WHERE workspace_id = ${workspaceId} AND occasion = ${key} AND body <> ${body}`;
      for (const row of rows) {
        const actorId = row["actor_id"] as string;
        // What is deleted is so for everybody.
        if (body !== "" && !mayRead(actorId)) continue;
        // Puts the same text into every stored language and leaves the titles alone. If `wordings`
        // is NULL, json_each yields no rows and the result is '{}', for which `wordingIn` uses the
        // columns, so the new body still shows.
        plane.sql.run`UPDATE notifications SET body = ${body}, wordings =
          (SELECT json_group_object(key, json_set(value, '$.body', ${body})) FROM json_each(wordings))
          WHERE id = ${row["id"] as string}`;
        announce(plane, workspaceId, actorId, "NOTIFICATIONS_UPDATED");
      }
    }),
  withdraw: (workspaceId, about, recipientId) =>
    plane.transaction(() => {
      const isAbout =
        "target" in about
          ? fragment`target_type = ${about.target.type} AND target_id = ${about.target.id}`
          : fragment`occasion = ${about.key}`;
      // Without a named recipient, ifnull compares actor_id with itself, which holds for every
      // row, so everybody's are deleted.
      const rows = allRows(
        plane,
        fragment`DELETE FROM notifications WHERE workspace_id = ${workspaceId} AND ${isAbout}
          AND actor_id = ifnull(${recipientId ?? null}, actor_id) RETURNING actor_id`,
      );
      // Many notifications can share a target, so one person may have lost several rows; the Set
      // reduces that to one event each.
      for (const actorId of new Set(rows.map((row) => String(row["actor_id"]))))
        announce(plane, workspaceId, actorId, "NOTIFICATIONS_UPDATED");
    }),
  countUnread: (caller) => countUnread(plane, caller),
});
