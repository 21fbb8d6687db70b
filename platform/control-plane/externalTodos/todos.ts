/*
 * Keeps members' to-dos from other systems, lists them by page and tells members of new ones. News
 * comes in through storeTodos, which decides for each item whether it replaces the stored row,
 * while completeTodo changes a row on the member's own word. Both work in a transaction with the
 * notices and events that belong to the change. Triggers keep the totals in step, so lists without
 * a search text needn't count rows. Rows hold the system's content as JSON, and the columns beside
 * it take precedence when a to-do is read.
 */
import { setImmediate } from "node:timers/promises";
import {
  TODO_DONE,
  TODO_PENDING,
  type ExternalTodo,
  type ExternalTodoBatch,
  type ExternalTodoContent,
  type ExternalTodoPage,
  type TodoSuggestionStatus,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { allRows, Fragment, fragment, joinFragments, type Row } from "../storage/fragments.ts";
import { parseCount, parsePageSize } from "../storage/paging.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import {
  addressesOf,
  applicationTable,
  listServedApplications,
  requireApplication,
  requireKeltApplication,
  summaryOf,
  type TodoApplication,
} from "./applications.ts";

/**
 * Members' to-dos of other systems. Lists may be long: they are read by index, and triggers keep the totals.
 * Only what is pending or done is ever shown.
 */
export const todosMigration = `
  CREATE TABLE external_todos (
    position INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    application_id TEXT NOT NULL,
    flow_id TEXT NOT NULL,
    workflow_type_id TEXT NOT NULL,
    state INTEGER NOT NULL,
    received_at TEXT NOT NULL,
    content TEXT NOT NULL,
    source_version INTEGER NOT NULL,
    observed_at TEXT NOT NULL,
    version INTEGER NOT NULL,
    suggestion_status TEXT NOT NULL DEFAULT 'NONE',
    suggestion_version INTEGER,
    suggestion TEXT,
    UNIQUE (application_id, actor_id, flow_id)
  ) STRICT;
  CREATE INDEX external_todos_of_application
    ON external_todos (workspace_id, actor_id, application_id, state, received_at);
  CREATE INDEX external_todos_of_member ON external_todos (workspace_id, actor_id, received_at);
  CREATE TABLE external_todo_counts (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL,
    application_id TEXT NOT NULL,
    state INTEGER NOT NULL,
    total INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, application_id, state)
  ) STRICT, WITHOUT ROWID;
  CREATE TRIGGER external_todo_added AFTER INSERT ON external_todos BEGIN
    INSERT INTO external_todo_counts
      VALUES (NEW.workspace_id, NEW.actor_id, NEW.application_id, NEW.state, 1)
      ON CONFLICT DO UPDATE SET total = total + 1;
  END;
  CREATE TRIGGER external_todo_removed AFTER DELETE ON external_todos BEGIN
    UPDATE external_todo_counts SET total = total - 1
      WHERE workspace_id = OLD.workspace_id AND actor_id = OLD.actor_id
        AND application_id = OLD.application_id AND state = OLD.state;
  END;
  CREATE TRIGGER external_todo_moved AFTER UPDATE OF state ON external_todos WHEN OLD.state <> NEW.state BEGIN
    UPDATE external_todo_counts SET total = total - 1
      WHERE workspace_id = OLD.workspace_id AND actor_id = OLD.actor_id
        AND application_id = OLD.application_id AND state = OLD.state;
    INSERT INTO external_todo_counts
      VALUES (NEW.workspace_id, NEW.actor_id, NEW.application_id, NEW.state, 1)
      ON CONFLICT DO UPDATE SET total = total + 1;
  END`;

/** What has no due time comes last. */
const DUE = "ifnull(unixepoch(content ->> '$.dueAt'), 9e9)";

/**
 * SQLite uses an index on an expression only for queries with the same expression, so this index
 * and listTodos both take it from DUE. A changed DUE needs a new index.
 */
export const todosByDueTimeMigration = `
  CREATE INDEX external_todos_by_due_time
    ON external_todos (workspace_id, actor_id, application_id, state, ${DUE}, received_at DESC, position DESC)`;

/**
 * The step at which the member, or somebody in their place, has last dealt with it. Where that isn't known, it is the
 * one at which it waits again.
 */
export const decidedStepMigration = "ALTER TABLE external_todos ADD COLUMN decided_node TEXT";

/**
 * The position settles ties between equal times. Without it, rows received at the same moment
 * could change places between two pages.
 */
const ORDERS = {
  latest: fragment`received_at DESC, position DESC`,
  due: fragment`due, received_at DESC, position DESC`,
};

