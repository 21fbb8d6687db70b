/*
 * Lists a workspace's conversations from the index alone. The filter selects one of several
 * queries, whose rows are parsed into sessions and then, if an owner is given, narrowed to that
 * owner's.
 */
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionListFilter } from "../../../../main/workbench/sessionStore.ts";
import type { SessionFolder } from "../folder.ts";
import { indexTime, parseListedSummary, type IndexRow } from "../index/summaries.ts";

/**
 * The first filter present decides, in the order of the branches: ids together with states selects
 * by ids only. An empty array counts as present and finds nothing. changedSince matters only to
 * the last query, which is also the only one that sorts.
 */
function findRows({ sql }: SessionFolder, workspaceId: string, filter: SessionListFilter) {
  const { changedSince = 0, directories, executionLocation, ids, states } = filter;
  // The plus keeps the index of the workspace out of it, which would read thousands of rows for a few.
  if (ids)
    return sql.all`SELECT id, workspace_id, updated_at, revision, summary_json FROM workbench_sessions
      WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)})) AND +workspace_id = ${workspaceId}`;
  // SQLite's ->> fails on malformed JSON, so CASE tests the summary first. Without an ELSE a
  // malformed one yields null, and its row is left out instead of failing the list.
  if (states)
    return sql.all`SELECT id, workspace_id, updated_at, revision, summary_json FROM workbench_sessions
      WHERE workspace_id = ${workspaceId} AND CASE WHEN json_valid(summary_json) THEN
        summary_json ->> '$.state' IN (SELECT value FROM json_each(${JSON.stringify(states)})) END`;
  if (executionLocation)
    return sql.all`SELECT id, workspace_id, updated_at, revision, summary_json FROM workbench_sessions
      WHERE workspace_id = ${workspaceId} AND CASE WHEN json_valid(summary_json) THEN
        summary_json ->> '$.executionLocation' = ${executionLocation} END`;
  if (directories) {
    // Bound twice below, as either the conversation's own directory or that of its project link
    // may match.
    const places = JSON.stringify(directories);
    return sql.all`SELECT id, workspace_id, updated_at, revision, summary_json FROM workbench_sessions
      WHERE workspace_id = ${workspaceId} AND CASE WHEN json_valid(summary_json) THEN
        summary_json ->> '$.directory' IN (SELECT value FROM json_each(${places}))
        OR summary_json ->> '$.projectLink.directory' IN (SELECT value FROM json_each(${places})) END`;
  }
  return sql.all`SELECT id, workspace_id, updated_at, revision, summary_json FROM workbench_sessions
    WHERE workspace_id = ${workspaceId} AND updated_at >= ${indexTime(changedSince)}
    ORDER BY updated_at DESC, id`;
}

/** The conversations of a workspace; the newest come first unless the filter names some. */
export function list(
  folder: SessionFolder,
  workspaceId: string,
  owner?: WorkbenchOwnerScope,
  filter: SessionListFilter = {},
): StoredWorkbenchSession[] {
  // The cast holds only while each query selects the same columns.
  const rows = findRows(folder, workspaceId, filter) as unknown as IndexRow[];
  // A row whose summary gives nothing is dropped.
  const sessions = rows.flatMap((row) => parseListedSummary(folder, row) ?? []);
  return owner ? sessions.filter(({ ownerScope }) => sameWorkbenchOwner(ownerScope, owner)) : sessions;
}
