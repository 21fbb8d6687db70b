/*
 * Stores workers as JSON records in the `workers` table and reads them back. Writes go through the
 * `workers` record table; SQL columns generated from the JSON serve the filters, sort orders and
 * indexes. Reads go through `selectWorkers`, which parses the record and lays the plain columns
 * (grant rank, run counters, last activity) over it. Triggers adjust `worker_tallies` on each
 * insert, update and delete, so counts never have to be written by hand.
 */
import type {
  AgentBudget,
  AgentConfiguration,
  DelegationPolicy,
  WorkerKind,
} from "@corvane/client-sdk/agents/workers.ts";
import type { ControlPlane } from "../module.ts";
import { allRows, fragment, type Fragment } from "../storage/fragments.ts";
import { recordTable, type StoredRecord, type WorkspaceScope } from "../storage/records.ts";
import { sortName } from "../workspaces/membership.ts";

export const VERSION_CONFLICT = "RUDUZOROR_VERSION_CONFLICT";

/** Visibility is not stored: it follows from the worker's grants. */
export type StoredConfiguration = Omit<AgentConfiguration, "visibility">;

export interface WorkerFields {
  readonly name: string;
  readonly workerKind: WorkerKind;
  readonly lifecycle: "ACTIVE" | "ARCHIVED";
  readonly ownerId: string;
  readonly roleTitle: string;
  readonly responsibilities: string;
  readonly delegationPolicy: DelegationPolicy;
  readonly supervisorWorkerId: string | null;
  readonly organizationId: string | null;
  readonly categoryId: string | null;
  readonly avatarObjectId: string | null;
  readonly configuration: StoredConfiguration;
  /**
   * Null when the configuration names no model; `chooseModelProvider` derives it, so it has to be
   * written together with `configuration.model`.
   */
  readonly modelProvider: string | null;
  readonly budget: AgentBudget | null;
  readonly releaseNumber: number;
  /**
   * The folded name. Among active workers of one kind in a workspace it is unique, enforced by an
   * index.
   */
  readonly nameKey: string;
  readonly sortName: string;
  readonly searchText: string;
}

/** The fields beside the record change without a new version. */
export interface Worker extends StoredRecord<WorkerFields> {
  /** The rank of its grant for the whole workspace. */
  readonly shared: number;
  /**
   * Above zero, the generated `busy` column becomes 1, which moves the worker to another tally
   * row.
   */
  readonly activeExecutions: number;
  readonly runCount: number;
  readonly lastActivityAt: string;
}

export const workers = recordTable<WorkerFields>({
  name: "workers",
  aggregateType: "agent",
  notFoundCode: "WORKER_NOT_FOUND",
  conflictCode: VERSION_CONFLICT,
  event: ({ id, workerKind }) => ({ payload: { workerId: id, workerKind } }),
});

/**
 * The order is binding: `tally` inserts without a column list, so these must match the columns of
 * `worker_tallies` one by one, with `amount` last. They are also its primary key.
 */
const TALLIED = [
  "workspace_id",
  "kind",
  "lifecycle",
  "owner_id",
  "shared",
  "busy",
  "category_id",
  "organization_id",
];

/**
 * Adds `amount` to the row for one combination of the tallied columns, creating it if needed. When
 * a worker among three idle ones of the same combination starts work, the `OLD` row goes from 3 to
 * 2 and the `NEW` row, with busy = 1, gains 1. An update that touches no tallied column takes 1
 * from a row and gives it back.
 */
const tally = (row: "NEW" | "OLD", amount: number) =>
  `INSERT INTO worker_tallies VALUES (${TALLIED.map((column) => `${row}.${column}`).join(", ")}, ${amount})
    ON CONFLICT DO UPDATE SET amount = amount + ${amount};`;

/**
 * Runs last in the triggers. Without it, a row at 0 would stay for each combination that no worker
 * has any more.
 */
const DROP_EMPTY_TALLIES = "DELETE FROM worker_tallies WHERE workspace_id = OLD.workspace_id AND amount = 0;";

