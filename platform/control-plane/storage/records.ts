import { appendEvent, type NewEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import {
  allRows,
  Fragment,
  fragment,
  joinFragments,
  requireSqlName,
  runStatement,
  sqlName,
  type Row,
} from "./fragments.ts";
import {
  pageByCursor,
  pageByNumber,
  type CursorPage,
  type CursorPageRequest,
  type NumberedPage,
  type NumberedPageRequest,
} from "./paging.ts";

/**
 * A table of versioned JSON records that belong to a workspace and are deleted with it. Every access is
 * limited to the scope's workspace; every write checks the tag, bumps the version and appends an event in
 * one transaction.
 *
 *     const notes = recordTable<{ title: string; projectId: string }>({
 *       name: "notes", aggregateType: "note", notFoundCode: "NOTE_NOT_FOUND",
 *     });
 *     migrations: { "create-notes": notes.createTable(), "index-project": notes.createIndex("projectId") }
 *
 *     notes.create(plane, caller, "NoteCreated", { title, projectId });
 *     notes.update(plane, caller, { id, tag, eventType: "NoteRenamed" }, { title });
 *     notes.pageByCursor(plane, caller, { cursor, limit }, { where: { projectId }, descending: true });
 */

/** A workspace-scoped caller is one. */
export interface WorkspaceScope {
  readonly tenantId: string;
  readonly workspaceId: string;
}

export interface RecordMetadata extends WorkspaceScope {
  readonly id: string;
  readonly version: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export type StoredRecord<Fields> = Fields & RecordMetadata;

export interface RecordTableOptions<Fields> {
  readonly name: string;
  readonly aggregateType: string;
  readonly notFoundCode: string;
  readonly conflictCode?: string;
  /** Adds to each event: a payload, the only user who may see it, or a parent's aggregate. */
  readonly event?: (
    record: StoredRecord<Fields>,
  ) => Partial<Omit<NewEvent, "eventType">> & { readonly targetUserId?: string | undefined };
}

export interface RecordWrite {
  readonly id: string;
  /** The caller's entity tag, or null for a write that depends on no version, such as a worker's. */
  readonly tag: string | null;
  readonly eventType: string;
  readonly payload?: NewEvent["payload"];
}

/** Members that are undefined keep their stored value. */
export type RecordChange<Fields> = { readonly [Name in keyof Fields]?: Fields[Name] | undefined };

type Scalar = string | number | boolean | null;
type FieldName<Fields> = keyof StoredRecord<Fields> & string;

export interface RecordQuery<Fields> {
  /** Each field equals its value or one of a list. Null also matches a missing field; undefined filters nothing. */
  readonly where?: {
    readonly [Name in FieldName<Fields>]?: Scalar | readonly (string | number)[] | undefined;
  };
  /** Any further condition: fragment`instr(${field("title")}, ${text}) > 0`. */
  readonly filter?: Fragment | undefined;
  /** Ties, and queries without this, are in the order of creation. */
  readonly orderBy?: FieldName<Fields>;
  readonly descending?: boolean;
}

const fieldSql = (name: string) => (name === "id" ? "id" : `(data ->> '$.${requireSqlName(name)}')`);

/** A record's field in SQL. */
export const field = (name: string): Fragment => new Fragment([fieldSql(name)]);

function condition(name: string, value: Scalar | readonly Scalar[]): Fragment {
  if (typeof value === "object" && value !== null) {
    return fragment`${field(name)} IN (SELECT value FROM json_each(${JSON.stringify(value)}))`;
  }
  return fragment`${field(name)} IS ${typeof value === "boolean" ? Number(value) : value}`;
}

const definedEntries = (members: object) =>
  Object.entries(members).filter(([, value]) => value !== undefined);

export function recordTable<Fields extends object>(options: RecordTableOptions<Fields>) {
  type Stored = StoredRecord<Fields>;
  const { name, aggregateType, notFoundCode, conflictCode } = options;
  const table = sqlName(name);
  const toRecord = (row: Row) => JSON.parse(row["data"] as string) as Stored;
  const withRecords = <Page extends { readonly items: Row[] }>(page: Page) => ({
    ...page,
    items: page.items.map(toRecord),
  });

  function select(
    { workspaceId }: WorkspaceScope,
    { where = {}, filter, orderBy }: RecordQuery<Fields>,
  ): Fragment {
    const conditions = [
      fragment`workspace_id = ${workspaceId}`,
      ...definedEntries(where).map(([key, value]) => condition(key, value as Scalar)),
      ...(filter ? [fragment`(${filter})`] : []),
    ];
    const sortKey =
      orderBy === undefined ? fragment`` : fragment`, ifnull(${field(orderBy)}, '') AS sort_key`;
    return fragment`SELECT position, data ${sortKey} FROM ${table} WHERE ${joinFragments(conditions, " AND ")}`;
  }

  const sortKeys = ({ orderBy }: RecordQuery<Fields>) =>
    orderBy === undefined ? ["position"] : ["sort_key", "position"];

  function selectOrdered(scope: WorkspaceScope, query: RecordQuery<Fields>): Fragment {
    const direction = query.descending ? fragment`DESC` : fragment`ASC`;
    const order = sortKeys(query).map((key) => fragment`${sqlName(key)} ${direction}`);
    return fragment`${select(scope, query)} ORDER BY ${joinFragments(order, ", ")}`;
  }

  function find(plane: ControlPlane, { workspaceId }: WorkspaceScope, id: string): Stored | undefined {
    const [row] = allRows(
      plane,
      fragment`SELECT data FROM ${table} WHERE workspace_id = ${workspaceId} AND id = ${id}`,
    );
    return row && toRecord(row);
  }

  function get(plane: ControlPlane, scope: WorkspaceScope, id: string): Stored {
    const record = find(plane, scope, id);
    if (!record) throw new ApiError(404, notFoundCode);
    return record;
  }

  function getForWrite(plane: ControlPlane, scope: WorkspaceScope, { id, tag }: RecordWrite): Stored {
    const record = get(plane, scope, id);
    if (tag !== null) requireVersion(tag, record.version, conflictCode);
    return record;
  }

  function announce(
    plane: ControlPlane,
    record: Stored,
    write: Pick<RecordWrite, "eventType" | "payload">,
  ): void {
    const { tenantId, workspaceId, id: aggregateId, version: aggregateVersion } = record;
    const { targetUserId, ...event } = options.event?.(record) ?? {};
    const payload = { ...event.payload, ...write.payload };
    appendEvent(
      plane,
      { tenantId, workspaceId, targetUserId },
      { aggregateType, aggregateId, aggregateVersion, ...event, eventType: write.eventType, payload },
    );
  }

  return {
    /** A migration. Its SQL must never change. */
    createTable: (): string => `
      CREATE TABLE "${name}" (
        position INTEGER PRIMARY KEY,
        workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
        id TEXT NOT NULL,
        data TEXT NOT NULL,
        UNIQUE (workspace_id, id)
      ) STRICT;
      CREATE INDEX "${name}_of_workspace" ON "${name}" (workspace_id)`,

    /** A migration, for fields that `where` often names together. */
    createIndex: (...fields: readonly FieldName<Fields>[]): string =>
      `CREATE INDEX "${name}_by_${fields.join("_")}" ON "${name}" (workspace_id, ${fields.map(fieldSql).join(", ")})`,

    find,
    /** Throws 404 with the table's code. */
    get,

    list: (
      plane: ControlPlane,
      scope: WorkspaceScope,
      query: RecordQuery<Fields> = {},
      limit = -1,
    ): Stored[] => allRows(plane, fragment`${selectOrdered(scope, query)} LIMIT ${limit}`).map(toRecord),

    count: (plane: ControlPlane, scope: WorkspaceScope, query: RecordQuery<Fields> = {}): number =>
      Number(allRows(plane, fragment`SELECT count(*) AS total FROM (${select(scope, query)})`)[0]?.["total"]),

    pageByNumber: (
      plane: ControlPlane,
      scope: WorkspaceScope,
      request: NumberedPageRequest,
      query: RecordQuery<Fields> = {},
    ): NumberedPage<Stored> => withRecords(pageByNumber(plane, selectOrdered(scope, query), request)),

    pageByCursor: (
      plane: ControlPlane,
      scope: WorkspaceScope,
      request: CursorPageRequest,
      query: RecordQuery<Fields> = {},
    ): CursorPage<Stored> =>
      withRecords(
        pageByCursor(
          plane,
          select(scope, query),
          { keys: sortKeys(query), descending: query.descending },
          request,
        ),
      ),

    create(
      plane: ControlPlane,
      { tenantId, workspaceId }: WorkspaceScope,
      eventType: string,
      fields: Fields,
      id = newId(),
      /** Of something that happened before it reached the server. */
      createdAt = new Date(plane.now()).toISOString(),
    ): Stored {
      const record: Stored = {
        ...fields,
        id,
        tenantId,
        workspaceId,
        version: 1,
        createdAt,
        updatedAt: new Date(plane.now()).toISOString(),
      };
      plane.transaction(() => {
        const { changes } = runStatement(
          plane,
          fragment`INSERT INTO ${table} (workspace_id, id, data) VALUES (${workspaceId}, ${id}, ${JSON.stringify(record)})
            ON CONFLICT (workspace_id, id) DO NOTHING`,
        );
        if (changes === 0) throw new ApiError(409, conflictCode ?? "VERSION_CONFLICT");
        announce(plane, record, { eventType });
      });
      return record;
    },

    /** A function gets the current record inside the transaction, and may throw to reject the write. */
    update: (
      plane: ControlPlane,
      scope: WorkspaceScope,
      write: RecordWrite,
      change: RecordChange<Fields> | ((current: Stored) => RecordChange<Fields>),
    ): Stored =>
      plane.transaction(() => {
        const current = getForWrite(plane, scope, write);
        const { id, tenantId, workspaceId, createdAt } = current;
        const changed = Object.fromEntries(
          definedEntries(typeof change === "function" ? change(current) : change),
        );
        const updatedAt = new Date(plane.now()).toISOString();
        const record: Stored = {
          ...current,
          ...changed,
          id,
          tenantId,
          workspaceId,
          createdAt,
          updatedAt,
          version: current.version + 1,
        };
        runStatement(
          plane,
          fragment`UPDATE ${table} SET data = ${JSON.stringify(record)} WHERE workspace_id = ${workspaceId} AND id = ${id}`,
        );
        announce(plane, record, write);
        return { record };
      }).record,

    remove: (plane: ControlPlane, scope: WorkspaceScope, write: RecordWrite): void =>
      plane.transaction(() => {
        const record = getForWrite(plane, scope, write);
        runStatement(
          plane,
          fragment`DELETE FROM ${table} WHERE workspace_id = ${record.workspaceId} AND id = ${record.id}`,
        );
        announce(plane, { ...record, version: record.version + 1 }, write);
      }),
  };
}
