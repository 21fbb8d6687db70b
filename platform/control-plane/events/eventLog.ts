import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { newId } from "../ids.ts";
import { controlPlaneModule, type ControlPlane } from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { provide, serviceKey } from "../services.ts";

/** Every write appends an event in its own transaction. Realtime streams are served from this log. */

const RETENTION_MS = 7 * 24 * 60 * 60_000;
const PRUNE_INTERVAL_MS = 60 * 60_000;
const DEFAULT_READ_LIMIT = 500;

/** An event is for a workspace's members, for one user in a workspace, or for one user in all of theirs. */
export type EventAudience = { readonly tenantId: string } & (
  | { readonly workspaceId: string; readonly targetUserId?: string | undefined }
  | { readonly workspaceId?: undefined; readonly targetUserId: string }
);

export interface NewEvent {
  /** In snake case, such as "work_item". Clients match their subscriptions on type and id. */
  readonly aggregateType: string;
  readonly aggregateId: string;
  readonly aggregateVersion: number;
  readonly eventType: string;
  /** The whole audience sees it. The log adds `workspaceId`. */
  readonly payload?: Readonly<Record<string, unknown>> | undefined;
}

export interface LoggedEvent {
  readonly workspaceId: string | undefined;
  readonly envelope: EventEnvelopeV1;
}

export interface EventReader {
  readonly workspaceId: string;
  readonly actorId: string;
}

const listeners = serviceKey<Set<(event: LoggedEvent) => void>>("event listeners");
/** Those of `mergeEvents`, while it runs. */
const mergedEvents = serviceKey<{
  held?: { readonly except: string; readonly last: Map<string, readonly [EventAudience, NewEvent]> };
}>("merged events");

function pruneEvents({ sql, now }: ControlPlane): void {
  sql.run`DELETE FROM events WHERE logged_at < ${now() - RETENTION_MS}`;
}

export const eventLog = controlPlaneModule({
  name: "events",
  migrations: {
    // AUTOINCREMENT, since a cursor must never come to mean another event.
    "create-events": `
      CREATE TABLE events (
        position INTEGER PRIMARY KEY AUTOINCREMENT,
        workspace_id TEXT,
        target_user_id TEXT,
        logged_at INTEGER NOT NULL,
        envelope TEXT NOT NULL
      ) STRICT;
      CREATE INDEX events_of_workspace ON events (workspace_id)`,
    "index-events-of-aggregate": "CREATE INDEX events_of_aggregate ON events (envelope ->> 'aggregateId')",
  },
  provides: [provide(listeners, () => new Set()), provide(mergedEvents, () => ({}))],
  start: (plane) => runPeriodically(PRUNE_INTERVAL_MS, () => pruneEvents(plane)),
});

/** Call it inside the transaction of the write. A workspace-scoped caller serves as the audience. Returns its id. */
export function appendEvent(plane: ControlPlane, audience: EventAudience, event: NewEvent): string {
  const { tenantId, workspaceId, targetUserId } = audience;
  const { aggregateType, aggregateId, aggregateVersion, eventType, payload } = event;
  const time = plane.now();
  const eventId = newId();
  const { held } = plane.service(mergedEvents);
  if (held && eventType !== held.except) {
    held.last.set(JSON.stringify([workspaceId, targetUserId, aggregateType, eventType]), [audience, event]);
    return eventId;
  }
  const stored = JSON.stringify({
    eventId,
    tenantId,
    targetUserId,
    aggregateType,
    aggregateId,
    aggregateVersion,
    eventType,
    occurredAt: new Date(time).toISOString(),
    payload: workspaceId === undefined ? (payload ?? null) : { ...payload, workspaceId },
  });
  const { lastInsertRowid } = plane.sql
    .run`INSERT INTO events (workspace_id, target_user_id, logged_at, envelope)
    VALUES (${workspaceId ?? null}, ${targetUserId ?? null}, ${time}, ${stored})`;
  const subscribed = plane.service(listeners);
  if (subscribed.size === 0) return eventId;
  const logged = { workspaceId, envelope: toEnvelope(stored, lastInsertRowid) };
  for (const listener of subscribed) plane.afterCommit(() => subscribed.has(listener) && listener(logged));
  return eventId;
}

