import { createHash } from "node:crypto";
import { indexTerms, queryTerms } from "../../documents/text/terms.ts";
import type { ControlPlane, Migration } from "../../module.ts";
import type { AuditRecord } from "../store.ts";

/**
 * What the audit log is searched by. Each filter has an index of its own, since any of them may be the one
 * that leaves only a few records of a million.
 */

/** The columns of the filters that must match exactly. */
export const FILTER_COLUMNS = {
  category: "category",
  action: "action",
  outcome: "outcome",
  riskLevel: "risk_level",
  sourceSystem: "source_system",
  targetType: "target_type",
  targetId: "target_id",
  runId: "run_id",
  approvalId: "approval_id",
  actorId: "actor_id",
} as const;

/** Domains with a source of their own; everything else is governance. */
const SOURCES: Readonly<Record<string, string>> = {
  account: "identity",
  automation: "automation",
  execution: "execution",
  member: "identity",
  invitation: "identity",
  orchestration: "orchestration",
};

export const sourceOf = (action: string): string => SOURCES[action.split(".", 1)[0] ?? ""] ?? "governance";

export const fingerprintOf = (data: string): string => createHash("sha256").update(data).digest("hex");

const idTerm = (id: string) => id.toLowerCase().replaceAll("-", "");

/** Every record of a workspace has it, so that others' records cost a search nothing. */
export const workspaceTerm = (workspaceId: string): string => `workspace${idTerm(workspaceId)}`;

/** A whole id counts as one term, so that a pasted one finds its records. */
export const auditQueryTerms = (query: string): string[] =>
  /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(query) ? [idTerm(query)] : queryTerms(query);

export function indexAuditRecord({ sql }: ControlPlane, record: AuditRecord): void {
  const { id, workspaceId, action, targetType, targetId, actorId, runId, approvalId } = record;
  const stored = sql.get`SELECT position, data FROM audit_records
    WHERE workspace_id = ${workspaceId} AND id = ${id}`;
  if (!stored) return;
  const position = BigInt(stored["position"] as number);
  sql.run`INSERT INTO audit_index VALUES (${position}, ${workspaceId}, ${record.createdAt}, ${record.category},
    ${action}, ${record.outcome}, ${record.riskLevel}, ${sourceOf(action)}, ${targetType.toLowerCase()},
    ${targetId}, ${runId ?? null}, ${approvalId ?? null}, ${actorId ?? null}, ${fingerprintOf(stored["data"] as string)})`;
  sql.run`INSERT INTO audit_days VALUES
      (${workspaceId}, ${record.createdAt.slice(0, 10)}, ${record.riskLevel}, ${record.outcome}, 1)
    ON CONFLICT DO UPDATE SET total = total + 1`;
  const names = [action, targetType, record.targetDisplayName, record.actorDisplayName].join("\n");
  const ids = [id, targetId, actorId, runId, approvalId].flatMap((each) => (each ? [idTerm(each)] : []));
  const terms = [...new Set([workspaceTerm(workspaceId), ...indexTerms(names), ...ids])].join(" ");
  sql.run`INSERT INTO audit_terms (rowid, terms) VALUES (${position}, ${terms})`;
}

export const auditIndexMigrations: Readonly<Record<string, Migration>> = {
  "create-audit-index": `
    CREATE TABLE audit_index (
      position INTEGER PRIMARY KEY REFERENCES audit_records ON DELETE CASCADE,
      workspace_id TEXT NOT NULL,
      occurred_at TEXT NOT NULL,
      category TEXT NOT NULL,
      action TEXT NOT NULL,
      outcome TEXT NOT NULL,
      risk_level TEXT NOT NULL,
      source_system TEXT NOT NULL,
      target_type TEXT NOT NULL,
      target_id TEXT NOT NULL,
      run_id TEXT,
      approval_id TEXT,
      actor_id TEXT,
      fingerprint TEXT NOT NULL
    ) STRICT;
    CREATE INDEX audit_index_by_time ON audit_index (workspace_id, occurred_at, risk_level, outcome);
    CREATE INDEX audit_index_by_category ON audit_index (workspace_id, category);
    CREATE INDEX audit_index_by_action ON audit_index (workspace_id, action);
    CREATE INDEX audit_index_by_outcome ON audit_index (workspace_id, outcome);
    CREATE INDEX audit_index_by_risk_level ON audit_index (workspace_id, risk_level);
    CREATE INDEX audit_index_by_source_system ON audit_index (workspace_id, source_system);
    CREATE INDEX audit_index_by_target_type ON audit_index (workspace_id, target_type);
    CREATE INDEX audit_index_by_target_id ON audit_index (workspace_id, target_id);
    CREATE INDEX audit_index_by_run_id ON audit_index (workspace_id, run_id);
    CREATE INDEX audit_index_by_approval_id ON audit_index (workspace_id, approval_id);
    CREATE INDEX audit_index_by_actor_id ON audit_index (workspace_id, actor_id);
    CREATE VIRTUAL TABLE audit_terms USING fts5(
      terms, content = '', contentless_delete = 1, tokenize = 'ascii', detail = none
    );
    CREATE TRIGGER unindex_audit_terms AFTER DELETE ON audit_index BEGIN
      DELETE FROM audit_terms WHERE rowid = OLD.position;
    END`,
  // A search that combines a rare term with common ones skips from page to page, and reads each that it lands on.
  "shorten-audit-term-pages": `INSERT INTO audit_terms (audit_terms, rank) VALUES ('pgsz', 500)`,
  // Counting a million records would take longer than finding the page.
  "count-audit-days": `
    CREATE TABLE audit_days (
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      date TEXT NOT NULL,
      risk_level TEXT NOT NULL,
      outcome TEXT NOT NULL,
      total INTEGER NOT NULL,
      PRIMARY KEY (workspace_id, date, risk_level, outcome)
    ) STRICT, WITHOUT ROWID;
    INSERT INTO audit_days SELECT workspace_id, substr(occurred_at, 1, 10), risk_level, outcome, count(*)
      FROM audit_index GROUP BY 1, 2, 3, 4`,
  "index-earlier-audit-records": (plane) => {
    for (const { data } of plane.database.prepare("SELECT data FROM audit_records").iterate())
      indexAuditRecord(plane, JSON.parse(data as string) as AuditRecord);
  },
};