/**
 * sampleTodos cuts this many characters from the end of a text to get the id back, so it must
 * match the length of the stored ids.
 */
const ID_LENGTH = 36;

export interface TodoOwner extends WorkspaceScope {
  readonly actorId: string;
}

/**
 * The content is spread first so that the columns win. After completeTodo the content still holds
 * the old isRemark, and only the state column says that the to-do is done.
 */
function toTodo(row: Row, application: TodoApplication): ExternalTodo {
  const { suggestion } = row;
  return {
    ...(JSON.parse(row["content"] as string) as ExternalTodoContent),
    id: row["id"] as string,
    applicationId: application.id,
    providerType: application.providerType,
    systemName: application.systemName,
    ...addressesOf(application),
    isRemark: row["state"] as number,
    version: row["version"] as number,
    aiSuggestionStatus: row["suggestion_status"] as TodoSuggestionStatus,
    ...(suggestion !== null && { aiApprovalSuggestion: suggestion as string }),
  };
}

interface TodoListQuery {
  readonly status: string;
  readonly applicationId: string;
  readonly query: string;
  readonly page: string;
  readonly pageSize: string;
  /**
   * Only the text "true" leaves the OSTREL_KELT applications out.
   */
  readonly excludesVendor: string;
  /**
   * Ids separated by commas; an empty list sets no limit.
   */
  readonly vendorApplicationIds: string;
  readonly sort: string;
}

/** The totals of the applications whose to-dos may be listed. */
function countsOf(plane: ControlPlane, { workspaceId, actorId }: TodoOwner) {
  const rows = plane.sql.all`SELECT application_id AS id, state, total FROM external_todo_counts
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  // State and id make one key, so state 2 of application a1 is found under "2:a1".
  const totals = new Map(rows.map(({ id, state, total }) => [`${state as number}:${id as string}`, total]));
  // A pair without a row counts as 0, as for an application that has never had to-dos in that
  // state.
  return (state: number, ids: readonly string[]) =>
    ids.reduce((sum, id) => sum + Number(totals.get(`${state}:${id}`) ?? 0), 0);
}

export function listTodos(plane: ControlPlane, caller: TodoOwner, request: TodoListQuery): ExternalTodoPage {
  const applications = listServedApplications(plane, caller);
  // Splitting an empty text gives one empty part, which the filter drops. "a,,b" gives a and b.
  const vendorIds = request.vendorApplicationIds.split(",").filter(Boolean);
  // The two vendor settings touch OSTREL_KELT applications alone. With the ids a and b given, such
  // an application c is left out, while one of another type stays.
  const isListed = ({ id, providerType }: TodoApplication) =>
    providerType !== "OSTREL_KELT" ||
    (request.excludesVendor !== "true" && (vendorIds.length === 0 || vendorIds.includes(id)));
  const listed = applications.filter(isListed).map(({ id }) => id);
  // An id that isn't served or listed leaves nothing to ask, which gives an empty page and a total
  // of 0 rather than an error.
  const asked = request.applicationId ? listed.filter((id) => id === request.applicationId) : listed;

  // A status other than these two, such as ALL, gives both states.
  const states = ownValue({ PENDING: [TODO_PENDING], COMPLETED: [TODO_DONE] }, request.status) ?? [
    TODO_PENDING,
    TODO_DONE,
  ];
  const text = request.query.trim().toLowerCase();
  const { workspaceId, actorId } = caller;
  const filter = text ? fragment`AND holds_words(content ->> '$.title', ${text})` : fragment``;
  // One ordered walk along the index for each application and state, which SQLite merges until the page is full.
  const walks = asked.flatMap((id) =>
    states.map(
      (
        state,
      ) => fragment`SELECT *, ${new Fragment([DUE])} AS due FROM external_todos WHERE workspace_id = ${workspaceId}
        AND actor_id = ${actorId} AND application_id = ${id} AND state = ${state} ${filter}`,
    ),
  );
  // Each walk computes due itself, since the order applies to the union and can name only its
  // columns.
  const found = joinFragments(walks, " UNION ALL ");
  const order = request.sort === "due" ? ORDERS.due : ORDERS.latest;
  // Pages count from 1, and a 0 becomes 1. Page 3 with 10 to a page skips (3 - 1) * 10 = 20 rows.
  const page = parseCount(request.page, "page") || 1;
  const pageSize = parsePageSize(request.pageSize, { defaultSize: 10 });
  // With no application there are no walks, and an empty union would leave a statement without a
  // SELECT.
  const rows =
    asked.length === 0
      ? []
      : allRows(
          plane,
          fragment`${found} ORDER BY ${order} LIMIT ${pageSize} OFFSET ${(page - 1) * pageSize}`,
        );
  const count = countsOf(plane, caller);
  // The kept totals know nothing of titles, so a search has to count its matches. Without one, the
  // totals of the asked states and applications are added up.
  const total =
    text && asked.length > 0
      ? Number(allRows(plane, fragment`SELECT count(*) AS total FROM (${found})`)[0]?.["total"])
      : states.reduce((sum, state) => sum + count(state, asked), 0);
  // Holds every served application, so each row gets its names and addresses from the application
  // as it is now.
  const byId = new Map(applications.map((application) => [application.id, application]));
  return {
    items: rows.flatMap((row) => {
      const application = byId.get(row["application_id"] as string);
      return application ? [toTodo(row, application)] : [];
    }),
    total,
    page,
    pageSize,
    pendingCount: count(TODO_PENDING, listed),
    completedCount: count(TODO_DONE, listed),
    applicationCounts: applications.map((application) => {
      // An application that the vendor settings leave out still appears in the counts, with 0 for
      // both. The counts ignore the chosen application, status and search text, so they stay put
      // while the member filters.
      const own = isListed(application) ? [application.id] : [];
      return summaryOf(application, count(TODO_PENDING, own), count(TODO_DONE, own));
    }),
  };
}

/**
 * Looks by owner as well as by id, so somebody else's to-do gives the same 404 as an unknown id.
 */
function findRow(plane: ControlPlane, { workspaceId, actorId }: TodoOwner, id: string): Row {
  const row = plane.sql.get`SELECT * FROM external_todos
    WHERE id = ${id} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  // To others it doesn't exist.
  if (!row) throw new ApiError(404, "UNIFIED_TODO_NOT_FOUND");
  return row;
}

