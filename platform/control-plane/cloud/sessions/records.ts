/*
 * Keeps one row per cloud session, with the record as JSON beside the columns that searching and
 * sorting need. A write looks up the row, decides whether it may replace the record and which
 * version results, stores the transcript, and saves the record last because its context is read
 * back from the stored entries. A deleted session stays as a row without a record: reads treat it
 * as missing, writes as a conflict, and `listSessions` reports its id. Changes run in
 * transactions, so record and transcript change together or not at all.
 */
import type {
  CloudSessionPage,
  CloudSessionRecord,
  CloudSessionWriteRequest,
} from "@corvane/client-sdk/cloud/sessionRecords.ts";
import type { CloudSessionQuery } from "@corvane/client-sdk/controlPlane/operations/cloudSessions.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  CLOUD_WORKBENCH_SESSION_AGGREGATE,
  CLOUD_WORKBENCH_SESSION_STATE_CHANGED,
} from "@corvane/client-sdk/workbench/cloudSessionEvents.ts";
import {
  normalizeWorkbenchSearchText,
  workbenchSearchSnippet,
} from "@corvane/client-sdk/workbench/search.ts";
import { appendEvent } from "../../events/eventLog.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { allRows, fragment } from "../../storage/fragments.ts";
import {
  deleteTranscript,
  readContext,
  stagingKey,
  writeTranscript,
  type SessionOwner,
} from "./transcripts.ts";

const MAX_DELETED_IDS = 500;

const toRecord = (json: unknown) => JSON.parse(json as string) as CloudSessionRecord;

/** Without a record, the session was deleted. */
export function findSession(
  { sql }: ControlPlane,
  { workspaceId, actorId }: SessionOwner,
  sessionId: string,
) {
  // Ids are stored in lower case, so the lookup lowers its argument too. The result has three
  // forms: undefined for an unknown session, a key without a record for a deleted one, and both
  // for a live one.
  const row = sql.get`SELECT key, record FROM cloud_sessions
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND id = ${sessionId.toLowerCase()}`;
  return row && { key: row["key"] as number, record: row["record"] ? toRecord(row["record"]) : undefined };
}

export function requireSession(plane: ControlPlane, caller: WorkspaceCaller, sessionId: string) {
  const found = findSession(plane, caller, sessionId);
  // Unknown and deleted sessions give the same 404.
  if (!found?.record) throw new ApiError(404, "CLOUD_WORKBENCH_SESSION_NOT_FOUND");
  return { key: found.key, record: found.record };
}

/**
 * Guards against overwriting what the writer has not seen. A handoff must name the current origin
 * and version; any other write must come from the last uploader or expect the current version. For
 * a new session there is no current version, so a plain write passes only if it expects none.
 */
function mayReplace(current: CloudSessionRecord | undefined, write: CloudSessionWriteRequest): boolean {
  const { expectedUpdatedAt, handoff, uploaderId, transcript } = write;
  // A partial transcript fits only the revision it was computed from: one based on revision 4 is
  // refused once 5 is stored, since its removals and additions would land among other entries.
  if (transcript.base && transcript.base.revision !== current?.revision) return false;
  if (handoff) return handoff.fromOrigin === current?.origin && handoff.fromUpdatedAt === current.updatedAt;
  // Without the check for undefined, a write without an uploader id would match a record that has
  // none either.
  const followsOwnUpload = uploaderId !== undefined && uploaderId === current?.uploaderId;
  return followsOwnUpload || expectedUpdatedAt === current?.updatedAt;
}

/**
 * The holder of a session may amend its version, so that the version stays its local record's `updatedAt`
 * and a restarted desktop still knows it for its own. Every other write moves the version on.
 */
function nextVersion(current: CloudSessionRecord | undefined, write: CloudSessionWriteRequest): number {
  if (!current) return write.updatedAt;
  const isAmendment = write.uploaderId !== undefined && write.updatedAt === current.updatedAt;
  // With a current version of 1000, a write at 900 becomes 1001 and one at 1500 stays 1500. A
  // write at exactly 1000 stays 1000 if it carries an uploader id and becomes 1001 if not.
  return isAmendment ? current.updatedAt : Math.max(write.updatedAt, current.updatedAt + 1);
}