/** For what is deleted with all that was said in it. Clients that were away meanwhile read the rest. */
export function forgetEvents({ sql }: ControlPlane, aggregateId: string): void {
  sql.run`DELETE FROM events WHERE envelope ->> 'aggregateId' = ${aggregateId}`;
}

/**
 * Runs a synchronous bulk write and appends only the last of its events of each type, except one type. Use it
 * where their receivers just read a list again: thousands of events would keep every open page busy.
 */
export function mergeEvents<Result>(plane: ControlPlane, except: string, write: () => Result): Result {
  const merged = plane.service(mergedEvents);
  const last = new Map<string, readonly [EventAudience, NewEvent]>();
  merged.held = { except, last };
  let result: Result;
  try {
    result = write();
  } finally {
    delete merged.held;
  }
  for (const event of last.values()) appendEvent(plane, ...event);
  return result;
}

const toEnvelope = (stored: unknown, position: unknown): EventEnvelopeV1 => ({
  ...(JSON.parse(stored as string) as EventEnvelopeV1),
  cursor: String(position),
});

/** Calls the listener with each event of this process, in order, once it is committed. Returns the unsubscribe function. */
export function subscribeToEvents(plane: ControlPlane, listener: (event: LoggedEvent) => void): () => void {
  const subscribed = plane.service(listeners).add(listener);
  return () => void subscribed.delete(listener);
}

export interface PositionedEvent extends LoggedEvent {
  readonly position: number;
}

/** Everybody's events after the position, oldest first, for work that must miss none across restarts. */
export const eventsAfter = (
  { sql }: ControlPlane,
  position: number,
  limit = DEFAULT_READ_LIMIT,
): PositionedEvent[] =>
  sql.all`SELECT position, workspace_id, envelope FROM events
    WHERE position > ${position} ORDER BY position LIMIT ${limit}`.map((row) => ({
    position: row["position"] as number,
    workspaceId: (row["workspace_id"] as string | null) ?? undefined,
    envelope: toEnvelope(row["envelope"], row["position"]),
  }));

/** The filter of `readEvents`, for live events. The caller checks the reader's membership. */
export const isVisibleTo = ({ workspaceId, envelope }: LoggedEvent, reader: EventReader): boolean =>
  (workspaceId ?? reader.workspaceId) === reader.workspaceId &&
  (envelope.targetUserId ?? reader.actorId) === reader.actorId;

/** The cursor after which only future events come. */
export const latestCursor = ({ sql }: ControlPlane): string =>
  String(sql.get`SELECT seq FROM sqlite_sequence WHERE name = 'events'`?.["seq"] ?? 0);

/**
 * The reader's events after the cursor, oldest first. Undefined if the cursor is unknown or events after it
 * were pruned: the client has to reload its state.
 */
export function readEvents(
  plane: ControlPlane,
  { workspaceId, actorId }: EventReader,
  cursor: string,
  limit = DEFAULT_READ_LIMIT,
): readonly EventEnvelopeV1[] | undefined {
  const { sql } = plane;
  const latest = Number(latestCursor(plane));
  const oldest = Number(sql.get`SELECT min(position) AS oldest FROM events`?.["oldest"] ?? latest + 1);
  const after = Number(cursor);
  if (!/^\d+$/.test(cursor) || after > latest || after < oldest - 1) return undefined;
  return sql.all`SELECT position, envelope FROM events
    WHERE position > ${after} AND (workspace_id = ${workspaceId} OR workspace_id IS NULL)
      AND ifnull(target_user_id, ${actorId}) = ${actorId}
    ORDER BY position LIMIT ${limit}`.map((row) => toEnvelope(row["envelope"], row["position"]));
}