export function getTodo(plane: ControlPlane, owner: TodoOwner, id: string): ExternalTodo {
  const row = findRow(plane, owner, id);
  return toTodo(row, requireApplication(plane, owner, row["application_id"] as string));
}

/**
 * The event reaches this one member only. The id is that of a to-do, or of an application when
 * storeTodos reports a whole batch; the latter goes with the default version.
 */
export function announceTodos(plane: ControlPlane, owner: TodoOwner, id: string, version = 1): void {
  const { tenantId, workspaceId, actorId: targetUserId } = owner;
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId },
    {
      aggregateType: "external_todo",
      aggregateId: id,
      aggregateVersion: version,
      eventType: "EXTERNAL_TODO_UPDATED",
    },
  );
}

/**
 * notifyOf and all that complete a notice must build the key here, or a notice would stay open
 * after its to-do is done.
 */
const noticeKey = (id: string) => `external-todo:${id}`;

/** Its notices would lead nowhere once the application is gone. */
export function completeNotices(plane: ControlPlane, workspaceId: string, applicationId: string): void {
  // Only pending to-dos are looked up, since leaving that state completes the notice already. This
  // has to run while the rows still exist.
  for (const { id } of plane.sql.all`SELECT id FROM external_todos
      WHERE workspace_id = ${workspaceId} AND application_id = ${applicationId} AND state = ${TODO_PENDING}`)
    plane.service(notifier).complete(workspaceId, noticeKey(id as string));
}

const NEWS_MS = 24 * 60 * 60_000;

/** What has waited for longer is no news, as when a system is connected. */
function notifyOf(
  plane: ControlPlane,
  owner: TodoOwner,
  applicationId: string,
  id: string,
  { title, receivedAt }: ExternalTodoContent,
): void {
  // A to-do received 23 hours ago is told of, one received 25 hours ago isn't.
  if (Date.parse(receivedAt) < plane.now() - NEWS_MS) return;
  plane.service(notifier).notify({
    workspaceId: owner.workspaceId,
    recipientIds: [owner.actorId],
    kind: "INTEGRATION",
    source: "INTEGRATION",
    title,
    body: applicationTable.find(plane, owner, applicationId)?.systemName ?? "",
    target: { type: "EXTERNAL_TODO", id },
    key: noticeKey(id),
  });
}

/**
 * Stores what a system says of a member's to-dos; the same news again changes nothing. News that is older than
 * what is known is left out: a synchronisation may have read its page before the member acted.
 */