export function writeSession(
  plane: ControlPlane,
  caller: SessionOwner,
  sessionId: string,
  write: CloudSessionWriteRequest,
): CloudSessionRecord {
  if (!isUuid(sessionId)) throw new ApiError(400, "REQUEST_INVALID");
  const { tenantId, workspaceId, actorId } = caller;
  const { origin, prompt, state, createdAt, uploaderId, contextUsage } = write;
  const id = sessionId.toLowerCase();
  return plane.transaction(() => {
    const found = findSession(plane, caller, id);
    const current = found?.record;
    // A row without a record belongs to a deleted session, which no write may revive.
    if ((found && !current) || !mayReplace(current, write))
      throw new ApiError(409, "CLOUD_WORKBENCH_SESSION_CONFLICT");
    const updatedAt = nextVersion(current, write);
    // A holder that does not know the new title yet must not put the old one back.
    const holderTitle = write.title === current?.holderTitle ? current.holderTitle : undefined;
    // After a rename from "A" to "B", the record holds title "B" and holderTitle "A". A write that
    // still says "A" keeps "B"; one that says "C" sets "C" and ends the special case.
    const title = holderTitle === undefined ? write.title : (current?.title ?? write.title);
    // The row comes first, still without its new record, because the transcript entries are stored
    // under its key. On conflict the existing row keeps that key.
    const key = plane.sql
      .get`INSERT INTO cloud_sessions (workspace_id, actor_id, id, updated_at, search_title)
      VALUES (${workspaceId}, ${actorId}, ${id}, ${updatedAt}, ${normalizeWorkbenchSearchText(title)})
      ON CONFLICT DO UPDATE SET updated_at = excluded.updated_at, search_title = excluded.search_title
      RETURNING key`?.["key"] as number;
    writeTranscript(plane, key, stagingKey(caller, id), write.transcript);
    // Built after `writeTranscript`, as `readContext` looks at the entries just stored. The first
    // creation time stays, the revision counts up from 1, and a write without `contextUsage` keeps
    // the stored one.
    const record: CloudSessionRecord = {
      id,
      origin,
      title,
      prompt,
      state,
      createdAt: current?.createdAt ?? createdAt,
      updatedAt,
      revision: (current?.revision ?? 0) + 1,
      uploaderId,
      holderTitle,
      context: readContext(plane, key),
      contextUsage: contextUsage ?? current?.contextUsage,
    };
    plane.sql.run`UPDATE cloud_sessions SET record = ${JSON.stringify(record)} WHERE key = ${key}`;
    // An amendment leaves the version as it was, so no event announces it. A new session has no
    // current version and always gets its event.
    if (updatedAt === current?.updatedAt) return record;
    appendEvent(
      plane,
      { tenantId, workspaceId, targetUserId: actorId },
      {
        aggregateType: CLOUD_WORKBENCH_SESSION_AGGREGATE,
        aggregateId: id,
        aggregateVersion: updatedAt,
        eventType: CLOUD_WORKBENCH_SESSION_STATE_CHANGED,
        payload: { origin, state, updatedAt },
      },
    );
    return record;
  });
}

/** Keeps version and revision, so that the holder's next write still follows its last one. */
export function renameSession(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  sessionId: string,
  title: string,
): CloudSessionRecord {
  return plane.transaction(() => {
    const { key, record } = requireSession(plane, caller, sessionId);
    // The first holder title survives further renames: "A" to "B" to "C" still leaves "A", the
    // title that the holder last wrote.
    const renamed = { ...record, title, holderTitle: record.holderTitle ?? record.title };
    plane.sql.run`UPDATE cloud_sessions
      SET record = ${JSON.stringify(renamed)}, search_title = ${normalizeWorkbenchSearchText(title)}
      WHERE key = ${key}`;
    return renamed;
  });
}

export function deleteSession(plane: ControlPlane, caller: WorkspaceCaller, sessionId: string): void {
  plane.transaction(() => {
    const { key } = requireSession(plane, caller, sessionId);
    // `updated_at` now holds the time of deletion, by which `listSessions` picks the latest
    // deleted ids.
    plane.sql.run`UPDATE cloud_sessions SET record = NULL, search_title = '', updated_at = ${plane.now()}
      WHERE key = ${key}`;
    deleteTranscript(plane, key, stagingKey(caller, sessionId));
  });
}

