/*
 * Defines the tables, indexes and triggers for work items as named steps, each either SQL text or
 * a function. Later steps drop, rebuild or rewrite what earlier ones made, so they must run in the
 * order written. Triggers on `work_items` carry each change of `search_text` into the trigram
 * index, which keeps no text of its own and needs the old text to delete an entry.
 * `lists/search.ts` names the `work_items_by_` indexes in `INDEXED BY`, so its queries fail if one
 * is dropped or renamed. `without_accents` is no SQLite built-in and must be registered on the
 * connection first.
 */
import type { ControlPlane, Migration } from "../module.ts";
import type { WorkItem } from "./services.ts";
import { parseRecord, searchTextOf } from "./store.ts";

/**
 * A function and not SQL text, because `searchTextOf` builds the search text in TypeScript from
 * the whole record. A description of 900 characters is left alone and one of 901 is rebuilt; a
 * missing one gives NULL in the comparison and is skipped. The update fires `work_item_reindexed`,
 * so the search index follows without further work here, and an item whose text comes out
 * unchanged is not indexed again. Only `search_text` is written, while `record` and `updated_at`
 * stay as they are, so items keep their place in the lists.
 */
function searchWholeDescriptions({ sql }: ControlPlane): void {
  // Shorter ones are found whole already.
  for (const { id } of sql.all`SELECT id FROM work_items WHERE length(record ->> 'description') > 900`) {
    // The loop's query selects ids alone and each record is fetched by itself, so the long
    // descriptions need not all be in memory together. An id without a row is passed over.
    const stored = sql.get`SELECT record FROM work_items WHERE id = ${id as string}`;
    if (stored)
      sql.run`UPDATE work_items SET search_text = ${searchTextOf(parseRecord<WorkItem>(stored))} WHERE id = ${id as string}`;
  }
}

