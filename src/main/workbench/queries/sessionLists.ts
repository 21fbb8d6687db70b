/*
 * Answers lists, pages, lookups and searches of a workspace's sessions from two sources, the store
 * and the records cached in the engine. A cached record normally wins, because its changes may not
 * be saved yet; workspace lists and pages make an exception for a newer version from another
 * client. loadWorkspaceSessions does the full merge, which the other lists and the deletion of
 * projects build on. Lists, lookups and pages then pass their sessions through
 * reconcileOrphanedSession before returning them.
 */
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { ParticipantTarget } from "@corvane/client-sdk/workbench/mentions.ts";
import {
  WORKBENCH_SEARCH_QUERY_MAX_LENGTH,
  type WorkbenchSearchResult,
} from "@corvane/client-sdk/workbench/search.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchExperience,
  WorkbenchSessionPage,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { canReadWorkbenchSession, currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { isExecutingLocally, type WorkbenchEngine } from "../engine/state.ts";
import { requireSessionId, requireWorkspaceId } from "../engine/validation.ts";
import type { SessionHead } from "../records/liveSession.ts";
import { reconcileOrphanedSession } from "../records/orphans.ts";
import type { SessionListFilter } from "../sessionStore.ts";
import { searchWorkbenchSessionSnapshots } from "../sessions/workbenchSearch.ts";
import { broughtIn } from "../run/participants.ts";
import { closeResidentSession } from "../turns/residents.ts";

const MAX_PAGE_SIZE = 100;

export const ownerScopeDenied = () => new Error("WORKBENCH_OWNER_SCOPE_DENIED");

/**
 * Fails both when nobody is signed in and when the owner belongs to another workspace, so a
 * returned owner matches workspaceId.
 */
export function requireBoundOwner(workspaceId: string): WorkbenchOwnerScope {
  const owner = currentWorkbenchAccess()?.owner;
  if (owner?.workspaceId !== workspaceId) throw ownerScopeDenied();
  return owner;
}

/**
 * Records that name no experience count as workbench sessions.
 */
export const experienceOf = ({ experience = "workbench" }: SessionHead): WorkbenchExperience => experience;

/** Another client has continued the session since it was cached here. */
const supersedes = (engine: WorkbenchEngine, stored: SessionHead | undefined, cached: SessionHead) =>
  stored?.remoteRecord === true &&
  stored.updatedAt > cached.updatedAt &&
  !isExecutingLocally(engine, cached.id);

/** The store's summaries with the cached records laid over them, newest first. */
export async function loadWorkspaceSessions(
  engine: WorkbenchEngine,
  workspaceId: string,
  changedSince?: number,
): Promise<StoredWorkbenchSession[]> {
  requireWorkspaceId(workspaceId);
  const stored = await engine.sessions.list(workspaceId, undefined, { changedSince });
  // One foreign session fails the whole call instead of being filtered out, since the store was
  // asked for this workspace only.
  if (stored.some((session) => session.workspaceId !== workspaceId))
    throw new Error("WORKBENCH_STORE_SCOPE_VIOLATION");
  // Keyed by id, so that a cached record replaces its stored version and does not appear beside
  // it.
  const sessions = new Map(stored.map((session) => [session.id, session]));
  const stale: string[] = [];
  for (const cached of engine.records.cachedIn(workspaceId)) {
    const { id } = cached.head;
    // A remote version stored at 200 beats a cached one at 150 unless the session is running here.
    // At equal times the cached one stays, as the comparison is strict.
    if (supersedes(engine, sessions.get(id), cached.head)) stale.push(id);
    else sessions.set(id, cached.snapshot());
  }
  // The list waits until the outdated residents are closed. Their stored versions are already in
  // the map and need no second read.
  await Promise.all(
    stale.map(async (id) => {
      const resident = engine.active.get(id);
      // Forgotten first, so that closing the resident writes nothing over the newer version.
      engine.records.forget(id);
      if (resident) await closeResidentSession(engine, resident, false);
    }),
  );
  // The time limit is applied again because cached records did not go through the store's query.
  // It includes changedSince itself, and remote records pass whatever their age.
  const isWanted = (session: StoredWorkbenchSession) =>
    canReadWorkbenchSession(session) &&
    (changedSince === undefined || session.updatedAt >= changedSince || session.remoteRecord === true);
  return [...sessions.values()].filter(isWanted).sort((a, b) => b.updatedAt - a.updatedAt);
}

/**
 * Promise.all keeps the order of its input, so a sorted list stays sorted. A single rejection
 * fails the whole list.
 */
const reconcileAll = (engine: WorkbenchEngine, sessions: readonly StoredWorkbenchSession[]) =>
  Promise.all(sessions.map((session) => reconcileOrphanedSession(engine, session)));

export async function listSessionsOf(
  engine: WorkbenchEngine,
  workspaceId: string,
  experience: WorkbenchExperience,
  changedSince?: number,
): Promise<StoredWorkbenchSession[]> {
  // Filtered by experience before reconciling, so that listing one kind does not touch sessions of
  // the other.
  const sessions = await loadWorkspaceSessions(engine, workspaceId, changedSince);
  return reconcileAll(
    engine,
    sessions.filter((session) => experienceOf(session) === experience),
  );
}

export async function listSessions(
  engine: WorkbenchEngine,
  workspaceId: string,
  sessionId?: string,
  changedSince?: number,
): Promise<StoredWorkbenchSession[]> {
  // With a session id the result has at most one session, and changedSince plays no part.
  if (sessionId === undefined) return listSessionsOf(engine, workspaceId, "workbench", changedSince);
  requireWorkspaceId(workspaceId);
  requireSessionId(sessionId);
  const summary = await engine.records.loadSummary(sessionId);
  // A session of another workspace is an error, while an unknown one or one of another experience
  // gives an empty list.
  if (summary && summary.workspaceId !== workspaceId) throw ownerScopeDenied();
  if (!summary || experienceOf(summary) !== "workbench") return [];
  // The empty history comes before the spread, so it fills in only where the summary has none of
  // its own.
  return reconcileAll(engine, [engine.records.cached(sessionId)?.snapshot() ?? { history: [], ...summary }]);
}

/** Those that this computer holds, by their ids or states. */
export async function findSessions(
  engine: WorkbenchEngine,
  workspaceId: string,
  filter: Pick<SessionListFilter, "ids"> | Pick<SessionListFilter, "states">,
): Promise<StoredWorkbenchSession[]> {
  requireWorkspaceId(workspaceId);
  const { ids, states }: SessionListFilter = filter;
  const stored = await engine.sessions.list(workspaceId, undefined, filter);
  const sessions = new Map(stored.filter(canReadWorkbenchSession).map((session) => [session.id, session]));
  // Cached records are added whether they fit the filter or not, which is why it is applied again
  // at the end.
  for (const cached of engine.records.cachedIn(workspaceId)) sessions.set(cached.head.id, cached.snapshot());
  const found = await reconcileAll(engine, [...sessions.values()]);
  // Tested after reconciling, so a state is judged as it will be returned. If ids are given,
  // includes yields true or false and the states are not consulted.
  return found.filter(({ id, state }) => ids?.includes(id) ?? states?.includes(state));
}

export async function listSessionsPage(
  engine: WorkbenchEngine,
  workspaceId: string,
  page: number,
  pageSize: number,
  sessionIds?: readonly string[],
  query?: string,
): Promise<WorkbenchSessionPage> {
  requireWorkspaceId(workspaceId);
  // Pages count from 1 and hold 1 to 100 sessions, so page 0 or a size of 101 is refused before
  // the store is asked.
  if (!isCount(page) || page < 1 || !isCount(pageSize) || pageSize < 1 || pageSize > MAX_PAGE_SIZE)
    throw new Error("WORKBENCH_PAGE_INVALID");
  if (!engine.sessions.listWorkbenchPage) throw new Error("WORKBENCH_PAGE_UNAVAILABLE");
  const result = await engine.sessions.listWorkbenchPage(
    workspaceId,
    page,
    pageSize,
    requireBoundOwner(workspaceId),
    sessionIds,
    query,
  );
  // A change is announced before it is saved, so the store may lag behind the page that reacts to it.
  const items = result.items.map((item) => {
    // Only the content of an item is swapped; which sessions are on the page, and in what order,
    // stays the store's decision. An outdated cached record is passed over here but not forgotten.
    const cached = engine.records.cached(item.id);
    return cached && !supersedes(engine, item, cached.head) ? cached.snapshot() : item;
  });
  return { ...result, items: await reconcileAll(engine, items) };
}

export async function searchSessions(
  engine: WorkbenchEngine,
  workspaceId: string,
  query: string,
): Promise<readonly WorkbenchSearchResult[]> {
  requireWorkspaceId(workspaceId);
  // The type is checked at run time as well. A query of exactly the maximum length is accepted.
  if (typeof query !== "string" || query.length > WORKBENCH_SEARCH_QUERY_MAX_LENGTH)
    throw new Error("WORKBENCH_SEARCH_QUERY_INVALID");
  // A store with its own search answers alone. Without one, the workbench sessions are loaded one
  // and all and searched in memory.
  if (engine.sessions.search) return engine.sessions.search(workspaceId, query);
  const summaries = await listSessions(engine, workspaceId);
  // Listed sessions may come with an empty history, so the full record is loaded; the summary
  // serves where there is none.
  const sessions = await Promise.all(
    summaries.map(async (summary) => (await engine.records.load(summary.id))?.snapshot() ?? summary),
  );
  return searchWorkbenchSessionSnapshots(sessions, query);
}

/** The squads that opening, running or queued work refers to; their configuration is locked meanwhile. */
export function activeReferencedSquadIds(engine: WorkbenchEngine, workspaceId: string): string[] {
  requireWorkspaceId(workspaceId);
  const targets: ParticipantTarget[] = [];
  // Sessions that are still being opened are tracked apart from the cached records and would be
  // missed by the loop below.
  for (const opening of engine.opening.values()) {
    if (opening.workspaceId === workspaceId) targets.push(...opening.targets);
  }
  // Whatever has a resident or a queue is cached.
  for (const { head } of engine.records.cachedIn(workspaceId)) {
    targets.push(...(engine.active.get(head.id)?.turnTargets ?? []));
    for (const { request } of engine.queuedSubmissions.get(head.id) ?? [])
      targets.push(...broughtIn(head.id, request));
  }
  // The set keeps the first of equal ids, so squads A, B, A give A, B.
  return [...new Set(targets.filter(({ type }) => type === "SQUAD").map(({ id }) => id))];
}