/**
 * The table must exist before the tally triggers that hang on it. Category and organization turn
 * null into an empty string, because key columns of a table WITHOUT ROWID can't be null. The
 * unique name index covers active workers alone, so archiving one frees its name. Generated
 * columns can't be assigned, so the later steps rewrite `data` and the columns follow; the last
 * one names the worker's owner as the author of each environment reference.
 */
export const workerMigrations = {
  "create-workers": `${workers.createTable()};
    ALTER TABLE workers ADD shared INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE workers ADD active_executions INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE workers ADD run_count INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE workers ADD last_activity_at TEXT NOT NULL DEFAULT '';
    ALTER TABLE workers ADD busy INTEGER AS (active_executions > 0);
    ALTER TABLE workers ADD kind TEXT AS (data ->> 'workerKind');
    ALTER TABLE workers ADD lifecycle TEXT AS (data ->> 'lifecycle');
    ALTER TABLE workers ADD owner_id TEXT AS (data ->> 'ownerId');
    ALTER TABLE workers ADD supervisor_id TEXT AS (data ->> 'supervisorWorkerId');
    ALTER TABLE workers ADD avatar_id TEXT AS (data ->> 'avatarObjectId');
    ALTER TABLE workers ADD category_id TEXT AS (ifnull(data ->> 'categoryId', ''));
    ALTER TABLE workers ADD organization_id TEXT AS (ifnull(data ->> 'organizationId', ''));
    ALTER TABLE workers ADD name_key TEXT AS (data ->> 'nameKey');
    ALTER TABLE workers ADD sort_name TEXT AS (data ->> 'sortName');
    CREATE INDEX workers_by_id ON workers (id);
    CREATE INDEX workers_by_name ON workers (workspace_id, kind, lifecycle, sort_name, position);
    CREATE INDEX workers_by_runs ON workers (workspace_id, kind, lifecycle, run_count, position);
    CREATE INDEX workers_by_activity ON workers (workspace_id, kind, lifecycle, last_activity_at, position);
    CREATE UNIQUE INDEX workers_by_name_key ON workers (workspace_id, kind, name_key) WHERE lifecycle = 'ACTIVE';
    CREATE INDEX workers_by_supervisor ON workers (supervisor_id) WHERE supervisor_id IS NOT NULL;
    CREATE INDEX workers_by_avatar ON workers (avatar_id) WHERE avatar_id IS NOT NULL`,
  // The directory shows its counts with every page, and counting rows would grow with the workspace.
  "create-worker-tallies": `
    CREATE TABLE worker_tallies (
      workspace_id TEXT, kind TEXT, lifecycle TEXT, owner_id TEXT, shared INTEGER, busy INTEGER,
      category_id TEXT, organization_id TEXT, amount INTEGER NOT NULL,
      PRIMARY KEY (${TALLIED.join(", ")})
    ) STRICT, WITHOUT ROWID;
    CREATE TRIGGER tally_new_worker AFTER INSERT ON workers BEGIN ${tally("NEW", 1)} END;
    CREATE TRIGGER tally_changed_worker AFTER UPDATE ON workers
      BEGIN ${tally("OLD", -1)} ${tally("NEW", 1)} ${DROP_EMPTY_TALLIES} END;
    CREATE TRIGGER tally_deleted_worker AFTER DELETE ON workers BEGIN ${tally("OLD", -1)} ${DROP_EMPTY_TALLIES} END`,
  "sort-without-accents": `
    UPDATE workers SET data = json_set(data, '$.sortName', without_accents(sort_name))`,
  "note-variable-authors": `
    UPDATE workers SET data = json_set(data, '$.configuration.variableAuthors', json((
      SELECT json_group_object(key, owner_id) FROM json_each(data, '$.configuration.environmentReferences'))))`,
};

/** A migration for a record table whose records go with the worker that one of their fields names. */
export const deletedWithWorker = (table: string, field: string): string => `
  CREATE TRIGGER "${table}_of_deleted_worker" AFTER DELETE ON workers BEGIN
    DELETE FROM "${table}" WHERE workspace_id = OLD.workspace_id AND (data ->> '$.${field}') = OLD.id;
  END`;

