/*
 * Turns a list query into SQL and reads one page of the work items that the caller may see.
 * `searchItems` gets filters from `queryFilters`, and `pageItems` has `matchingItems` choose
 * between a short list of candidate keys and a walk along a sort index, before `pageByCursor` cuts
 * the page. The presenter then shapes the rows. The fragments share the alias `item` for
 * `work_items`, so they work only inside a query that sets it. Visibility is added in
 * `matchingItems` and not in the filters, so a new query on these filters must go through it too.
 */
import type { WorkItemSearchResponse } from "@corvane/client-sdk/controlPlane/operations/workItems.ts";
import type { WorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { allRows, fragment, joinFragments, sqlName, type Fragment } from "../../storage/fragments.ts";
import { pageByCursor, type CursorPageRequest } from "../../storage/paging.ts";
import { listLabels } from "../labels.ts";
import { presenter } from "../presenter.ts";
import { among, isAssignedTo, isVisibleItem, parseRecord, searchKey, urgencyOf } from "../store.ts";

/**
 * A page must cost the same however many items there are. If some filter matches only a few items, those
 * are read and sorted. Otherwise matches are common, and walking the sort order soon fills the page.
 */

const FEW_ITEMS = 200;
/**
 * The search index is made of trigrams, so a shorter word has no entry there to match.
 */
const MIN_INDEXED_LENGTH = 3;

/**
 * An SQLite index ends with the rowid, which is `position` here. That is why
 * `work_items_by_creation` on `workspace_id` alone can deliver `position` order, and why
 * `position` closes each key list as the tie-breaker. Keys and index columns must agree, or a page
 * would need a sort of all matches.
 */
const SORTS = {
  updated: { index: "work_items_by_update", keys: ["updated_at", "position"], descending: true },
  created: { index: "work_items_by_creation", keys: ["position"], descending: true },
  priority: { index: "work_items_by_urgency", keys: ["urgency", "updated_at", "position"], descending: true },
  due: { index: "work_items_by_due_date", keys: ["due_key", "position"], descending: false },
} as const;

/**
 * `condition` alone decides what matches. `candidates` may select too much, as the condition is
 * still applied to those rows, but a match that it leaves out would be lost.
 */
export interface ItemFilter {
  readonly condition: Fragment;
  /** Selects from an index the keys of at least all matches. */
  readonly candidates?: { readonly key: "id" | "position"; readonly select: Fragment };
}

/** A filter by a subquery for item ids. */
export const idFilter = (select: Fragment, condition = fragment`+item.id IN (${select})`): ItemFilter => ({
  condition,
  candidates: { key: "id", select },
});

/**
 * The unary `+` keeps SQLite from choosing an index for the condition, so that the access path
 * stays the one `matchingItems` picked. The `project_id` branch reads only the first value, so it
 * takes a single project; its index does not start with the workspace, which is checked later.
 */
const columnFilter = (
  workspaceId: string,
  column: string,
  values: readonly (string | number)[],
): ItemFilter => ({
  condition: fragment`+${sqlName(column)} IN ${among(values)}`,
  candidates: {
    key: "position",
    select:
      column === "project_id"
        ? fragment`SELECT position FROM work_items WHERE project_id = ${values[0] ?? ""}`
        : fragment`SELECT position FROM work_items WHERE workspace_id = ${workspaceId} AND ${sqlName(column)} IN ${among(values)}`,
  },
});

const assigneeFilter = (ids: readonly string[]) =>
  idFilter(
    fragment`SELECT work_item_id FROM work_assignees WHERE actor_id IN ${among(ids)}`,
    isAssignedTo(ids),
  );

export const searchWords = (text: string): string[] => searchKey(text).split(/\s+/).filter(Boolean);

/** Other words hold short ones, such as the "b" of "Plan B", by chance. Few items are left to look at for that. */
export function containsWords(text: string): Fragment {
  const words = searchWords(text);
  // True when no word is absent, and so also when there are no words.
  const condition = fragment`NOT EXISTS (SELECT 1 FROM ${among(words)} WHERE instr(search_text, value) = 0)`;
  // `iif` calls `holds_words` only for rows that pass the `instr` test. "plan b" takes this path
  // because "b" is under three characters; "b" alone does not.
  return words.length > 1 && words.some(({ length }) => length < MIN_INDEXED_LENGTH)
    ? fragment`iif(${condition}, holds_words(search_text, ${text}), 0)`
    : condition;
}

function textFilter(text: string): ItemFilter {
  // Counts code points, as the tokenizer does, where `length` would count a character outside the
  // basic plane twice. Words left out here are still tested by `containsWords`.
  const indexed = searchWords(text).filter(
    (word) => Array.from(word).length >= MIN_INDEXED_LENGTH && !word.includes("\0"),
  );
  // Quoting makes each word a literal FTS5 string, and the space between strings means AND. The
  // words `plan`, `b` and `"db"` become `"plan" """db"""`. If no word is long enough, the filter
  // has no candidates.
  const match = indexed.map((word) => `"${word.replaceAll('"', '""')}"`).join(" ");
  const select = fragment`SELECT rowid FROM work_item_search WHERE work_item_search MATCH ${match}`;
  return { condition: containsWords(text), ...(match !== "" && { candidates: { key: "position", select } }) };
}

const assignments = fragment`SELECT 1 FROM work_assignees WHERE work_item_id = item.id`;

export function queryFilters(
  { workspaceId, actorId }: WorkspaceCaller,
  query: WorkMonitorQuery,
): ItemFilter[] {
  const { q, statuses, priorities, assigneeIds, labelIds, projectId, execution, relationFor } = query;
  const scopes = {
    all: undefined,
    assigned: assigneeFilter([actorId]),
    created: columnFilter(workspaceId, "created_by", [actorId]),
    members: { condition: fragment`EXISTS (${assignments} AND type = 'MEMBER')` },
    agents: { condition: fragment`EXISTS (${assignments} AND type <> 'MEMBER')` },
    unassigned: { condition: fragment`NOT EXISTS (${assignments})` },
  };
  const states =
    execution === "running"
      ? ["QUEUED", "LEASED", "RUNNING"]
      : ["AWAITING_APPROVAL", "AWAITING_INPUT", "AWAITING_INTERVENTION"];
  // The order matters for cost: `matchingItems` tries candidates from first to last and takes the
  // first short list, so text comes first and the broad status and priority filters near the end.
  // The closing `filter` drops the `false` and `undefined` entries of unused criteria.
  return [
    q.trim() !== "" && textFilter(q),
    execution &&
      idFilter(fragment`SELECT work_item_id FROM executions INDEXED BY executions_due
        WHERE due_at IS NOT NULL AND workspace_id = ${workspaceId} AND state IN ${among(states)}`),
    projectId !== undefined && columnFilter(workspaceId, "project_id", [projectId]),
    labelIds.length > 0 &&
      idFilter(
        fragment`SELECT work_item_id FROM work_item_labels WHERE label_id IN ${among(labelIds)}`,
        fragment`EXISTS (SELECT 1 FROM work_item_labels WHERE work_item_id = item.id AND +label_id IN ${among(labelIds)})`,
      ),
    assigneeIds.length > 0 && assigneeFilter(assigneeIds),
    scopes[query.scope],
    statuses.length > 0 && columnFilter(workspaceId, "status", statuses),
    priorities.length > 0 && columnFilter(workspaceId, "urgency", priorities.map(urgencyOf)),
    relationFor !== undefined && { condition: fragment`+item.id <> ${relationFor}` },
  ].filter((filter) => typeof filter === "object");
}

/** What follows FROM, to reach the caller's matching items in the cheapest way. */
function matchingItems(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  filters: readonly ItemFilter[],
  walk: Walk,
): Fragment {
  const conditions = joinFragments(
    [...filters.map(({ condition }) => condition), isVisibleItem(actorId)],
    " AND ",
  );
  for (const { candidates } of filters) {
    if (!candidates) continue;
    // Reading one key more than allowed tells 200 matches from more without counting them all.
    // Repeated keys count as well: 150 items with two of the wanted labels each give over 200 keys
    // and are passed over, which changes the cost but not the result.
    const keys = allRows(plane, fragment`${candidates.select} LIMIT ${FEW_ITEMS + 1}`).flatMap(
      (row) => Object.values(row) as (string | number)[],
    );
    if (keys.length > FEW_ITEMS) continue;
    // No keys at all is a valid short list and gives an empty result. The `+` on `workspace_id`
    // keeps SQLite on the key lookup.
    return fragment`work_items AS item WHERE item.${sqlName(candidates.key)} IN ${among(keys)} AND +workspace_id = ${workspaceId} AND ${conditions}`;
  }
  // `INDEXED BY` makes the statement fail if the index is gone or unusable, rather than fall back
  // to another plan.
  return fragment`work_items AS item INDEXED BY ${sqlName(walk.index)}
    WHERE workspace_id = ${workspaceId} AND ${walk.prefix ?? fragment`TRUE`} AND ${conditions}`;
}

interface Walk {
  readonly index: string;
  /** Fixes the index's second column. */
  readonly prefix?: Fragment;
}

export function pageItems(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  filters: readonly ItemFilter[],
  request: CursorPageRequest & Partial<Pick<WorkMonitorQuery, "sort" | "statuses">>,
) {
  // One status sorted by update can walk `work_items_by_status`, where rows of that status already
  // lie in `updated_at`, `position` order. With two statuses that order would break at the
  // boundary, so the walk goes back to the plain sort index. `SORTS[sort]` still describes the
  // order in both cases.
  const { sort = "updated", statuses: [status, ...otherStatuses] = [] } = request;
  // A column of a board.
  const walk =
    sort === "updated" && status && otherStatuses.length === 0
      ? { index: "work_items_by_status", prefix: fragment`status = ${status}` }
      : SORTS[sort];
  const select = fragment`SELECT position, updated_at, urgency, due_key, record FROM ${matchingItems(plane, caller, filters, walk)}`;
  const page = pageByCursor(plane, select, SORTS[sort], request);
  return { ...page, items: page.items.map((row) => parseRecord(row)) };
}

function countByStatus(plane: ControlPlane, caller: WorkspaceCaller, query: WorkMonitorQuery) {
  // The status filter is emptied so that the other statuses are counted too, while the remaining
  // filters still apply. A status without matches has no entry in the result.
  const items = matchingItems(plane, caller, queryFilters(caller, { ...query, statuses: [] }), SORTS.created);
  const rows = allRows(plane, fragment`SELECT status, count(*) AS total FROM ${items} GROUP BY status`);
  return Object.fromEntries(rows.map((row) => [row["status"] as string, row["total"] as number]));
}

/** Whose tasks the caller sees. Each person is looked up once in the index, however many tasks there are. */
function listFormerAssignees(plane: ControlPlane, { workspaceId, actorId }: WorkspaceCaller) {
  // `people` hops from one `actor_id` to the next greater one, so a person with 5,000 tasks costs
  // one step. The hop after the last person yields NULL, which ends the recursion. The ids span
  // all workspaces; the inner query ties them to this one by asking for a single visible item, and
  // finds none for people who were assigned only elsewhere.
  const rows = allRows(
    plane,
    fragment`WITH RECURSIVE people (id) AS (
        SELECT min(actor_id) FROM work_assignees
        UNION ALL SELECT (SELECT min(actor_id) FROM work_assignees WHERE actor_id > id) FROM people WHERE id IS NOT NULL)
      SELECT id, (SELECT record FROM work_assignees JOIN work_items AS item ON item.id = work_item_id
        WHERE actor_id = people.id AND type = 'MEMBER' AND +workspace_id = ${workspaceId}
          AND ${isVisibleItem(actorId)} LIMIT 1) AS record
      FROM people WHERE id NOT IN (SELECT actor_id FROM memberships WHERE workspace_id = ${workspaceId})`,
  );
  // The assignee entry inside the stored item is used since it can hold the name of someone who
  // has left.
  return rows.flatMap((row) =>
    row["record"] ? parseRecord(row).assignees.filter(({ id }) => id === row["id"]) : [],
  );
}

export function searchItems(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  query: WorkMonitorQuery,
): WorkItemSearchResponse {
  const present = presenter(plane, caller);
  const page = pageItems(plane, caller, queryFilters(caller, query), query);
  const avatars = page.items
    .flatMap(({ assignees }) => assignees)
    .flatMap((assignee) => {
      const objectId = present.avatarOf(assignee);
      return objectId ? [[assignee.id, objectId] as const] : [];
    });
  // Labels go out with the first page only, and counts and former assignees only on request, so
  // that loading further pages stays cheap.
  return {
    ...page,
    items: page.items.map(present.row),
    avatarObjectIds: Object.fromEntries(avatars),
    labels: query.cursor ? undefined : listLabels(plane, caller),
    statusCounts: query.withCounts ? countByStatus(plane, caller, query) : undefined,
    formerAssignees: query.withCounts ? listFormerAssignees(plane, caller).map(present.actor) : undefined,
  };
}
