import { separateBriefings } from "./requestTexts.ts";

/** `record` is what clients see and `control` what only the queue does; the other columns derive from them. */
export const executionMigrations = {
  "create-executions": `
    CREATE TABLE executions (
      position INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      record TEXT NOT NULL,
      control TEXT NOT NULL,
      state TEXT AS (record ->> 'state'),
      runtime_id TEXT AS (record ->> 'runtimeId'),
      worker_id TEXT AS (record ->> 'workerId'),
      work_item_id TEXT AS (record ->> 'workItemId'),
      source_id TEXT AS (record ->> '$.source.id'),
      due_at INTEGER AS (control ->> 'dueAt'),
      lease_id TEXT AS (control ->> '$.lease.id'),
      registration_id TEXT AS (control ->> '$.lease.registrationId'),
      token_hash TEXT AS (control ->> '$.lease.tokenHash')
    ) STRICT;
    CREATE INDEX executions_of_workspace ON executions (workspace_id);
    CREATE INDEX executions_of_runtime ON executions (runtime_id, state);
    CREATE INDEX executions_of_worker ON executions (worker_id);
    CREATE INDEX executions_of_work_item ON executions (work_item_id) WHERE work_item_id IS NOT NULL;
    CREATE INDEX executions_of_source ON executions (source_id) WHERE source_id IS NOT NULL;
    CREATE INDEX executions_due ON executions (due_at) WHERE due_at IS NOT NULL;
    CREATE INDEX executions_of_lease ON executions (lease_id) WHERE lease_id IS NOT NULL;
    CREATE INDEX executions_of_registration ON executions (registration_id) WHERE registration_id IS NOT NULL;
    CREATE INDEX executions_of_token ON executions (token_hash) WHERE token_hash IS NOT NULL;
    CREATE TABLE execution_tasks (
      attempt_id TEXT PRIMARY KEY REFERENCES executions (id) ON DELETE CASCADE,
      task TEXT NOT NULL
    ) STRICT;
    CREATE TABLE execution_inputs (
      attempt_id TEXT NOT NULL REFERENCES executions (id) ON DELETE CASCADE,
      file_id TEXT NOT NULL,
      PRIMARY KEY (attempt_id, file_id)
    ) STRICT;
    CREATE INDEX execution_inputs_of_file ON execution_inputs (file_id);
    CREATE TABLE execution_messages (
      attempt_id TEXT NOT NULL REFERENCES executions (id) ON DELETE CASCADE,
      seq INTEGER NOT NULL,
      kind TEXT NOT NULL,
      tool TEXT,
      content TEXT NOT NULL,
      occurred_at TEXT NOT NULL,
      PRIMARY KEY (attempt_id, seq)
    ) STRICT;
    CREATE TABLE execution_human_requests (
      id TEXT PRIMARY KEY,
      attempt_id TEXT NOT NULL REFERENCES executions (id) ON DELETE CASCADE,
      record TEXT NOT NULL,
      draft TEXT
    ) STRICT;
    CREATE INDEX execution_human_requests_of_attempt ON execution_human_requests (attempt_id);
    CREATE TABLE execution_approvals (
      id TEXT PRIMARY KEY,
      attempt_id TEXT NOT NULL REFERENCES executions (id) ON DELETE CASCADE,
      record TEXT NOT NULL
    ) STRICT;
    CREATE INDEX execution_approvals_of_attempt ON execution_approvals (attempt_id)`,
  "index-followers": `CREATE INDEX executions_following ON executions (control ->> 'waitsFor')
    WHERE control ->> 'waitsFor' IS NOT NULL`,
  "index-reviewed-approvals": `CREATE INDEX reviewed_approvals ON execution_approvals (record ->> 'workspaceId')
    WHERE record ->> 'status' = 'PENDING' AND record ->> 'reviewedBy' = 'ADMINISTRATOR'`,

  // Pages read the messages instead, each what its user may.
  "keep-steps-from-others": `
    UPDATE executions SET record = json_remove(record, '$.progressSummary')
      WHERE record ->> 'visibility' = 'WORKSPACE' AND record ->> 'progressSummary' IS NOT NULL;
    UPDATE events SET envelope = json_set(
        json_remove(envelope, '$.payload.messages', '$.payload.progressSummary'), '$.eventType', 'EXECUTION_LOG_CHANGED')
      WHERE target_user_id IS NULL AND envelope ->> 'aggregateType' = 'execution'
        AND envelope ->> 'eventType' IN ('EXECUTION_MESSAGES_APPENDED', 'EXECUTION_PROGRESS_REPORTED', 'EXECUTION_MODEL_WAIT_CHANGED')`,
  "create-step-files": `
    CREATE TABLE step_texts (
      id INTEGER PRIMARY KEY,
      sha256 TEXT NOT NULL,
      is_run INTEGER NOT NULL,
      text TEXT NOT NULL,
      UNIQUE (sha256, is_run)
    ) STRICT;
    CREATE TABLE step_files (
      approval_id TEXT NOT NULL REFERENCES execution_approvals (id) ON DELETE CASCADE,
      name TEXT NOT NULL,
      text_id INTEGER REFERENCES step_texts (id),
      size INTEGER,
      known_id INTEGER REFERENCES step_texts (id),
      allowed_by TEXT,
      PRIMARY KEY (approval_id, name)
    ) STRICT;
    CREATE INDEX step_files_of_text ON step_files (text_id);
    CREATE INDEX step_files_of_known ON step_files (known_id) WHERE known_id IS NOT NULL;
    CREATE INDEX allowed_step_files ON step_files (allowed_by, name) WHERE allowed_by IS NOT NULL;
    CREATE TRIGGER delete_step_texts AFTER DELETE ON step_files BEGIN
      DELETE FROM step_texts WHERE id IN (OLD.text_id, OLD.known_id)
        AND NOT EXISTS (SELECT 1 FROM step_files WHERE text_id = step_texts.id)
        AND NOT EXISTS (SELECT 1 FROM step_files WHERE known_id = step_texts.id);
    END`,
  "create-step-readers": `CREATE TABLE step_readers (
      approval_id TEXT NOT NULL REFERENCES execution_approvals (id) ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      PRIMARY KEY (approval_id, actor_id)
    ) STRICT, WITHOUT ROWID`,
  "index-stopped-for-former-members": `CREATE INDEX stopped_for_former_members ON executions (work_item_id)
    WHERE record ->> 'failureCode' = 'EXECUTION_REQUESTER_LEFT'`,
  "separate-briefings": separateBriefings,
};
