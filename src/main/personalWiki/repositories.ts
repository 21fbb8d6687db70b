import { hash } from "node:crypto";
import type { PersonalWikiLocalSnapshot } from "../../shared/personalWiki/records.ts";
import type { PersonalWikiIndexStatus, PersonalWikiQuery } from "../../shared/personalWiki/wikiIndex.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { withTimeout } from "../../shared/async/withTimeout.ts";
import { uuidOf } from "@corvane/client-sdk/validation/identifiers.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { localScope, type LocalIdentity, type LocalScope } from "../identity/localScope.ts";
import type { WorkspaceScopeRules } from "../identity/workspaceScope.ts";
import { localRepositoryName, requireUuid } from "./inputs.ts";
import type {
  FolderSelection,
  PersonalWikiRepositoryPort,
  PersonalWikiRepositoryRecord,
  PersonalWikiRepositoryState,
  PersonalWikiRepositoryStore,
  ScopedWikiRepository,
} from "./ports.ts";

export const SCOPE_DENIED = "DESKTOP_PERSONAL_WIKI_WORKSPACE_SCOPE_DENIED";
export const LOCATION_DENIED = "DESKTOP_PERSONAL_WIKI_REPOSITORY_LOCATION_DENIED";
const NOT_FOUND = "DESKTOP_PERSONAL_WIKI_REPOSITORY_NOT_FOUND";
/** What was written is listed at once, unless the index is busy with something long. */
const INDEX_PATIENCE_MS = 500;
const MAX_NAME_LENGTH = 120;
const MAX_PATH_LENGTH = 4096;

/** Who may use the member's wikis in a workspace, and with which codes others are refused. */
export const WIKI_SCOPE: WorkspaceScopeRules = {
  invalid: "DESKTOP_PERSONAL_WIKI_ID_INVALID",
  denied: SCOPE_DENIED,
};

/** A registered folder, for the member who may use it now. */
export interface OpenedWikiRepository extends LocalScope {
  readonly repository: ScopedWikiRepository;
}

const activeOf = ({ repositories, activeRepositoryId }: PersonalWikiRepositoryState) =>
  repositories.find(({ id }) => id === activeRepositoryId) ?? repositories[0];

const publicRecord = ({ createdAt, id, name, path }: PersonalWikiRepositoryRecord) => ({
  createdAt,
  id,
  name,
  path,
});

/** A folder that is opened again has its old id: text that wasn't in its files when it was removed is kept under it. */
function newRecord(
  { actorId, workspaceId }: LocalScope,
  { bookmark, path }: FolderSelection,
  name: string,
): PersonalWikiRepositoryRecord {
  const id = uuidOf(hash("sha256", `corvane:wiki:${actorId}:${workspaceId}:${path}`, "buffer"));
  return { bookmark, createdAt: new Date().toISOString(), id, name, path };
}

function folderName(path: string): string {
  const name = path.split(/[\\/]/).findLast((part) => part.trim() !== "") ?? path;
  return name.slice(0, MAX_NAME_LENGTH).toWellFormed();
}

/** A record that the next start could not read would lock the member out of all folders. */
function requireStorable(selection: FolderSelection): FolderSelection {
  if (selection.path.length > MAX_PATH_LENGTH) throw new Error(LOCATION_DENIED);
  return selection;
}

const isLocationDenied = (failure: unknown) =>
  failure instanceof Error && failure.message === LOCATION_DENIED;

