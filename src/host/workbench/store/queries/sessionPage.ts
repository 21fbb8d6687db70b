/*
 * Cuts one page from the list of workbench conversations, optionally narrowed to an owner, to
 * given ids and to what a query finds. The arguments are checked first, then the query is resolved
 * to ids, and the count and the rows are read with the same conditions, so that the total fits the
 * page.
 */
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchSessionPage } from "../../../../main/workbench/sessionStore.ts";
import {
  normalizeWorkbenchSearchText,
  WORKBENCH_SEARCH_QUERY_MAX_LENGTH,
} from "@corvane/client-sdk/workbench/search.ts";
import type { SessionFolder } from "../folder.ts";
import { parseListedSummary, type IndexRow } from "../index/summaries.ts";
import { findSessions } from "../search/sessions.ts";

const MAXIMUM_PAGE_SIZE = 100;

/** What a page of the list is cut from. */
interface Selection {
  readonly workspaceId: string;
  /**
   * Undefined means the conversations of all owners.
   */
  readonly owner: WorkbenchOwnerScope | undefined;
  /** In the order that the list is to have; without them it begins with the newest. */
  readonly sessionIds: readonly string[] | undefined;
  /** What a query was found in. */
  readonly found?: readonly string[];
}

function cutPage(
  folder: SessionFolder,
  { workspaceId, owner, sessionIds, found }: Selection,
  page: number,
  pageSize: number,
): WorkbenchSessionPage {
  const { database } = folder;
  // The key of `json_each` is the index in the array, so ordering by it keeps the caller's order.
  const [source, order] = sessionIds
    ? [
        "(SELECT key AS place, value AS wanted FROM json_each(:sessionIds)) JOIN workbench_listed_sessions ON id = wanted",
        "place",
      ]
    : ["workbench_listed_sessions", "updated_at DESC, id"];
  // A parameter that is null compares the column with itself, which lets every row through; `IS`
  // makes that hold for rows without an owner, where `=` would give null and drop them. An empty
  // `found` is not null and so matches nothing.
  const selected = `FROM ${source} WHERE workspace_id = :workspaceId AND experience = 'workbench'
    AND owner_tenant IS coalesce(:tenantId, owner_tenant)
    AND owner_workspace IS coalesce(:ownerWorkspaceId, owner_workspace)
    AND owner_actor IS coalesce(:actorId, owner_actor)
    AND (:found IS NULL OR id IN (SELECT value FROM json_each(:found)))`;
  // Repeated ids are removed because each would join its row again and raise the total.
  // `sessionIds` is bound only when the statement names it.
  const values = {
    workspaceId,
    tenantId: owner?.tenantId ?? null,
    ownerWorkspaceId: owner?.workspaceId ?? null,
    actorId: owner?.actorId ?? null,
    found: found ? JSON.stringify(found) : null,
    ...(sessionIds && { sessionIds: JSON.stringify([...new Set(sessionIds)]) }),
  };
  const total = Number(database.prepare(`SELECT count(*) AS total ${selected}`).get(values)?.total);
  // A page past the end becomes the last one: 12 rows at 5 a page give 3, so page 7 is read as
  // page 3. An empty list still has page 1, which keeps the offset from going below 0.
  const shown = Math.min(page, Math.max(1, Math.ceil(total / pageSize)));
  const rows = database
    .prepare(
      `SELECT id, workspace_id, updated_at, revision, summary_json ${selected}
        ORDER BY ${order} LIMIT :pageSize OFFSET :offset`,
    )
    .all({ ...values, pageSize, offset: (shown - 1) * pageSize }) as unknown as IndexRow[];
  // A row whose summary can't be parsed is left out here but is still part of the total.
  const items = rows.flatMap((row) => parseListedSummary(folder, row) ?? []);
  return { items, total, page: shown, pageSize };
}

/** A page of the workbench's conversations, or of certain ones of them. Nothing while a query's index lacks some. */
export function listWorkbenchPage(
  folder: SessionFolder,
  workspaceId: string,
  page: number,
  pageSize: number,
  owner?: WorkbenchOwnerScope,
  sessionIds?: readonly string[],
  query = "",
): WorkbenchSessionPage | undefined {
  const isValid =
    isCount(page) &&
    page >= 1 &&
    isCount(pageSize) &&
    pageSize >= 1 &&
    pageSize <= MAXIMUM_PAGE_SIZE &&
    query.length <= WORKBENCH_SEARCH_QUERY_MAX_LENGTH;
  // Bad values are refused, not adjusted; only a page beyond the end is moved, in `cutPage`.
  if (!isValid) throw new Error("WORKBENCH_PAGE_INVALID");
  const selection = { workspaceId, owner, sessionIds };
  const normalized = normalizeWorkbenchSearchText(query);
  if (normalized === "") return cutPage(folder, selection, page, pageSize);
  const found = findSessions(folder, workspaceId, normalized, sessionIds);
  // Undefined is passed on and means that there is no answer yet, whereas an empty array gives an
  // empty page.
  return found && cutPage(folder, { ...selection, found }, page, pageSize);
}
