/*
 * Keeps the insights made for conversations in one SQLite file below the root, with a row for each
 * owner, conversation, locale and sequence number. Opening a store makes the folder, then the
 * database, and returns records bound to one conversation and locale, which the caller has to
 * dispose of. The removing functions open a connection of their own and delete by owner or by
 * session. JSON files in one folder per conversation are an older form, which can still be read
 * and removed.
 */
import { existsSync } from "node:fs";
import { glob, mkdir, rm } from "node:fs/promises";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { InsightRecords, InsightScope, InsightStore } from "../../main/todayHome/insights.ts";
import { eraseDeleted } from "../files/eraseDeleted.ts";
import { readTextIfPresent } from "../files/readText.ts";

/** Insights can be made again, so losing the last ones in a power failure is harmless. */
const SCHEMA = `
  PRAGMA busy_timeout = 3000;
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS today_insight_batches (
    tenant_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    session_id TEXT NOT NULL,
    locale TEXT NOT NULL,
    through_sequence INTEGER NOT NULL,
    source_hash TEXT NOT NULL,
    batch_json TEXT NOT NULL,
    generated_at TEXT NOT NULL,
    PRIMARY KEY (tenant_id, actor_id, workspace_id, session_id, locale, through_sequence)
  ) STRICT`;

/**
 * The placeholders stand in the order of the conversation array in openRecords, which also fills
 * the first five columns of an insert. Change them together.
 */
const OF_CONVERSATION =
  "tenant_id = ? AND actor_id = ? AND workspace_id = ? AND session_id = ? AND locale = ?";

/**
 * Ends in the middle of the conflict clause: save adds NOTHING, or REPLACE adds an UPDATE. A
 * conflict means that all six columns of the primary key agree. The nine values follow the table's
 * column order.
 */
const INSERT = "INSERT INTO today_insight_batches VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO";
const REPLACE = `${INSERT} UPDATE SET source_hash = excluded.source_hash, batch_json = excluded.batch_json,
  generated_at = excluded.generated_at`;

const databaseIn = (root: string) => path.join(root, "today-insights.sqlite3");

function openDatabase(file: string): DatabaseSync {
  const database = new DatabaseSync(file);
  // If the schema fails, no caller ever gets the connection, so it has to be closed here.
  try {
    database.exec(SCHEMA);
    return database;
  } catch (failure) {
    database.close();
    throw failure;
  }
}

/** Those that made them are gone, so nobody would ever see or replace them. */
function remove(root: string, condition: string, ...values: readonly string[]): void {
  // Opening would create the file, and a removal shouldn't leave a new empty database behind.
  if (!existsSync(databaseIn(root))) return;
  using database = openDatabase(databaseIn(root));
  // The condition becomes part of the SQL, so it must be a constant from this module; values go
  // through placeholders.
  const { changes } = database.prepare(`DELETE FROM today_insight_batches WHERE ${condition}`).run(...values);
  if (changes !== 0) eraseDeleted(database);
}

/** Returns the folder in which earlier releases kept a member's insights. */
export function removeInsightsOf(
  root: string,
  { tenantId, actorId, workspaceId }: WorkbenchOwnerScope,
): readonly string[] {
  remove(root, "tenant_id = ? AND actor_id = ? AND workspace_id = ?", tenantId, actorId, workspaceId);
  return [path.join(root, tenantId, actorId, workspaceId)];
}

export async function removeConversationInsights(root: string, sessionId: string): Promise<void> {
  remove(root, "session_id = ?", sessionId);
  // The three stars are the tenant, actor and workspace folders. Matches are relative to cwd,
  // hence the join with the root.
  for await (const folder of glob(`*/*/*/${sessionId}`, { cwd: root }))
    await rm(path.join(root, folder), { recursive: true, force: true });
}

function openRecords(file: string, scope: InsightScope, locale: string): InsightRecords {
  const database = openDatabase(file);
  const conversation = [scope.tenantId, scope.actorId, scope.workspaceId, scope.sessionId, locale];
  const select = (columns: string, rest = "") =>
    database.prepare(`SELECT ${columns} FROM today_insight_batches WHERE ${OF_CONVERSATION} ${rest}`);
  return {
    sourceHashes: () =>
      new Map(
        select("through_sequence, source_hash")
          .all(...conversation)
          .map((row) => [row["through_sequence"] as number, row["source_hash"] as string]),
      ),
    read: (throughSequence) =>
      select("batch_json", "AND through_sequence = ?").get(...conversation, throughSequence)?.[
        "batch_json"
      ] as string | undefined,
    readAll: () =>
      select("batch_json", "ORDER BY through_sequence DESC")
        .all(...conversation)
        .map((row) => row["batch_json"] as string),
    save(batches, keepExisting = false) {
      const statement = database.prepare(keepExisting ? `${INSERT} NOTHING` : REPLACE);
      // Takes the write lock at once, so waiting for another connection happens here and not
      // halfway through the batches. They are saved together or not at all.
      database.exec("BEGIN IMMEDIATE");
      try {
        for (const { sourceHash, batch } of batches) {
          const { throughSequence, generatedAt } = batch;
          statement.run(...conversation, throughSequence, sourceHash, JSON.stringify(batch), generatedAt);
        }
        database.exec("COMMIT");
      } catch (failure) {
        // SQLite ends the transaction by itself after some errors; a ROLLBACK would then throw and
        // hide the first failure.
        if (database.isTransaction) database.exec("ROLLBACK");
        throw failure;
      }
    },
    [Symbol.dispose]: () => database.close(),
  };
}

export const createInsightStore = (root: string): InsightStore => ({
  async open(scope, locale) {
    // Has to come first, as SQLite creates a missing file but not its folder. The mode applies to
    // newly made folders only.
    await mkdir(root, { recursive: true, mode: 0o700 });
    return openRecords(databaseIn(root), scope, locale);
  },
  readOlderFile: ({ tenantId, actorId, workspaceId, sessionId }, locale) =>
    readTextIfPresent(path.join(root, tenantId, actorId, workspaceId, sessionId, `${locale}.json`)),
});