/** `record` is the item; the columns before it repeat what lists filter and sort by. */
export const workItemMigrations: Readonly<Record<string, Migration>> = {
  "create-work-items": `
    CREATE TABLE work_items (
      position INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      status TEXT NOT NULL,
      urgency INTEGER NOT NULL,
      project_id TEXT,
      parent_id TEXT,
      created_by TEXT NOT NULL,
      due_key TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      search_text TEXT NOT NULL,
      record TEXT NOT NULL
    ) STRICT;
    CREATE INDEX work_items_by_creation ON work_items (workspace_id);
    CREATE INDEX work_items_by_update ON work_items (workspace_id, updated_at);
    CREATE INDEX work_items_by_urgency ON work_items (workspace_id, urgency, updated_at);
    CREATE INDEX work_items_by_due_date ON work_items (workspace_id, due_key);
    CREATE INDEX work_items_by_status ON work_items (workspace_id, status, updated_at);
    CREATE INDEX work_items_of_creator ON work_items (workspace_id, created_by, updated_at);
    CREATE INDEX work_items_of_project ON work_items (project_id, status) WHERE project_id IS NOT NULL;
    CREATE INDEX work_items_of_parent ON work_items (parent_id) WHERE parent_id IS NOT NULL;

    CREATE VIRTUAL TABLE work_item_search USING fts5 (
      search_text, content = work_items, content_rowid = position, tokenize = 'trigram case_sensitive 1'
    );
    CREATE TRIGGER work_item_indexed AFTER INSERT ON work_items BEGIN
      INSERT INTO work_item_search (rowid, search_text) VALUES (new.position, new.search_text);
    END;
    CREATE TRIGGER work_item_reindexed AFTER UPDATE ON work_items WHEN old.search_text <> new.search_text BEGIN
      INSERT INTO work_item_search (work_item_search, rowid, search_text) VALUES ('delete', old.position, old.search_text);
      INSERT INTO work_item_search (rowid, search_text) VALUES (new.position, new.search_text);
    END;
    CREATE TRIGGER work_item_unindexed AFTER DELETE ON work_items BEGIN
      INSERT INTO work_item_search (work_item_search, rowid, search_text) VALUES ('delete', old.position, old.search_text);
    END;

    CREATE TABLE work_item_numbers (
      workspace_id TEXT PRIMARY KEY REFERENCES workspaces ON DELETE CASCADE,
      last INTEGER NOT NULL
    ) STRICT;
    CREATE TABLE work_assignees (
      work_item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      type TEXT NOT NULL,
      PRIMARY KEY (work_item_id, actor_id)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX work_assignees_by_actor ON work_assignees (actor_id);
    CREATE TABLE work_item_labels (
      work_item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      label_id TEXT NOT NULL,
      PRIMARY KEY (work_item_id, label_id)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX work_item_labels_by_label ON work_item_labels (label_id);
    CREATE TABLE work_dependencies (
      work_item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      blocker_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      PRIMARY KEY (work_item_id, blocker_id)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX work_dependencies_by_blocker ON work_dependencies (blocker_id);
    CREATE TABLE work_completions (
      work_item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      event_id TEXT NOT NULL,
      occurred_at TEXT NOT NULL,
      PRIMARY KEY (work_item_id, actor_id)
    ) STRICT;
    CREATE INDEX work_completions_by_actor ON work_completions (actor_id)`,

  "create-work-collaboration": `
    CREATE TABLE work_timeline (
      position INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      work_item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      type TEXT NOT NULL,
      record TEXT NOT NULL
    ) STRICT;
    CREATE INDEX work_timeline_of_item ON work_timeline (work_item_id);
    CREATE TABLE work_subscriptions (
      work_item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      reason TEXT,
      active INTEGER NOT NULL,
      subscribed_at TEXT NOT NULL,
      PRIMARY KEY (work_item_id, actor_id)
    ) STRICT;
    CREATE INDEX work_subscriptions_by_actor ON work_subscriptions (actor_id);
    CREATE TABLE work_comments (
      position INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      work_item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      author_id TEXT NOT NULL,
      record TEXT NOT NULL
    ) STRICT;
    CREATE INDEX work_comments_of_item ON work_comments (work_item_id);
    CREATE TABLE work_comment_files (
      comment_id TEXT NOT NULL REFERENCES work_comments (id) ON DELETE CASCADE,
      file_id TEXT NOT NULL,
      PRIMARY KEY (comment_id, file_id)
    ) STRICT;
    CREATE INDEX work_comment_files_by_file ON work_comment_files (file_id);
    CREATE TABLE work_mentions (
      comment_id TEXT NOT NULL REFERENCES work_comments (id) ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      answered INTEGER NOT NULL DEFAULT 0,
      PRIMARY KEY (comment_id, actor_id)
    ) STRICT;
    CREATE INDEX work_mentions_by_actor ON work_mentions (actor_id);
    CREATE TABLE work_reactions (
      comment_id TEXT NOT NULL REFERENCES work_comments (id) ON DELETE CASCADE,
      code TEXT NOT NULL,
      actor_id TEXT NOT NULL,
      PRIMARY KEY (comment_id, code, actor_id)
    ) STRICT;
    CREATE TABLE work_triggers (
      id TEXT PRIMARY KEY,
      work_item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      comment_id TEXT NOT NULL REFERENCES work_comments (id) ON DELETE CASCADE,
      failed INTEGER NOT NULL,
      record TEXT NOT NULL
    ) STRICT;
    CREATE INDEX work_triggers_of_item ON work_triggers (work_item_id);
    CREATE INDEX work_triggers_of_comment ON work_triggers (comment_id)`,

  // Whoever looks for their work among thousands of items needs no more of each.
  "index-work-items-in-brief": `
    CREATE INDEX work_items_in_brief ON work_items (id, workspace_id, status, urgency, created_by, project_id,
      record ->> '$.humanDecision.status', record ->> '$.originType')`,

  "index-due-work-items": `
    DROP INDEX work_items_in_brief;
    CREATE INDEX work_items_in_brief ON work_items (id, workspace_id, status, urgency, created_by, project_id, due_key,
      record ->> '$.humanDecision.status', record ->> '$.originType');
    CREATE INDEX work_items_due ON work_items (created_by, due_key) WHERE status NOT IN ('DONE', 'CANCELLED')`,

  "index-confidential-work-items": `
    CREATE INDEX work_items_confidential ON work_items (id) WHERE record ->> '$.isConfidential'`,

  "index-confidential-work-items-by-position": `
    DROP INDEX work_items_confidential;
    CREATE INDEX work_items_confidential ON work_items (position) WHERE record ->> '$.isConfidential'`,

  "index-awaited-work-items": `
    DROP INDEX work_items_in_brief;
    CREATE INDEX work_items_in_brief ON work_items (id, workspace_id, status, urgency, created_by, project_id, due_key,
      record ->> '$.humanDecision.status', record ->> '$.awaitedActorIds');
    CREATE INDEX work_items_awaited ON work_items (record ->> '$.originId')
      WHERE record ->> '$.awaitedActorIds' IS NOT NULL`,

  "search-without-accents": `
    UPDATE work_items SET search_text = without_accents(search_text) WHERE search_text <> without_accents(search_text)`,

  "search-whole-descriptions": searchWholeDescriptions,

  "index-work-items-to-decide": `
    UPDATE work_items SET record = json_set(record, '$.deciderId', (SELECT record ->> 'requesterId' FROM executions
        WHERE work_item_id = work_items.id ORDER BY position DESC LIMIT 1))
      WHERE status IN ('IN_REVIEW', 'BLOCKED') AND EXISTS (SELECT 1 FROM executions WHERE work_item_id = work_items.id)
        AND 'MEMBER' <> (SELECT record ->> '$.actor.type' FROM work_timeline
          WHERE work_item_id = work_items.id AND type = 'STATUS_CHANGED' ORDER BY position DESC LIMIT 1);
    CREATE INDEX work_items_to_decide ON work_items (record ->> '$.deciderId', id, status) WHERE record ->> '$.deciderId' IS NOT NULL;
    CREATE INDEX unsuccessful_work ON executions (record ->> 'requesterId')
      WHERE state IN ('FAILED', 'EXPIRED') AND work_item_id IS NOT NULL;
    CREATE INDEX unfinished_work ON executions (work_item_id)
      WHERE record ->> 'finishedAt' IS NULL AND work_item_id IS NOT NULL;
    CREATE INDEX work_triggers_failed ON work_triggers (record ->> '$.requester.actorId') WHERE failed`,

  "search-composed-letters": `
    UPDATE work_items SET search_text = without_accents(search_text) WHERE search_text <> without_accents(search_text)`,
};
