/*
 * Stores the entries of a session's transcript and reads them back in batches or pages. Large
 * uploads are staged first, in rows under a key made of owner, session and upload id;
 * `writeTranscript` then moves them into the session, and what is never claimed expires. The
 * functions rely on callers for access checks, and `writeTranscript` also for the surrounding
 * transaction. Sequence numbers give entries their identity and order throughout.
 */
import {
  CLOUD_TRANSCRIPT_BATCH_LENGTH,
  MAX_CLOUD_TRANSCRIPT_BATCH_ENTRIES,
  transcriptEntryLength,
  type CloudHistoryPage,
  type CloudSessionWriteRequest,
  type CloudTranscriptEntry,
} from "@corvane/client-sdk/cloud/sessionRecords.ts";
import { CLOUD_CONTEXT_MARKER, cloudHistoryFromTranscript } from "@corvane/client-sdk/cloud/transcript.ts";
import { parseJson, present } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchHistoryPageRequest } from "@corvane/client-sdk/workbench/historyPages.ts";
import { historyPageFromEntries, MAXIMUM_SUMMARY } from "@corvane/client-sdk/workbench/historyPaging.ts";
import { WORKBENCH_STEERING_PREFIX } from "@corvane/client-sdk/workbench/messageIds.ts";
import { normalizeWorkbenchSearchText } from "@corvane/client-sdk/workbench/search.ts";
import { workbenchSquadHistoryContext } from "@corvane/client-sdk/workbench/squads.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";

const STAGED_LIFETIME_MS = 60 * 60_000;

/**
 * A NULL in the details column becomes undefined, which is how an entry without details looks
 * elsewhere.
 */
const toEntry = (row: Record<string, unknown>) =>
  present({ ...row, details: row["details"] ?? undefined }) as CloudTranscriptEntry;

/**
 * Events get NULL instead of text, which keeps them out of the session search.
 */
const searchText = ({ role, text }: CloudTranscriptEntry) =>
  role === "EVENT" ? null : normalizeWorkbenchSearchText(text);

export type SessionOwner = Pick<WorkspaceCaller, "tenantId" | "workspaceId" | "actorId">;

/** The prefix of all uploads to one session. */
export const stagingKey = ({ workspaceId, actorId }: SessionOwner, sessionId: string) =>
  `${workspaceId}/${actorId}/${sessionId.toLowerCase()}/`;

export function stageEntries(plane: ControlPlane, upload: string, entries: readonly CloudTranscriptEntry[]) {
  plane.transaction(() => {
    for (const entry of entries) {
      const { sequence, at, role, text, details = null } = entry;
      // The key is upload and sequence, so a batch sent twice replaces its rows instead of
      // doubling them, and renews their `staged_at`.
      plane.sql.run`INSERT OR REPLACE INTO cloud_staged_entries
        VALUES (${upload}, ${plane.now()}, ${sequence}, ${at}, ${role}, ${text}, ${details}, ${searchText(entry)})`;
    }
  });
}

export function dropAbandonedUploads({ sql, now }: ControlPlane): void {
  // Age counts per row. An upload that drags on for more than an hour can lose its first rows, and
  // the count in `writeTranscript` then refuses it.
  sql.run`DELETE FROM cloud_staged_entries WHERE staged_at < ${now() - STAGED_LIFETIME_MS}`;
}

export function deleteTranscript({ sql }: ControlPlane, session: number, staging: string): void {
  sql.run`DELETE FROM cloud_session_entries WHERE session = ${session}`;
  // Selects by prefix: every key that begins with `staging` sorts at or after it, and before
  // `staging~` as long as the upload id starts with a character below `~`, as letters, digits and
  // hyphens are.
  sql.run`DELETE FROM cloud_staged_entries WHERE upload >= ${staging} AND upload < ${`${staging}~`}`;
}

/**
 * Applies removals first, then the staged upload, then the entries sent along. Each step replaces
 * rows of the same sequence, so an entry in the request wins over a staged one.
 */
export function writeTranscript(
  { sql }: ControlPlane,
  session: number,
  staging: string,
  { entries, staged, base }: CloudSessionWriteRequest["transcript"],
): void {
  // Without a base, the write carries the whole transcript, so the old one goes entirely. With a
  // base, rows that are neither removed nor replaced stay.
  if (!base) sql.run`DELETE FROM cloud_session_entries WHERE session = ${session}`;
  for (const sequence of base?.removed ?? [])
    sql.run`DELETE FROM cloud_session_entries WHERE session = ${session} AND sequence = ${sequence}`;
  if (staged) {
    const upload = staging + staged.uploadId;
    const { changes } = sql.run`INSERT OR REPLACE INTO cloud_session_entries
      SELECT ${session}, sequence, at, role, text, details, search_text
      FROM cloud_staged_entries WHERE upload = ${upload}`;
    // Replaced rows count once, so the number of changes equals the number of staged rows. If a
    // batch is missing, the throw makes the transaction in `writeSession` undo the deletions above
    // too.
    if (changes !== staged.entries) throw new ApiError(422, "CLOUD_WORKBENCH_UPLOAD_INCOMPLETE");
    sql.run`DELETE FROM cloud_staged_entries WHERE upload = ${upload}`;
  }
  for (const entry of entries) {
    const { sequence, at, role, text, details = null } = entry;
    sql.run`INSERT OR REPLACE INTO cloud_session_entries
      VALUES (${session}, ${sequence}, ${at}, ${role}, ${text}, ${details}, ${searchText(entry)})`;
  }
}