export function storeTodos(
  plane: ControlPlane,
  owner: TodoOwner,
  applicationId: string,
  items: readonly ExternalTodoContent[],
  observedAt: string,
): void {
  const { workspaceId, actorId } = owner;
  plane.transaction(() => {
    let changes = 0;
    // Read before the loop, because the first insert would make the rest of a first batch look
    // like news.
    const isFirst = !plane.sql.get`SELECT 1 FROM external_todos
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND application_id = ${applicationId} LIMIT 1`;
    for (const item of items) {
      const { flowId, workflowTypeId, isRemark, receivedAt, sourceVersion } = item;
      // The state and time are read before the write below replaces them, as the notices depend on
      // what was known until now.
      const known = plane.sql.get`SELECT id, state, received_at AS at FROM external_todos
        WHERE application_id = ${applicationId} AND actor_id = ${actorId} AND flow_id = ${flowId}`;
      const id = (known?.["id"] as string | undefined) ?? newId();
      const content = JSON.stringify(item);
      // A higher source version always wins and a lower one never does. At an equal version, news
      // must be observed no earlier and differ in content: with version 5 observed at 10:00
      // stored, version 5 from 09:59 is dropped, and from 10:01 taken only if changed. Bare column
      // names mean the stored row and excluded means the news, so leaving the pending state
      // records the old content's step. On a return to pending that step is kept, or the new one
      // used if none was known.
      const { changes: taken } = plane.sql
        .run`INSERT INTO external_todos (id, workspace_id, actor_id, application_id, flow_id,
            workflow_type_id, state, received_at, content, source_version, observed_at, version)
          VALUES (${id}, ${workspaceId}, ${actorId}, ${applicationId}, ${flowId}, ${workflowTypeId},
            ${isRemark}, ${receivedAt}, ${content}, ${sourceVersion}, ${observedAt}, 1)
          ON CONFLICT (application_id, actor_id, flow_id) DO UPDATE SET
            workflow_type_id = excluded.workflow_type_id, state = excluded.state,
            received_at = excluded.received_at, content = excluded.content,
            source_version = excluded.source_version, observed_at = excluded.observed_at,
            version = version + 1,
            decided_node = CASE
              WHEN state = ${TODO_PENDING} AND excluded.state <> ${TODO_PENDING} THEN content ->> '$.nodeId'
              WHEN excluded.state = ${TODO_PENDING} THEN ifnull(decided_node,
                iif(state <> ${TODO_PENDING}, excluded.content ->> '$.nodeId', NULL))
              ELSE decided_node END,
            suggestion_status = iif(suggestion_status = 'READY' AND suggestion_version <> excluded.source_version,
              'STALE', suggestion_status)
          WHERE excluded.source_version > source_version
            OR (excluded.source_version = source_version AND excluded.observed_at >= observed_at
              AND excluded.content <> content)`;
      // An item that the condition turns away adds 0, so a batch without news announces nothing.
      changes += Number(taken);
      if (known?.["state"] === TODO_PENDING && isRemark !== TODO_PENDING)
        plane.service(notifier).complete(workspaceId, noticeKey(id));
      // A request that was sent back, or has reached the member's second step, waits for them anew.
      const isBack =
        taken > 0 &&
        known &&
        known["state"] !== TODO_PENDING &&
        Date.parse(receivedAt) > Date.parse(known["at"] as string);
      // Two cases tell the member: a to-do that is back, or one unknown until now in any batch but
      // the application's first. Both need it to be pending.
      if ((isBack || (!known && !isFirst)) && isRemark === TODO_PENDING)
        notifyOf(plane, owner, applicationId, id, item);
    }
    // One event stands for the whole batch, however many to-dos changed.
    if (changes > 0) announceTodos(plane, owner, applicationId);
  });
}

export function syncTodos(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  applicationId: string,
  { items, observedAt }: ExternalTodoBatch,
) {
  const { id } = requireKeltApplication(plane, caller, applicationId);
  // Times are compared as text, which follows their order only while both are written in the same
  // ISO form.
  const now = new Date(plane.now()).toISOString();
  // Nobody observes the future, which no later news could replace.
  storeTodos(plane, caller, id, items, observedAt && observedAt < now ? observedAt : now);
  // This is the control plane's own time, even where an earlier observedAt was stored with the
  // to-dos.
  return { observedAt: now };
}

/** Later than any observation: only a new version replaces what has it. */
const UNTIL_NEXT_VERSION = "9999";

