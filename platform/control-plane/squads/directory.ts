/*
 * Works out which squads a member can see and builds the directory page from them. The segments,
 * the counts and the page all start from one list filtered through allowedActions, so a squad
 * hidden from the member adds to no number. Search words and organization then narrow the page
 * alone, while the counts stay those of the whole segments.
 */
import type { DirectoryQuery } from "@corvane/client-sdk/agents/directory.ts";
import type { Squad, SquadDirectoryPage } from "@corvane/client-sdk/squads/records.ts";
import { choose, pageOf } from "../agents/directory.ts";
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import { foldText, organizationTree, type Member } from "../agents/services.ts";
import type { ControlPlane } from "../module.ts";
import { allowedActions } from "./access.ts";
import { squadTable, usageOf, type StoredSquad } from "./store.ts";
import { viewOf } from "./views.ts";

export const isActive = ({ archivedAt }: StoredSquad): boolean => archivedAt === null;

export const listVisible = (plane: ControlPlane, member: Member): StoredSquad[] =>
  squadTable
    .list(plane, member, { orderBy: "sortName" })
    .filter((squad) => allowedActions(plane, member, squad).length > 0);

/**
 * Replaces MANAGE_MEMBERS by three names and passes other actions through: VIEW and MANAGE_MEMBERS
 * become VIEW, SET_MEMBER, SET_HUMAN_MEMBER and CREATE_AGENT.
 */
const withCommandNames = (squad: Squad): Squad => ({
  ...squad,
  allowedActions: squad.allowedActions.flatMap((action) =>
    action === "MANAGE_MEMBERS" ? (["SET_MEMBER", "SET_HUMAN_MEMBER", "CREATE_AGENT"] as const) : action,
  ),
});

export function queryDirectory(
  plane: ControlPlane,
  member: Member,
  query: { readonly [Key in keyof DirectoryQuery]?: string },
): SquadDirectoryPage {
  const visible = listVisible(plane, member);
  const active = visible.filter(isActive);
  const busy = new Set(
    plane.sql.all`SELECT id FROM workers WHERE workspace_id = ${member.workspaceId} AND busy`.map(
      (row) => row["id"],
    ),
  );
  const segments = {
    ALL: active,
    MINE: active.filter(({ ownerId }) => ownerId === member.actorId),
    RUNNING: active.filter(({ members }) => members.some(({ workerId }) => busy.has(workerId))),
    DISABLED: visible.filter((squad) => !isActive(squad)),
  };
  const organizationId = query.organizationId?.toLowerCase();
  // Undefined organizations means no filter. Without descendants, or without a provider of the
  // tree, the filter is the requested id alone.
  const tree = query.includeDescendants === "true" ? plane.services(organizationTree)[0] : undefined;
  const organizations = organizationId ? (tree?.(member, organizationId) ?? [organizationId]) : undefined;
  const text = foldText(query.query ?? "");
  // The page sorts by falling rank and the sort is stable, so equal ranks keep the sortName order
  // of listVisible. NAME relies on that by ranking every squad 0.
  const rankBy = choose<(squad: StoredSquad) => number>(
    {
      NAME: () => 0,
      // A squad never used parses to NaN, which would make the whole maximum NaN; as 0 it leaves
      // updatedAt to decide.
      ACTIVITY: (squad) =>
        Math.max(Date.parse(squad.updatedAt), Date.parse(usageOf(plane, squad).lastUsedAt ?? "") || 0),
      RUNS: (squad) => usageOf(plane, squad).useCount,
    },
    query.sort || "NAME",
    "sort",
  );
  const page = pageOf(
    choose(segments, query.segment || "ALL", "segment")
      .filter((squad) => holdsWords(squad.searchText, text))
      .filter((squad) => organizations?.includes(squad.organizationId ?? "") ?? true)
      .map((squad) => ({ squad, rank: rankBy(squad) }))
      .sort((one, other) => other.rank - one.rank),
    query,
  );
  // Counts active squads under their own organization only; nothing is added to the organizations
  // above it.
  const organizationCounts: Record<string, number> = {};
  for (const { organizationId: id } of active) {
    if (id !== null) organizationCounts[id] = (organizationCounts[id] ?? 0) + 1;
  }
  const { ALL, MINE, RUNNING, DISABLED } = segments;
  return {
    ...page,
    items: page.items.map(({ squad }) => withCommandNames(viewOf(plane, member, squad))),
    counts: { ALL: ALL.length, MINE: MINE.length, RUNNING: RUNNING.length, DISABLED: DISABLED.length },
    organizationCounts,
  };
}
