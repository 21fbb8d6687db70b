/*
 * Derives the queue from the stored history on every call instead of keeping a list of it. One
 * shared query finds the owner's messages and joins them with two tables: a checkpoint with the
 * latest result for a message, and blocks that hold a certain text back. Reading a page only looks
 * at that state; marking, retrying and skipping change it, each in a transaction and after the
 * owner check. Both tables are matched by digest as well as by place, so a result or block for an
 * earlier text has no effect.
 */
import { randomUUID } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import {
  isWorkbenchOwnerScope,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { textOf } from "@corvane/client-sdk/validation/values.ts";
import type {
  WorkbenchMemorySource,
  CompanionMemorySourcePage,
} from "../../../../main/workbench/sessionStore.ts";
import { transaction, type SessionFolder } from "../folder.ts";

/**
 * What the user has said, as a queue from which their companion learns. A message's checkpoint belongs to its
 * text: once that changes, the message is new.
 */

type SourceId = Pick<WorkbenchMemorySource, "sessionId" | "sourceSequence" | "contentHash">;

/** Versions of two runs are never equal. */
const epoch = randomUUID();
const isDigest = textOf(/^[0-9a-f]{64}$/);
/**
 * Only whole numbers from 1 up pass; zero, fractions and NaN don't.
 */
const isPageNumber = (value: number, maximum = Number.MAX_SAFE_INTEGER) =>
  Number.isSafeInteger(value) && value >= 1 && value <= maximum;

/**
 * These are put into the SQL text between single quotes, so a state must not contain one.
 */
const FINISHED = [
  "completed",
  "completed_degraded",
  "failed",
  "cancelled",
  "usage_limited",
  "budget_limited",
];

/**
 * Without running turns only what is finished or answered counts. Where the user has refused to have something
 * remembered, only plain requests do.
 */
function memorySourceQuery(owner: WorkbenchOwnerScope, includeRunning = false) {
  const states = FINISHED.map((state) => `'${state}'`).join(", ");
  // Any later final answer settles a message, not just the next entry: with messages at 1 and 3
  // and an answer at 4, both are settled. A message at 6 then waits for an answer or for the
  // session to finish.
  const settled = `(session.summary_json ->> '$.state' IN (${states}) OR EXISTS (
    SELECT 1 FROM workbench_effective_history AS answer
    WHERE answer.session_id = message.session_id AND answer.sequence > message.sequence
      AND answer.kind = 'agent-message' AND answer.entry_json ->> '$.messagePhase' = 'final_answer'))`;
  // Refusals are looked for in all the user's messages, the unsettled ones included, so one takes
  // effect before its turn has been answered. Only after that are unsettled and blank messages
  // dropped. A checkpoint whose digest differs isn't joined, which makes a changed message pending
  // again. The companion_memory functions aren't part of SQLite and must be registered on the
  // connection before this is prepared.
  const sql = `WITH messages AS MATERIALIZED (
      SELECT message.session_id, message.sequence, message.occurred_at,
        coalesce(message.entry_json ->> '$.userText', message.entry_json ->> '$.text') AS text,
        ${includeRunning ? "TRUE" : settled} AS is_settled
      FROM workbench_listed_sessions AS session
      JOIN workbench_effective_history AS message ON message.session_id = session.id
      WHERE session.workspace_id = ? AND session.owner_tenant = ? AND session.owner_workspace = ?
        AND session.owner_actor = ? AND session.experience IN ('workbench', 'digital-companion')
        AND message.kind = 'user-message'
    ), unremembered AS MATERIALIZED (
      SELECT DISTINCT session_id FROM messages WHERE companion_memory_refused(text)
    ), digests AS MATERIALIZED (
      SELECT *, companion_memory_digest(text) AS digest FROM messages
      WHERE is_settled AND trim(text) <> ''
        AND (session_id NOT IN (SELECT session_id FROM unremembered) OR companion_memory_requested(text))
    ), sources AS MATERIALIZED (
      SELECT digests.*, coalesce(checkpoint.status, 'pending') AS sync_status,
        coalesce(checkpoint.error_code, '') AS error_code,
        coalesce(checkpoint.status, 'pending') IN ('pending', 'failed') AND NOT EXISTS (
          SELECT 1 FROM companion_memory_source_blocked AS blocked
          WHERE blocked.session_id = digests.session_id AND blocked.sequence = digests.sequence
            AND blocked.digest = digests.digest) AS is_runnable
      FROM digests LEFT JOIN companion_memory_source_checkpoint AS checkpoint
        ON checkpoint.session_id = digests.session_id AND checkpoint.sequence = digests.sequence
          AND checkpoint.digest = digests.digest
    )`;
  const { tenantId, workspaceId, actorId } = owner;
  // In the order of the placeholders; the workspace is there twice, for the session's own and for
  // its owner's.
  return { sql, parameters: [workspaceId, tenantId, workspaceId, actorId] };
}

function requireOwner(workspaceId: string, owner: WorkbenchOwnerScope): void {
  if (!isWorkbenchOwnerScope(owner) || owner.workspaceId !== workspaceId)
    throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
}

/**
 * The rest completes the WITH clause, and its values are bound after the owner's four. All rows
 * are read before this returns, so callers can write to the tables that the query reads while they
 * loop over the result.
 */
const query = (
  { database }: SessionFolder,
  { sql, parameters }: ReturnType<typeof memorySourceQuery>,
  rest: string,
  ...values: readonly SQLInputValue[]
) => database.prepare(`${sql} ${rest}`).all(...parameters, ...values);

export function memorySourcesPage(
  folder: SessionFolder,
  workspaceId: string,
  page: number,
  pageSize: number,
  owner: WorkbenchOwnerScope,
): CompanionMemorySourcePage {
  requireOwner(workspaceId, owner);
  if (!isPageNumber(page) || !isPageNumber(pageSize, 100)) throw new Error("WORKBENCH_PAGE_INVALID");
  const sources = memorySourceQuery(owner);
  // SQLite's total() gives 0 when there are no sources, where sum() would give NULL.
  const [counts = {}] = query(
    folder,
    sources,
    `SELECT count(*) AS total, total(sync_status IN ('completed', 'disabled')) AS processed,
      total(sync_status = 'failed') AS failed, total(is_runnable) AS runnable,
      (SELECT error_code FROM sources WHERE sync_status = 'failed'
        ORDER BY occurred_at DESC, session_id, sequence DESC LIMIT 1) AS error_code FROM sources`,
  );
  const [total, processed, failed, runnable] = ["total", "processed", "failed", "runnable"].map((name) =>
    Number(counts[name]),
  ) as [number, number, number, number];
  // A page past the end becomes the last one: 5 runnable sources at 2 to a page make 3 pages, so
  // page 9 turns into 3. With nothing runnable it's page 1.
  const current = Math.min(page, Math.max(1, Math.ceil(runnable / pageSize)));
  // Failed sources queue behind the pending ones, so a message that keeps failing doesn't stand in
  // the way of the others. Session and sequence settle ties in time, which keeps the pages from
  // overlapping.
  const items = query(
    folder,
    sources,
    `SELECT * FROM sources WHERE is_runnable
      ORDER BY sync_status = 'failed', occurred_at DESC, session_id, sequence DESC LIMIT ? OFFSET ?`,
    pageSize,
    (current - 1) * pageSize,
  ).map((row) => ({
    sessionId: String(row["session_id"]),
    sourceSequence: Number(row["sequence"]),
    text: String(row["text"]),
    contentHash: String(row["digest"]),
    occurredAt: Number(row["occurred_at"]),
  }));
  // Failures are told only when nothing can run any more. With 2 sources, one completed and one
  // failed and blocked, 0 are runnable and 2 > 1, so it's stuck; after a retry the failed one is
  // runnable and the count shows 0. The general code below stands in when sources are blocked but
  // none of them has failed itself.
  const isStuck = runnable === 0 && total > processed;
  // Counts the rows changed since the connection was opened, so any write through it gives a new
  // version. The count starts over with a new connection, which is why the epoch stands before it.
  const changes = folder.sql.get`SELECT total_changes() AS count`;
  return {
    version: `${epoch}:${String(changes?.["count"])}`,
    total,
    processed,
    pending: total - processed,
    failed: isStuck ? failed : 0,
    page: current,
    pageSize,
    items,
    errorCode: isStuck ? String(counts["error_code"] ?? "COMPANION_MEMORY_LOCAL_SOURCE_BLOCKED") : "",
  };
}

/** A failure holds back everything that is outstanding, until the user tries again. */
export function markMemorySource(
  folder: SessionFolder,
  workspaceId: string,
  { sessionId, sourceSequence, contentHash }: SourceId,
  status: "completed" | "failed",
  errorCode: string,
  owner: WorkbenchOwnerScope,
): void {
  requireOwner(workspaceId, owner);
  if (!["completed", "failed"].includes(status) || !isDigest(contentHash))
    throw new Error("COMPANION_MEMORY_LOCAL_SOURCE_INVALID");
  transaction(folder, () => {
    // Looked up within the transaction, so the digest that is compared is the one the result is
    // stored for. A message that is gone or no longer a source has no row and fails the same way.
    const sources = memorySourceQuery(owner);
    const found = query(
      folder,
      sources,
      "SELECT digest FROM sources WHERE session_id = ? AND sequence = ?",
      sessionId,
      sourceSequence,
    );
    // The result is that of an earlier text.
    if (found[0]?.["digest"] !== contentHash) throw new Error("COMPANION_MEMORY_LOCAL_SOURCE_CHANGED");
    // There is one checkpoint for each message, so a result for a new text takes the place of the
    // old one. Reporting the same result again changes no row, and so leaves the page's version as
    // it was.
    folder.sql
      .run`INSERT INTO companion_memory_source_checkpoint (session_id, sequence, digest, status, error_code)
      VALUES (${sessionId}, ${sourceSequence}, ${contentHash}, ${status}, ${errorCode})
      ON CONFLICT (session_id, sequence) DO UPDATE
      SET digest = excluded.digest, status = excluded.status, error_code = excluded.error_code
      WHERE (digest, status, error_code) <> (excluded.digest, excluded.status, excluded.error_code)`;
    if (status === "completed") return;
    // The query runs afresh and sees the checkpoint just written, so the failed message is blocked
    // along with the pending ones. Messages that become sources later aren't blocked by this.
    for (const source of query(
      folder,
      sources,
      "SELECT session_id, sequence, digest FROM sources WHERE sync_status NOT IN ('completed', 'disabled')",
    ))
      folder.sql.run`INSERT OR IGNORE INTO companion_memory_source_blocked (session_id, sequence, digest)
          VALUES (${source["session_id"] ?? null}, ${source["sequence"] ?? null}, ${source["digest"] ?? null})`;
  });
}

/**
 * Lifts the blocks but leaves the checkpoints: what failed still counts as failed, yet is runnable
 * again and comes after the pending sources.
 */
export function retryMemorySources(
  folder: SessionFolder,
  workspaceId: string,
  owner: WorkbenchOwnerScope,
): void {
  requireOwner(workspaceId, owner);
  transaction(folder, () => {
    for (const source of query(
      folder,
      memorySourceQuery(owner),
      "SELECT session_id, sequence, digest FROM sources",
    ))
      folder.sql
        .run`DELETE FROM companion_memory_source_blocked WHERE session_id = ${source["session_id"] ?? null}
        AND sequence = ${source["sequence"] ?? null} AND digest = ${source["digest"] ?? null}`;
  });
}

/** What is said while learning is paused is never learned, the running turn's message included. */
export function skipMemorySources(
  folder: SessionFolder,
  workspaceId: string,
  owner: WorkbenchOwnerScope,
): void {
  requireOwner(workspaceId, owner);
  transaction(folder, () => {
    // Failed sources are disabled as well, their checkpoint being replaced. Disabled ones count as
    // processed and are no longer runnable, so blocks left on them don't matter.
    for (const source of query(
      folder,
      memorySourceQuery(owner, true),
      "SELECT session_id, sequence, digest FROM sources WHERE sync_status NOT IN ('completed', 'disabled')",
    ))
      folder.sql.run`INSERT OR REPLACE INTO companion_memory_source_checkpoint
        (session_id, sequence, digest, status, error_code) VALUES (${source["session_id"] ?? null},
          ${source["sequence"] ?? null}, ${source["digest"] ?? null}, 'disabled', '')`;
  });
}