/** The folders that a member has opened as wikis in a workspace. */
export function personalWikiRepositories(
  identity: LocalIdentity,
  port: PersonalWikiRepositoryPort,
  store: PersonalWikiRepositoryStore,
) {
  const scopeOf = localScope(identity, WIKI_SCOPE);
  /** Two windows that change the list at once would lose one's folder. */
  const changing = createSerialQueue();

  const scoped = ({ actorId, workspaceId }: LocalScope, record: PersonalWikiRepositoryRecord) => ({
    ...record,
    indexScope: `${actorId}:${workspaceId}`,
  });

  function change(
    { actorId, workspaceId, verify }: LocalScope,
    next: (state: PersonalWikiRepositoryState) => PersonalWikiRepositoryState,
  ): Promise<void> {
    return changing(async () => {
      const state = next(await store.load(actorId, workspaceId));
      // Somebody else may have signed in while the folder was chosen.
      await verify();
      await store.save(actorId, workspaceId, state);
    });
  }

  function requireRecord(state: PersonalWikiRepositoryState, id: string | undefined) {
    const record = state.repositories.find((each) => each.id === id);
    if (!record) throw new Error(NOT_FOUND);
    return record;
  }

  async function indexStatus(repository: ScopedWikiRepository): Promise<PersonalWikiIndexStatus> {
    try {
      return (await port.queryIndex(repository, { kind: "status" })).index;
    } catch (failure) {
      const errorCode = isLocationDenied(failure) ? LOCATION_DENIED : "INDEX_UNAVAILABLE";
      return { state: "ERROR", discovered: 0, processed: 0, skipped: 0, revision: 0, errorCode };
    }
  }

  async function snapshotFor(scope: LocalScope): Promise<PersonalWikiLocalSnapshot> {
    const state = await store.load(scope.actorId, scope.workspaceId);
    const active = activeOf(state);
    const index = active && (await indexStatus(scoped(scope, active)));
    // A folder that may be no wiki is only listed, so that it can be removed.
    const isUsable = active && index?.errorCode !== LOCATION_DENIED;
    return {
      ...(isUsable && { activeRepositoryId: active.id }),
      repositories: state.repositories.map(publicRecord),
      entries: [],
      graphNodes: [],
      graphEdges: [],
      ...(index && { index }),
      generatedAt: new Date().toISOString(),
    };
  }

  /** The named folder, or else the active one. */
  async function open(workspaceId: string, repositoryId?: string): Promise<OpenedWikiRepository> {
    if (repositoryId !== undefined) requireUuid(repositoryId);
    const scope = await scopeOf(workspaceId);
    const state = await store.load(scope.actorId, workspaceId);
    const record = requireRecord(state, repositoryId ?? activeOf(state)?.id);
    return { ...scope, repository: scoped(scope, record) };
  }

  async function localSnapshot(workspaceId: string): Promise<PersonalWikiLocalSnapshot> {
    return snapshotFor(await scopeOf(workspaceId));
  }

  /**
   * Tells the index what was written, so that it is listed at once. The write has succeeded whatever the index
   * says: a failure would only have it done again.
   */
  async function refreshIndex(
    repository: ScopedWikiRepository,
    ...written: readonly string[]
  ): Promise<void> {
    const refresh = Promise.all(
      written.map((path) => port.queryIndex(repository, { kind: "refresh", path })),
    );
    await withTimeout(refresh, INDEX_PATIENCE_MS, "DESKTOP_PERSONAL_WIKI_INDEX_TIMEOUT").catch(
      () => undefined,
    );
  }

  return {
    scopeOf,
    open,

    refreshIndex,

    /** The folder that agents search, or undefined for a folder that may be no wiki; null without any. */
    async searchRoot(workspaceId: string): Promise<string | undefined | null> {
      const scope = await scopeOf(workspaceId);
      const active = activeOf(await store.load(scope.actorId, workspaceId));
      if (!active) return null;
      try {
        return await port.searchRoot(scoped(scope, active));
      } catch (failure) {
        if (isLocationDenied(failure)) return undefined;
        throw failure;
      }
    },

    requests: {
      localSnapshot,

      async queryRepository(workspaceId: string, repositoryId: string, query: PersonalWikiQuery) {
        const { repository, locale } = await open(workspaceId, repositoryId);
        if (!isRecord(query)) throw new Error("DESKTOP_PERSONAL_WIKI_INDEX_QUERY_INVALID");
        return port.queryIndex(repository, { ...query, locale });
      },

      async openRepository(workspaceId: string): Promise<PersonalWikiLocalSnapshot> {
        const scope = await scopeOf(workspaceId);
        const selection = await port.pickExisting(scope.locale);
        if (!selection) return { ...(await localSnapshot(workspaceId)), openStatus: "CANCELLED" };
        const { bookmark, path } = requireStorable(selection);
        await change(scope, ({ repositories }) => {
          const known = repositories.find((each) => each.path === path);
          if (!known) {
            const added = newRecord(scope, selection, folderName(path));
            return { repositories: [...repositories, added], activeRepositoryId: added.id };
          }
          return {
            repositories: repositories.map((each) => (each === known ? { ...each, bookmark } : each)),
            activeRepositoryId: known.id,
          };
        });
        return { ...(await snapshotFor(scope)), openStatus: "OPENED" };
      },

      async createRepository(workspaceId: string, name: string): Promise<PersonalWikiLocalSnapshot> {
        const checkedName = localRepositoryName(name);
        const scope = await scopeOf(workspaceId);
        // A list that can't be read must not leave a new folder behind.
        await store.load(scope.actorId, workspaceId);
        const selection = await port.pickAndCreate(checkedName, scope.locale);
        if (selection) {
          const added = newRecord(scope, requireStorable(selection), checkedName);
          await change(scope, ({ repositories }) => ({
            repositories: [...repositories.filter(({ path }) => path !== added.path), added],
            activeRepositoryId: added.id,
          }));
        }
        return snapshotFor(scope);
      },

      async selectRepository(workspaceId: string, repositoryId: string): Promise<PersonalWikiLocalSnapshot> {
        const { repository, ...scope } = await open(workspaceId, repositoryId);
        await port.searchRoot(repository);
        await change(scope, (state) => {
          requireRecord(state, repositoryId);
          return { ...state, activeRepositoryId: repositoryId };
        });
        return snapshotFor(scope);
      },

      async removeRepository(workspaceId: string, repositoryId: string): Promise<PersonalWikiLocalSnapshot> {
        const { repository, ...scope } = await open(workspaceId, repositoryId);
        await change(scope, (state) => {
          requireRecord(state, repositoryId);
          const repositories = state.repositories.filter(({ id }) => id !== repositoryId);
          const active =
            activeOf(state)?.id === repositoryId ? repositories[0]?.id : state.activeRepositoryId;
          return { repositories, ...(active !== undefined && { activeRepositoryId: active }) };
        });
        port.releaseIndex(repository);
        return snapshotFor(scope);
      },
    },
  };
}

export type PersonalWikiRepositories = ReturnType<typeof personalWikiRepositories>;
