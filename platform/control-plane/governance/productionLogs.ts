/*
 * Records errors that clients report and lets a workspace search them. A report is counted against
 * the member's limit, reduced to codes, stack frames and redacted short texts, and stored under an
 * id that the client gets back as its trace id. Searching filters by time, level, id and text and
 * maps stored records to the page's form. Pruning deletes records past their retention across all
 * workspaces.
 */
import type { ReceivedProductionError } from "@corvane/client-sdk/controlPlane/operations/governance.ts";
import type {
  ProductionErrorReceipt,
  ProductionLogPage,
} from "@corvane/client-sdk/governance/productionLogs.ts";
import { framesIn } from "@corvane/client-sdk/errors/clientErrors.ts";
import { codesIn } from "@corvane/client-sdk/errors/failures.ts";
import { PRODUCTION_LOG_PAGE_SIZE, type ProductionLogQuery } from "@corvane/client-sdk/governance/queries.ts";
import { redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { countAttempt } from "../login/limits.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { field, recordTable, type WorkspaceScope } from "../storage/records.ts";
import { findAppearance } from "../workspaces/membership.ts";

/**
 * 90 days in milliseconds.
 */
const RETENTION_MS = 90 * 24 * 60 * 60_000;

/** For each member. Far beyond what a failing desktop has to tell; it keeps a log of its own anyway. */
const REPORT_LIMIT = {
  name: "production-errors",
  maximum: 200,
  withinMs: 10 * 60_000,
  code: "PRODUCTION_LOG_RATE_LIMITED",
};

/**
 * What is stored for a report: the client's fields plus who sent it. The diagnostic is kept as a
 * plain object, whose content nothing here looks into.
 */
interface LoggedFailure extends Omit<ReceivedProductionError, "diagnostic"> {
  readonly actorId: string;
  /** As it was at the time. */
  readonly actorDisplayName: string;
  readonly diagnostic?: object;
}

/** A record's id is its trace id. */
export const productionLogTable = recordTable<LoggedFailure>({
  name: "production_logs",
  aggregateType: "production_log",
  notFoundCode: "PRODUCTION_LOG_NOT_FOUND",
});

/**
 * The pattern for stacks keeps lines such as "at run (app.js:10:5)", which start with "at" and end
 * in a position, and drops a line such as "Error: some text". The last statement touches stacks
 * stored as text and leaves those that are lists already.
 */
export const productionLogMigrations = {
  "create-production-logs": productionLogTable.createTable(),
  "index-production-logs-by-time": productionLogTable.createIndex("createdAt"),
  // Older desktops have sent whole messages, which stand in the stack, too.
  "keep-only-codes": `UPDATE production_logs SET data = json_set(data, '$.message', data ->> '$.errorCode',
    '$.stack', (SELECT json_group_array(value) FROM json_each(data, '$.stack') WHERE value GLOB 'at *:[0-9]*[0-9)]'))`,
  // That stored each stack as a text, with which no page of the log could be read.
  "store-stacks-as-lists": `UPDATE production_logs SET data = json_set(data, '$.stack', json(data ->> '$.stack'))
    WHERE json_type(data, '$.stack') = 'text'`,
};

/**
 * Secrets are redacted before the text is cut; the other way round, half a secret at the limit
 * might no longer be recognized. Text of which nothing remains becomes "-", so the field is never
 * empty.
 */
const safeText = (text: string, max: number) => toPlainText(redactSecrets(text)).trim().slice(0, max) || "-";

export function logClientError(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { diagnostic, ...report }: ReceivedProductionError,
): ProductionErrorReceipt {
  const { actorId, workspaceId } = caller;
  // Counted before anything is stored, so a report over the limit leaves no record. The key joins
  // workspace and member: one member's failures don't use up another's allowance.
  countAttempt(plane, REPORT_LIMIT, `${workspaceId}:${actorId}`);
  // The report is spread first so that the cleaned fields replace the raw ones; in the other order
  // the raw texts would be stored. A message in which no code is found is replaced by the error
  // code. The name is copied now, so a later change of it doesn't alter the record, and is empty
  // if the member isn't found.
  const { id: traceId } = productionLogTable.create(plane, caller, "PRODUCTION_LOG_RECORDED", {
    ...report,
    exceptionType: safeText(report.exceptionType, 512),
    // Older desktops send whole messages, which may quote what the member has written.
    message: codesIn(report.message).join(", ") || report.errorCode,
    stack: framesIn(report.stack).map((frame) => safeText(frame, 1024)),
    route: safeText(report.route, 512),
    actorId,
    actorDisplayName: findAppearance(plane, workspaceId, actorId)?.displayName ?? "",
    ...(diagnostic && { diagnostic }),
  });
  // The operation's id is confirmed when the report came with a diagnostic; otherwise the receipt
  // holds the trace id alone.
  return { traceId, ...(diagnostic && { persisted: true, operationId: diagnostic.operationId }) };
}

export function searchProductionLogs(
  plane: ControlPlane,
  scope: WorkspaceScope,
  query: ProductionLogQuery,
): ProductionLogPage {
  // Times are compared as text. Every ISO time sorts after the empty string and before "~", so a
  // missing bound leaves that side open.
  const { traceId, level, occurredFrom = "", occurredUntil = "~", page, pageSize } = query;
  const text = query.query?.toLowerCase();
  // One lower-case text made of the searchable fields. It is searched with instr, so "%" and "_"
  // in a query stand for themselves. Stack and diagnostic aren't searched.
  const searched = fragment`lower(concat_ws(' ', ${field("errorCode")}, ${field("exceptionType")},
    ${field("message")}, ${field("route")}, ${field("actorDisplayName")}, ${field("id")}))`;
  // The start is included and the end is not, so two adjoining periods never show the same record
  // twice.
  const inTime = fragment`${field("createdAt")} >= ${occurredFrom} AND ${field("createdAt")} < ${occurredUntil}`;
  const found = productionLogTable.pageByNumber(
    plane,
    scope,
    { page, pageSize: pageSize ?? PRODUCTION_LOG_PAGE_SIZE },
    {
      where: { id: traceId?.toLowerCase(), level },
      filter: text === undefined ? inTime : fragment`${inTime} AND instr(${searched}, ${text}) > 0`,
      descending: true,
    },
  );
  // Fields are named one by one, so a field added to the stored record doesn't appear in the page
  // by itself. An empty name is left out and a long one is cut to 100 characters.
  return {
    ...found,
    items: found.items.map(({ id, createdAt, actorDisplayName, diagnostic, ...entry }) => ({
      traceId: id,
      level: entry.level,
      errorCode: entry.errorCode,
      exceptionType: entry.exceptionType,
      message: entry.message,
      stack: entry.stack,
      route: entry.route,
      occurredAt: createdAt,
      actorId: entry.actorId,
      ...(actorDisplayName !== "" && { actorDisplayName: actorDisplayName.slice(0, 100) }),
      ...(diagnostic && { diagnostic: diagnostic as Record<string, unknown> }),
    })),
  };
}

export function pruneProductionLogs({ sql, now }: ControlPlane): void {
  // Written in the same ISO form as the bounds of a search, so comparing text compares times. A
  // record exactly at the limit is kept.
  const oldest = new Date(now() - RETENTION_MS).toISOString();
  sql.run`DELETE FROM production_logs WHERE position IN (SELECT production_logs.position
    FROM workspaces JOIN production_logs ON workspace_id = workspaces.id AND (data ->> '$.createdAt') < ${oldest})`;
}
