import type { DatabaseSync } from "node:sqlite";

/**
 * The tables of the index. Whatever a conversation says stays in its log: a history row only records where
 * an entry lies. Rows without a place are of older indexes, which held the texts themselves.
 */

const SCHEMA_VERSION = 3;

const INDEX_UNSUPPORTED = "WORKBENCH_SESSION_INDEX_UNSUPPORTED";

const session = "session_id TEXT NOT NULL REFERENCES workbench_sessions(id) ON DELETE CASCADE";
const onlyOneOfSession = "session_id TEXT PRIMARY KEY REFERENCES workbench_sessions(id) ON DELETE CASCADE";

const TABLES = `
  CREATE TABLE IF NOT EXISTS workbench_sessions (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    revision INTEGER NOT NULL,
    summary_json TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS workbench_sessions_workspace_updated
    ON workbench_sessions (workspace_id, updated_at DESC);

  CREATE TABLE IF NOT EXISTS workbench_history (
    ${session},
    history_index INTEGER NOT NULL,
    sequence INTEGER NOT NULL,
    occurred_at INTEGER NOT NULL,
    kind TEXT NOT NULL,
    entry_json TEXT NOT NULL,
    search_text TEXT NOT NULL,
    PRIMARY KEY (session_id, history_index)
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS workbench_history_session_sequence
    ON workbench_history (session_id, sequence);

  CREATE TABLE IF NOT EXISTS workbench_outputs (${onlyOneOfSession}, output_json TEXT) STRICT;
  CREATE TABLE IF NOT EXISTS workbench_history_state (
    ${onlyOneOfSession},
    revision INTEGER NOT NULL,
    history_length INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS companion_memory_source_checkpoint (
    ${session},
    sequence INTEGER NOT NULL,
    digest TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('completed', 'failed', 'disabled')),
    error_code TEXT NOT NULL,
    PRIMARY KEY (session_id, sequence)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS companion_memory_source_blocked (
    ${session},
    sequence INTEGER NOT NULL,
    digest TEXT NOT NULL,
    PRIMARY KEY (session_id, sequence, digest)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS companion_memory_source_control (
    id INTEGER PRIMARY KEY CHECK (id = 1)
  ) STRICT;

  INSERT OR IGNORE INTO companion_memory_source_blocked (session_id, sequence, digest)
    SELECT session_id, sequence, digest FROM companion_memory_source_checkpoint
    WHERE status = 'failed' AND NOT EXISTS (SELECT 1 FROM companion_memory_source_control);
  INSERT OR IGNORE INTO companion_memory_source_control (id) VALUES (1);
`;

/** Added to tables that older releases made. */
const LATER_COLUMNS = {
  workbench_history: ["log_offset INTEGER", "log_length INTEGER", "entry_digest TEXT"],
  workbench_history_state: [
    // How long the log was: as long as it still is, the index shows all of it.
    "log_end INTEGER",
    // Changes whenever the conversation's rows are rebuilt.
    "generation INTEGER",
  ],
};

/** What a summary says; nothing of one that is damaged. */
const inSummary = (member: string) =>
  `CASE WHEN json_valid(summary_json) THEN summary_json ->> '$.${member}' END`;
const experience = `coalesce(${inSummary("experience")}, 'workbench')`;
const [tenant = "", workspace = "", actor = ""] = ["tenantId", "workspaceId", "actorId"].map((member) =>
  inSummary(`ownerScope.${member}`),
);

const LATER_INDEXES = `
  CREATE INDEX IF NOT EXISTS workbench_history_session_position
    ON workbench_history (session_id, history_index DESC, sequence);
  CREATE INDEX IF NOT EXISTS workbench_legacy_history
    ON workbench_history (session_id) WHERE log_offset IS NULL;
  CREATE INDEX IF NOT EXISTS workbench_history_user_messages
    ON workbench_history (session_id, sequence) WHERE kind = 'user-message';
  CREATE INDEX IF NOT EXISTS workbench_sessions_listed
    ON workbench_sessions (workspace_id, ${experience}, updated_at DESC, id, ${tenant}, ${workspace}, ${actor});
`;

/** Lists are filtered and counted in this view, which the index above covers without reading the summaries. */
const LISTED_SESSIONS = `
  CREATE TEMP VIEW workbench_listed_sessions AS
  SELECT id, workspace_id, updated_at, revision,
    CASE WHEN json_valid(summary_json) THEN summary_json END AS summary_json, ${experience} AS experience,
    ${tenant} AS owner_tenant, ${workspace} AS owner_workspace, ${actor} AS owner_actor
  FROM main.workbench_sessions
`;

/** Every read of an entry's text goes through this view. */
const EFFECTIVE_HISTORY = `
  CREATE TEMP VIEW workbench_effective_history AS
  SELECT session_id, history_index, sequence, occurred_at, kind,
    CASE WHEN log_offset IS NULL THEN entry_json
      ELSE workbench_read_entry(session_id, log_offset, log_length, entry_digest) END AS entry_json,
    CASE WHEN log_offset IS NULL THEN search_text
      ELSE workbench_search_text(workbench_read_entry(session_id, log_offset, log_length, entry_digest)) END
      AS search_text
  FROM main.workbench_history
`;

function outstandingChanges(database: DatabaseSync): string[] {
  const columns = Object.entries(LATER_COLUMNS).flatMap(([table, added]) => {
    const present = database.prepare(`PRAGMA table_info(${table})`).all();
    return added
      .filter((column) => !present.some(({ name }) => column.startsWith(`${String(name)} `)))
      .map((column) => `ALTER TABLE ${table} ADD COLUMN ${column}`);
  });
  // Without the sequences, finding a page in a long conversation read every row after it.
  const positions = database.prepare("PRAGMA index_info(workbench_history_session_position)").all();
  const isCovering = positions.some(({ name }) => name === "sequence");
  return isCovering ? columns : [...columns, "DROP INDEX IF EXISTS workbench_history_session_position"];
}

const versionOf = (database: DatabaseSync): unknown =>
  database.prepare("PRAGMA user_version").get()?.user_version;

/** Changes nothing in an index of a newer release. */
export function prepareSchema(database: DatabaseSync): void {
  const version = versionOf(database);
  if (typeof version !== "number" || version < 0 || version > SCHEMA_VERSION)
    throw new Error(INDEX_UNSUPPORTED);
  database.exec("PRAGMA foreign_keys = ON; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL");
  // Deleted text is overwritten, also in the search index that is attached later.
  database.exec("PRAGMA secure_delete = ON");
  if (version < SCHEMA_VERSION || outstandingChanges(database).length > 0) {
    database.exec("BEGIN IMMEDIATE");
    try {
      database.exec(TABLES);
      for (const statement of outstandingChanges(database)) database.exec(statement);
      database.exec(`${LATER_INDEXES} PRAGMA user_version = ${SCHEMA_VERSION}`);
      database.exec("COMMIT");
    } catch (failure) {
      if (database.isTransaction) database.exec("ROLLBACK");
      throw failure;
    }
  }
  database.exec(`${EFFECTIVE_HISTORY}; ${LISTED_SESSIONS}`);
}