/** The session's context travels as the last entry of its transcript. */
export function readContext({ sql }: ControlPlane, session: number): unknown {
  // Only the entry with the highest sequence is considered. If it is no event, or lacks the
  // marker, the session has no context.
  const last = sql.get`SELECT role, text FROM cloud_session_entries
    WHERE session = ${session} ORDER BY sequence DESC LIMIT 1`;
  const text = last?.["role"] === "EVENT" ? String(last["text"]) : "";
  return text.startsWith(CLOUD_CONTEXT_MARKER)
    ? parseJson(text.slice(CLOUD_CONTEXT_MARKER.length))
    : undefined;
}

/**
 * A reader continues by passing the last sequence it received, until `hasMore` is false.
 */
export function readBatch({ sql }: ControlPlane, session: number, afterSequence: number) {
  const entries: CloudTranscriptEntry[] = [];
  let length = 0;
  for (const row of sql.iterate`SELECT sequence, at, role, text, details FROM cloud_session_entries
    WHERE session = ${session} AND sequence > ${afterSequence} ORDER BY sequence`) {
    // Checked before a row is added, so the first entry goes out even if it alone exceeds the
    // length, and a batch may overshoot by its last entry. As this runs only when there is a
    // further row, `hasMore` is never true at the very end.
    if (length >= CLOUD_TRANSCRIPT_BATCH_LENGTH || entries.length === MAX_CLOUD_TRANSCRIPT_BATCH_ENTRIES)
      return { entries, hasMore: true };
    const entry = toEntry(row);
    entries.push(entry);
    length += transcriptEntryLength(entry);
  }
  return { entries, hasMore: false };
}

/** What the view of a squad at work shows of the latest turn, which may begin long before the page. */
function readSquadContext({ sql }: ControlPlane, session: number): CloudTranscriptEntry[] | undefined {
  // Finds the latest user message whose id does not begin with the steering prefix, for which
  // `instr` would give 1. `json_valid` keeps malformed details from raising an error, and the
  // empty string stands in for a missing id, as a NULL comparison would drop the row.
  const start = sql.get`SELECT sequence FROM cloud_session_entries
    WHERE session = ${session} AND role = 'USER'
      AND instr(coalesce(iif(json_valid(details), details ->> '$.messageId', NULL), ''), ${WORKBENCH_STEERING_PREFIX}) <> 1
    ORDER BY sequence DESC LIMIT 1`;
  // Without such a message the turn starts at 0, which takes in the transcript from there on.
  const turn = sql.all`SELECT sequence, at, role, text, details FROM cloud_session_entries
    WHERE session = ${session} AND sequence >= ${Number(start?.["sequence"] ?? 0)} ORDER BY sequence`.map(
    toEntry,
  );
  const context = workbenchSquadHistoryContext(cloudHistoryFromTranscript(turn) as StructuredHistoryEntry[]);
  const sequences = new Set(context.map(({ sequence }) => sequence));
  // The context serves only to pick sequences; what is returned are the stored entries themselves.
  return sequences.size > 0 ? turn.filter(({ sequence }) => sequences.has(sequence)) : undefined;
}

/** Chooses the page from an outline of the history, and reads only that page whole. */
export function readHistoryPage(
  plane: ControlPlane,
  session: number,
  request: WorkbenchHistoryPageRequest,
): CloudHistoryPage {
  const { sql } = plane;
  // The outline holds the start of each user message and an empty text for everything else, so
  // long answers are not loaded just to find page borders. Events without details are left out and
  // do not count towards the page.
  const outline = sql.all`SELECT sequence, at, iif(role = 'USER', 'user-message', 'thought') AS kind,
      iif(role = 'USER', substr(text, 1, ${MAXIMUM_SUMMARY}), '') AS text
    FROM cloud_session_entries WHERE session = ${session} AND (role <> 'EVENT' OR details IS NOT NULL)
    ORDER BY sequence` as unknown as StructuredHistoryEntry[];
  const page = historyPageFromEntries(outline, request);
  // An empty page has no borders. The defaults then ask for sequences between 1 and 0, which
  // matches no row.
  const { oldestSequence = 1, newestSequence = 0, total, hasMoreBefore, hasMoreAfter, navigation } = page;
  // Reads the whole range, so events that the outline left out come along if they lie between its
  // borders.
  const entries = sql.all`SELECT sequence, at, role, text, details FROM cloud_session_entries
    WHERE session = ${session} AND sequence BETWEEN ${oldestSequence} AND ${newestSequence} ORDER BY sequence`;
  return {
    entries: entries.map(toEntry),
    squadContext: request.includeNavigation ? readSquadContext(plane, session) : undefined,
    total,
    hasMoreBefore,
    hasMoreAfter,
    navigation: navigation && { ...navigation, turns: [...navigation.turns] },
  };
}
