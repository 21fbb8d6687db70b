/*
 * Keeps the ledger of model calls: a row for each call, which points to a shared row saying who
 * used which model for what. beginCall works in two steps around a request. It finds the execution
 * and the worker first, and the function it returns writes the row through insertCall and then
 * tells the observers, all in one transaction. The SQL strings create the tables, among them those
 * that hold sums by day and time zone.
 */
import { costOfCall } from "@corvane/client-sdk/modelProviders/pricing.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { executionQueue } from "../executions/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { workItemRecords } from "../workItems/services.ts";
import {
  modelCallObservers,
  modelCallWorkers,
  modelCostObservers,
  type CallTokens,
  type ModelCall,
} from "./services.ts";

/** Who used which model for what. Each combination is stored once, which keeps a call short. */
export const SUBJECT_COLUMNS = [
  "workspace_id",
  "actor_id",
  "worker_id",
  "project_id",
  "runtime_id",
  "source",
  "provider",
  "model",
] as const;

/**
 * Follows the list of columns, so that the compiler demands a new column of each entry. The INSERT
 * in insertCall names the columns by hand and must be extended with it.
 */
export type Subject = Readonly<Record<(typeof SUBJECT_COLUMNS)[number], string>>;

/** What calls are summed up in. */
export const FIGURES = {
  input_tokens: "INTEGER",
  output_tokens: "INTEGER",
  cache_read_tokens: "INTEGER",
  cache_write_tokens: "INTEGER",
  unpriced_tokens: "INTEGER",
  elapsed_ms: "INTEGER",
  cost: "REAL",
  cache_savings: "REAL",
} as const;

/**
 * Shared by the calls, the days of a subject and the whole days, so that a day can be summed up
 * column by column.
 */
const columns = Object.entries(FIGURES)
  .map(([name, type]) => `${name} ${type} NOT NULL`)
  .join(", ");

/** Nothing in it refers to agents or projects, so that it outlives them. */
export const CREATE_LEDGER = `
  CREATE TABLE usage_subjects (
    id INTEGER PRIMARY KEY,
    ${SUBJECT_COLUMNS.map((name) => `${name} TEXT NOT NULL${name === "workspace_id" ? " REFERENCES workspaces ON DELETE CASCADE" : ""}`).join(", ")},
    UNIQUE (${SUBJECT_COLUMNS.join(", ")})
  ) STRICT;
  CREATE INDEX usage_subjects_of_worker ON usage_subjects (worker_id);
  CREATE INDEX usage_subjects_of_runtime ON usage_subjects (runtime_id);
  CREATE TABLE model_calls (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    subject_id INTEGER NOT NULL REFERENCES usage_subjects ON DELETE CASCADE,
    used_at INTEGER NOT NULL,
    ${columns}
  ) STRICT;
  CREATE INDEX model_calls_of_subject ON model_calls (subject_id, used_at);
  CREATE TABLE usage_zones (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    name TEXT NOT NULL,
    last_call_id INTEGER NOT NULL DEFAULT 0,
    read_at INTEGER NOT NULL,
    UNIQUE (workspace_id, name)
  ) STRICT;
  CREATE TABLE usage_days (
    subject_id INTEGER NOT NULL REFERENCES usage_subjects ON DELETE CASCADE,
    zone_id INTEGER NOT NULL,
    date TEXT NOT NULL,
    calls INTEGER NOT NULL,
    unpriced_calls INTEGER NOT NULL,
    ${columns},
    PRIMARY KEY (subject_id, zone_id, date)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX usage_days_by_date ON usage_days (zone_id, date, calls, unpriced_calls, ${Object.keys(FIGURES).join(", ")})`;

/** Most reports ask for whole days. All of them are summed up again. */
export const ADD_WHOLE_DAYS = `
  CREATE TABLE usage_whole_days (
    zone_id INTEGER NOT NULL REFERENCES usage_zones ON DELETE CASCADE,
    date TEXT NOT NULL,
    calls INTEGER NOT NULL,
    unpriced_calls INTEGER NOT NULL,
    ${columns},
    PRIMARY KEY (zone_id, date)
  ) STRICT, WITHOUT ROWID;
  DELETE FROM usage_days;
  DELETE FROM usage_zones;
  DROP INDEX model_calls_of_subject;
  CREATE INDEX model_calls_of_subject ON model_calls (subject_id, used_at, cost)`;

/**
 * The subject comes under its column names, the tokens under those of CallTokens. usedAt is the
 * end of the call in milliseconds since the epoch.
 */
