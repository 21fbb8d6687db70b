/**
 * Builds the tables of the moments in named steps, whose order matters: the step that indexes the
 * changes needs the table made before it. Nearly everything hangs on a membership or a moment by
 * ON DELETE CASCADE, so deleting a membership takes its moments along, and those take their
 * sources, links, translations, comments and work. The indexes with WHERE hold only rows still to
 * be dealt with, such as pending comments, so a query must state that same condition to use them.
 * The cursor starts at the highest event number so far, or at 0 where there is none, which leaves
 * out earlier events.
 */
export const migrations = {
  "create-moments": `
    CREATE TABLE today_moments (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      actor_id TEXT NOT NULL,
      subject TEXT NOT NULL,
      milestone TEXT NOT NULL,
      kind TEXT NOT NULL,
      text TEXT NOT NULL,
      images TEXT NOT NULL,
      artwork TEXT,
      published_at INTEGER NOT NULL,
      read INTEGER NOT NULL DEFAULT 0,
      liked INTEGER NOT NULL DEFAULT 0,
      saved INTEGER NOT NULL DEFAULT 0,
      suppressed INTEGER NOT NULL DEFAULT 0,
      announced INTEGER NOT NULL DEFAULT 0,
      FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
    ) STRICT;
    CREATE INDEX today_moments_in_order ON today_moments (workspace_id, actor_id, id);
    CREATE INDEX today_moments_of_subject ON today_moments (workspace_id, actor_id, subject, id);
    CREATE INDEX today_moments_unread ON today_moments (workspace_id, actor_id) WHERE read = 0;
    CREATE INDEX today_moments_unannounced ON today_moments (published_at) WHERE announced = 0;
    CREATE TABLE today_moment_sources (
      post_id TEXT NOT NULL REFERENCES today_moments ON DELETE CASCADE,
      type TEXT NOT NULL,
      source_id TEXT NOT NULL,
      evidence TEXT NOT NULL,
      PRIMARY KEY (post_id, type, source_id)
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE today_moment_follows (
      workspace_id TEXT NOT NULL,
      actor_id TEXT NOT NULL,
      type TEXT NOT NULL,
      source_id TEXT NOT NULL,
      source TEXT NOT NULL,
      following INTEGER NOT NULL,
      version INTEGER NOT NULL,
      PRIMARY KEY (workspace_id, actor_id, type, source_id),
      FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE today_moment_links (
      id TEXT PRIMARY KEY,
      previous_id TEXT NOT NULL REFERENCES today_moments ON DELETE CASCADE,
      next_id TEXT NOT NULL REFERENCES today_moments ON DELETE CASCADE,
      reason TEXT,
      created_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX today_moment_links_onward ON today_moment_links (previous_id);
    CREATE INDEX today_moment_links_back ON today_moment_links (next_id);
    CREATE TABLE today_moment_translations (
      post_id TEXT NOT NULL REFERENCES today_moments ON DELETE CASCADE,
      locale TEXT NOT NULL,
      body TEXT,
      state TEXT NOT NULL,
      PRIMARY KEY (post_id, locale)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX today_moment_translations_pending ON today_moment_translations (post_id) WHERE state = 'pending';
    CREATE TABLE today_moment_comments (
      id TEXT PRIMARY KEY,
      post_id TEXT NOT NULL REFERENCES today_moments ON DELETE CASCADE,
      comment TEXT NOT NULL,
      reply_state TEXT NOT NULL,
      created_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX today_moment_comments_of_post ON today_moment_comments (post_id, id);
    CREATE INDEX today_moment_comments_pending ON today_moment_comments (id) WHERE reply_state = 'pending';
    CREATE TABLE today_moment_work (
      id TEXT PRIMARY KEY,
      post_id TEXT NOT NULL REFERENCES today_moments ON DELETE CASCADE,
      action TEXT NOT NULL
    ) STRICT;
    CREATE INDEX today_moment_work_of_post ON today_moment_work (post_id, id);
    CREATE TABLE today_moment_work_files (
      file_id TEXT NOT NULL,
      action_id TEXT NOT NULL REFERENCES today_moment_work ON DELETE CASCADE,
      PRIMARY KEY (file_id, action_id)
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE today_moment_item_actions (
      id TEXT PRIMARY KEY,
      post_id TEXT NOT NULL REFERENCES today_moments ON DELETE CASCADE,
      work_item_id TEXT NOT NULL,
      action TEXT NOT NULL,
      created_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX today_moment_item_actions_of_post ON today_moment_item_actions (post_id, id)`,
  // The cursor moves in the transaction that notes what changed, so that nothing is noted twice or lost.
  "create-moment-changes": `
    CREATE TABLE today_moment_cursor (position INTEGER NOT NULL) STRICT;
    INSERT INTO today_moment_cursor SELECT ifnull(max(seq), 0) FROM sqlite_sequence WHERE name = 'events';
    CREATE TABLE today_moment_changes (
      workspace_id TEXT NOT NULL,
      actor_id TEXT NOT NULL,
      subject TEXT NOT NULL,
      position INTEGER NOT NULL,
      PRIMARY KEY (workspace_id, actor_id, subject),
      FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
    ) STRICT`,
  "index-moment-changes": `
    CREATE INDEX today_moment_changes_in_order ON today_moment_changes (workspace_id, position)`,
  "index-moments-by-subject": `
    CREATE INDEX today_moments_by_subject ON today_moments (workspace_id, subject)`,
  "create-moment-visits": `
    CREATE TABLE today_moment_visits (
      workspace_id TEXT NOT NULL,
      actor_id TEXT NOT NULL,
      seen_at INTEGER NOT NULL,
      locale TEXT NOT NULL,
      PRIMARY KEY (workspace_id, actor_id),
      FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
    ) STRICT, WITHOUT ROWID`,
  "create-moment-notices": `
    CREATE TABLE today_moment_notices (
      message_id TEXT PRIMARY KEY REFERENCES today_companion_messages ON DELETE CASCADE,
      claim_id TEXT NOT NULL,
      claim_until INTEGER NOT NULL,
      client_request_id TEXT NOT NULL,
      delivered INTEGER NOT NULL DEFAULT 0
    ) STRICT`,
};