/** `clauses` is what follows WHERE. */
export const selectWorkers = (plane: ControlPlane, clauses: Fragment): Worker[] =>
  allRows(
    plane,
    fragment`SELECT data, shared, active_executions AS activeExecutions, run_count AS runCount,
        last_activity_at AS lastActivityAt
      FROM workers WHERE ${clauses}`,
  ).map(({ data, ...columns }) => ({ ...JSON.parse(data as string), ...columns }) as Worker);

/**
 * Finds archived workers too. The id is lowered before the comparison, so its case doesn't matter.
 * A worker can itself serve as the scope, as in `supervisorsOf`.
 */
export const findWorker = (
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  id: string,
): Worker | undefined =>
  selectWorkers(plane, fragment`workspace_id = ${workspaceId} AND id = ${id.toLowerCase()}`)[0];

/**
 * Includes archived workers. The runtime has no generated column, so the condition reads the JSON
 * itself.
 */
export const workersOnRuntime = (
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  runtimeId: string,
): Worker[] =>
  selectWorkers(
    plane,
    fragment`workspace_id = ${workspaceId} AND data ->> '$.configuration.runtimeId' = ${runtimeId}`,
  );

/** The workers of the workspace that have any MCP server. */
export const workersWithServers = (plane: ControlPlane, { workspaceId }: WorkspaceScope): Worker[] =>
  selectWorkers(
    plane,
    fragment`workspace_id = ${workspaceId} AND json_array_length(data, '$.configuration.toolServerReferences') > 0`,
  );

/** Checks no permission and neither server. */
export function changeServers(
  plane: ControlPlane,
  worker: Worker,
  change: (serverIds: readonly string[]) => readonly string[],
): void {
  // `change` gets the list from the configuration that the update hands to the callback, not from
  // the one on `worker`. The spread carries the other settings over.
  workers.update(
    plane,
    worker,
    { id: worker.id, tag: null, eventType: "AgentUpdated" },
    ({ configuration }) => ({
      configuration: {
        ...configuration,
        toolServerReferences: change(configuration.toolServerReferences),
      },
    }),
  );
}

/**
 * Direct reports, not the reports of those.
 */
export const activeReportsOf = (plane: ControlPlane, supervisorId: string): Worker[] =>
  selectWorkers(plane, fragment`supervisor_id = ${supervisorId} AND lifecycle = 'ACTIVE' ORDER BY sort_name`);

/** Its supervisor first, then theirs. Writes keep the chain free of cycles. */
export function supervisorsOf(plane: ControlPlane, worker: Worker): Worker[] {
  // If A reports to B and B to C, the result for A is [B, C]. The recursion stops at a null
  // supervisor or one that isn't found; it has no guard of its own, so a cycle would never end.
  const supervisor = worker.supervisorWorkerId && findWorker(plane, worker, worker.supervisorWorkerId);
  return supervisor ? [supervisor, ...supervisorsOf(plane, supervisor)] : [];
}

/**
 * Makes spellings comparable: a full-width “Ａnna ” with a trailing space becomes “anna”.
 */
export const foldText = (text: string): string => text.normalize("NFKC").trim().toLowerCase();

/**
 * Must be computed anew whenever one of its three inputs changes. The search text holds the name
 * both as written and in its sorting form, and the line breaks keep the end of one field from
 * running into the next.
 */
export const searchFields = (name: string, roleTitle: string, description: string) => ({
  nameKey: foldText(name),
  sortName: sortName(name),
  searchText: foldText([name, sortName(name), roleTitle, description].join("\n")),
});

/**
 * Asks what the unique name index enforces: same workspace, same kind, active, same folded name.
 * `exceptId` leaves out the worker being edited, which may keep its own name.
 */
export const isNameTaken = (
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  kind: WorkerKind,
  name: string,
  exceptId = "",
): boolean =>
  sql.get`SELECT 1 FROM workers WHERE workspace_id = ${workspaceId} AND kind = ${kind} AND lifecycle = 'ACTIVE'
    AND name_key = ${foldText(name)} AND id <> ${exceptId}` !== undefined;