export interface LedgerEntry extends Subject, CallTokens {
  readonly usedAt: number;
  readonly elapsedMillis: number;
  readonly pricing: ModelCall["pricing"];
}

/** Returns its cost, if the model has a price. */
export function insertCall({ sql }: ControlPlane, entry: LedgerEntry): number | undefined {
  const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, pricing } = entry;
  // Undefined without a price. The row then gets a cost of 0 and all its tokens as unpriced, which
  // keeps it apart from a call that is known to be free.
  const known = costOfCall(entry, pricing);
  // Cached tokens are not part of inputTokens, so nothing is counted twice: 600 input, 100 output
  // and 400 read from the cache make 1100.
  const total = inputTokens + outputTokens + cacheReadTokens + cacheWriteTokens;
  // The update changes nothing, but makes an existing row return its id.
  const subject = sql.get`INSERT INTO usage_subjects
      (workspace_id, actor_id, worker_id, project_id, runtime_id, source, provider, model)
    VALUES (${entry.workspace_id}, ${entry.actor_id}, ${entry.worker_id}, ${entry.project_id},
      ${entry.runtime_id}, ${entry.source}, ${entry.provider}, ${entry.model})
    ON CONFLICT DO UPDATE SET model = model RETURNING id`;
  // The cost is stored as computed now, so that a later change of prices leaves past calls as they
  // were.
  sql.run`INSERT INTO model_calls (subject_id, used_at, input_tokens, output_tokens, cache_read_tokens,
      cache_write_tokens, unpriced_tokens, elapsed_ms, cost, cache_savings)
    VALUES (${subject?.["id"] as number}, ${entry.usedAt}, ${inputTokens}, ${outputTokens}, ${cacheReadTokens},
      ${cacheWriteTokens}, ${known ? 0 : total}, ${entry.elapsedMillis}, ${known?.cost ?? 0}, ${known?.cacheSavings ?? 0})`;
  // The row holds 0 for an unknown price, but the caller gets undefined and can tell the two
  // apart.
  return known?.cost;
}

/**
 * An execution has no project of its own, so it is found through the work item. Without an item,
 * or if the caller finds none, the project is the empty id, which reports leave unnamed.
 */
function placeOf(plane: ControlPlane, caller: WorkspaceCaller, execution: ExecutionRecord) {
  const item =
    execution.workItemId === null
      ? undefined
      : plane.services(workItemRecords)[0]?.find(caller, execution.workItemId);
  return { runtimeId: execution.runtimeId, projectId: item?.projectId ?? "" };
}

/** An execution calls its model with a task token, whose session is the execution. */
export const beginCall =
  (plane: ControlPlane) =>
  (caller: WorkspaceCaller, { provider, model, pricing, source, usageContext }: ModelCall) => {
    // Stays undefined for a session that is no execution; the call then keeps the source it came
    // with and has no runtime or project.
    const execution = plane.services(executionQueue)[0]?.find(caller.sessionId);
    // Has to run before the request, because a throw here is what refuses a call. At this point
    // nothing has been written.
    const run = plane.services(modelCallWorkers)[0]?.(caller, usageContext, execution);
    const startedAt = plane.now();
    // Each invocation adds a row, so it may be called just once for a request. If it is not called
    // at all, the ledger knows nothing of the request.
    return (tokens: CallTokens): void =>
      plane.transaction(() => {
        const endedAt = plane.now();
        // The project is read when the call ends, so a work item that moved in the meantime counts
        // for its new project.
        const place = execution && placeOf(plane, caller, execution);
        // The tokens are spread first so that they cannot replace the fields below. A call of an
        // execution is booked as RUN, whatever source was given.
        const cost = insertCall(plane, {
          ...tokens,
          workspace_id: caller.workspaceId,
          actor_id: caller.actorId,
          worker_id: run?.workerId ?? "",
          project_id: place?.projectId ?? "",
          runtime_id: place?.runtimeId ?? "",
          source: execution ? "RUN" : source,
          provider,
          model,
          pricing,
          usedAt: endedAt,
          elapsedMillis: Math.max(0, endedAt - startedAt),
        });
        // Comes before the check for a worker, since calls that belong to none cost money as well.
        for (const observe of plane.services(modelCostObservers)) observe(caller, cost);
        if (!run) return;
        const call = {
          ...run,
          provider,
          model,
          startedAt,
          endedAt,
          cost,
          isExecution: execution !== undefined,
        };
        for (const observe of plane.services(modelCallObservers)) observe(caller, call);
      });
  };