/** Ticked off here, whatever its system says, until the system has something new to say of it. */
export function completeTodo(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
): ExternalTodo {
  return plane.transaction(() => {
    // The version is read and checked in the same transaction as the update, so a tag from an
    // older view is refused before anything is written.
    const row = findRow(plane, caller, id);
    const version = row["version"] as number;
    requireVersion(tag, version);
    const now = new Date(plane.now()).toISOString();
    // The source version stays as it is. News of that version then fails on its observation time,
    // while the next version is taken whatever its time. The trigger on state moves the totals.
    plane.sql.run`UPDATE external_todos SET state = ${TODO_DONE}, version = version + 1,
      observed_at = ${UNTIL_NEXT_VERSION}, content = json_set(content, '$.operatedAt', ${now}) WHERE id = ${id}`;
    plane.service(notifier).complete(caller.workspaceId, noticeKey(id));
    // Matches the version that the update has just given the row.
    announceTodos(plane, caller, id, version + 1);
    return getTodo(plane, caller, id);
  });
}

/** It had passed the step at which it waits, and has come back there. */
export const isBackAtStep = ({ sql }: ControlPlane, id: string): boolean =>
  sql.get`SELECT 1 FROM external_todos WHERE id = ${id} AND decided_node = content ->> '$.nodeId'` !==
  undefined;

/**
 * Also the mark of the end: a batch with fewer rows is the last one.
 */
const PENDING_BATCH = 200;

/** The oldest first: they have waited longest. Between batches, other work gets its turn. */
export async function* pendingTodos(
  plane: ControlPlane,
  owner: TodoOwner,
  applicationId: string,
): AsyncGenerator<ExternalTodo, void, undefined> {
  // Checked and read once, so all batches carry the same application details, even if these change
  // during the walk.
  const application = requireApplication(plane, owner, applicationId);
  // An empty text sorts before every time, so the first batch starts at the oldest to-do.
  let [receivedAt, position] = ["", 0];
  for (;;) {
    // Continues after the last pair seen instead of counting an offset. The reader may complete
    // to-dos on the way, and an offset would then skip as many others. If a batch ends at 09:00
    // with position 7, the next can still begin at 09:00 with position 8.
    const rows = plane.sql.all`SELECT * FROM external_todos
      WHERE workspace_id = ${owner.workspaceId} AND actor_id = ${owner.actorId}
        AND application_id = ${applicationId} AND state = ${TODO_PENDING}
        AND (received_at, position) > (${receivedAt}, ${position})
      ORDER BY received_at, position LIMIT ${PENDING_BATCH}`;
    // The rows were read together, so a later one may have changed while the reader worked on
    // those before it.
    for (const row of rows) yield toTodo(row, application);
    const last = rows.at(-1);
    // Exactly 200 pending to-dos take a second query, which finds nothing and ends the walk.
    if (!last || rows.length < PENDING_BATCH) return;
    receivedAt = last["received_at"] as string;
    position = last["position"] as number;
    await setImmediate();
  }
}

/** The workflow types of which the member has had to-dos, by name. */
export const workflowTypes = (
  plane: ControlPlane,
  { workspaceId, actorId }: TodoOwner,
  applicationId: string,
) =>
  plane.sql.all`SELECT workflow_type_id AS id, count(*) AS todoCount,
      max(ifnull(content ->> '$.workflowTypeName', workflow_type_id)) AS name FROM external_todos
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND application_id = ${applicationId}
    GROUP BY workflow_type_id ORDER BY name` as unknown as readonly {
    readonly id: string;
    /**
     * Where the contents disagree, this is the greatest name in text order; a to-do without a name
     * counts with its type id.
     */
    readonly name: string;
    /**
     * Counts to-dos in any state, done ones included.
     */
    readonly todoCount: number;
  }[];

/** The newest to-do of a workflow type, and the newest that is pending. */
export function sampleTodos(
  plane: ControlPlane,
  { workspaceId, actorId }: TodoOwner,
  applicationId: string,
  workflowTypeId: string,
): { readonly latest?: string; readonly pending?: string } {
  // Time and id are joined so that one maximum finds the newest row and carries its id along.
  // Equal times are settled by the greater id. This needs all times in one text form, as they are
  // compared letter by letter.
  const row = plane.sql.get`SELECT
      max(received_at || id) AS latest,
      max(iif(state = ${TODO_PENDING}, received_at || id, NULL)) AS pending FROM external_todos
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
      AND application_id = ${applicationId} AND workflow_type_id = ${workflowTypeId}`;
  // A time of 24 characters and an id of 36 make 60, of which the last 36 are the id. Without a
  // matching row the maximum is null, which gives undefined.
  const idIn = (text: unknown) => (typeof text === "string" ? text.slice(-ID_LENGTH) : undefined);
  const [latest, pending] = [idIn(row?.["latest"]), idIn(row?.["pending"])];
  // A sample that doesn't exist is left out as a key, so a type whose to-dos are all done gives
  // only latest.
  return { ...(latest && { latest }), ...(pending && { pending }) };
}
