/**
 * Creates the tables for sessions, their entries and staged uploads, and a trigger that clears up
 * after a deleted account. Both entry tables share these columns, and the inserts in
 * `transcripts.ts` give their values by position, so the order here must match theirs.
 * `search_text` may be NULL, which marks entries that no search finds.
 */
const entryColumns = `sequence INTEGER NOT NULL,
    at INTEGER NOT NULL,
    role TEXT NOT NULL,
    text TEXT NOT NULL,
    details TEXT,
    search_text TEXT`;

/**
 * The trigger notes the task folders before it deletes the sessions, because it reads their ids
 * from those very rows.
 */
export const cloudSessionMigrations = {
  // A deleted session keeps its row without a record, so that no late upload brings it back.
  "create-sessions": `
    CREATE TABLE cloud_sessions (
      key INTEGER PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      id TEXT NOT NULL,
      updated_at INTEGER NOT NULL,
      search_title TEXT NOT NULL,
      record TEXT,
      UNIQUE (workspace_id, actor_id, id)
    ) STRICT;
    CREATE TABLE cloud_session_entries (
      session INTEGER NOT NULL REFERENCES cloud_sessions ON DELETE CASCADE,
      ${entryColumns},
      PRIMARY KEY (session, sequence)
    ) STRICT;
    CREATE TABLE cloud_staged_entries (
      upload TEXT NOT NULL,
      staged_at INTEGER NOT NULL,
      ${entryColumns},
      PRIMARY KEY (upload, sequence)
    ) STRICT`,
  "forget-closed-accounts": `
    CREATE TRIGGER cloud_sessions_of_closed_account AFTER DELETE ON accounts BEGIN
      INSERT INTO abandoned_task_folders
        SELECT workspace_id, actor_id, id FROM cloud_sessions WHERE actor_id = OLD.id;
      DELETE FROM cloud_sessions WHERE actor_id = OLD.id;
    END`,
};