/**
 * The title wins if it holds all the words. Otherwise the message with the most of them is taken,
 * and the earliest among equals: for three words, a message with two beats an earlier one with
 * one. If no message holds any, the title serves as the snippet after all.
 */
function searchMatch({ sql }: ControlPlane, key: number, { title }: CloudSessionRecord, query: string) {
  const [searched, words] = [normalizeWorkbenchSearchText(title), query.split(" ")];
  const message =
    !words.every((word) => searched.includes(word)) &&
    sql.get`SELECT sequence, text,
        (SELECT count(*) FROM json_each(${JSON.stringify(words)}) WHERE instr(search_text, value)) AS held
      FROM cloud_session_entries WHERE session = ${key} AND held > 0 ORDER BY held DESC, sequence LIMIT 1`;
  if (!message) return { match: "title" as const, snippet: workbenchSearchSnippet(title, query) };
  const snippet = workbenchSearchSnippet(message["text"] as string, query);
  return { match: "content" as const, snippet, sequence: message["sequence"] };
}

/**
 * Newest first. A query looks through titles and messages for all its words, in any order; behind what has them
 * together comes what has them apart.
 */
export function listSessions(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  { query: given, page: requestedPage, pageSize, sessionIds }: CloudSessionQuery,
): CloudSessionPage {
  // Normalized like the stored search columns, as `instr` compares exact characters.
  const query = normalizeWorkbenchSearchText(given);
  const words = JSON.stringify(query.split(" "));
  // No list means no restriction, while an empty list becomes `[]` and matches nothing.
  const ids = sessionIds ? JSON.stringify(sessionIds) : null;
  // True if the title, or one single message, holds every word. The `IS NOT NULL` is needed: for a
  // NULL text `instr` gives NULL, the inner query finds no missing word, and an event would seem
  // to hold them all.
  const isTogether = fragment`(${query} = ''
    OR NOT EXISTS (SELECT 1 FROM json_each(${words}) WHERE NOT instr(search_title, value))
    OR EXISTS (SELECT 1 FROM cloud_session_entries WHERE session = cloud_sessions.key
      AND search_text IS NOT NULL AND NOT EXISTS (SELECT 1 FROM json_each(${words}) WHERE NOT instr(search_text, value))))`;
  // Each word must occur in the title or in some message. For "red fox", a session with "red" in
  // its title and "fox" in a message is found, but sorts behind one whose title has both. Only
  // keys are collected here; records are parsed just for the requested page.
  const keys = allRows(
    plane,
    fragment`SELECT key FROM cloud_sessions
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND record IS NOT NULL
        AND (${ids} IS NULL OR id IN (SELECT value FROM json_each(${ids})))
        AND (${query} = '' OR NOT EXISTS (SELECT 1 FROM json_each(${words}) AS word
          WHERE NOT instr(search_title, word.value) AND NOT EXISTS (SELECT 1 FROM cloud_session_entries
            WHERE session = cloud_sessions.key AND instr(search_text, word.value))))
      ORDER BY ${isTogether} DESC, updated_at DESC, key DESC`,
  ).map((row) => row["key"] as number);
  // With 45 hits and 20 to a page, a request for page 9 gets page 3. Without hits the last page
  // would be 0, so the outer `Math.max` keeps it at 1.
  const page = Math.max(1, Math.min(requestedPage, Math.ceil(keys.length / pageSize)));
  const items = keys.slice((page - 1) * pageSize, page * pageSize).map((key) => {
    const record = toRecord(plane.sql.get`SELECT record FROM cloud_sessions WHERE key = ${key}`?.["record"]);
    return query ? { ...record, searchMatch: searchMatch(plane, key, record, query) } : record;
  });
  // Neither the query nor the list of ids narrows these, so a filtered request also learns of the
  // latest deletions.
  const deletedIds = plane.sql.all`SELECT id FROM cloud_sessions
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND record IS NULL
    ORDER BY updated_at DESC LIMIT ${MAX_DELETED_IDS}`.map((row) => row["id"] as string);
  return { items, total: keys.length, page, pageSize, deletedIds };
}
