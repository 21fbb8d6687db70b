/*
 * Gives each owner a separate store under the root directory and puts the access checks in front
 * of it. A call usually takes the owner bound to its call chain, opens or reuses that owner's
 * store, waits until legacy sessions of the root have been handed over, and then delegates. Single
 * sessions are checked again after loading, because a record's place in a directory doesn't prove
 * whose it is. Saving goes by the owner in the record instead, and a released owner's store can't
 * be opened again.
 */
import {
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { WorkbenchHistoryPageRequest } from "@corvane/client-sdk/workbench/historyPages.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import {
  canReadWorkbenchSession,
  currentWorkbenchAccess,
  workbenchOwnerDirectory,
} from "../../identity/ownerAccess.ts";
import { historyPageFromEntries } from "@corvane/client-sdk/workbench/historyPaging.ts";
import type { SessionListFilter, WorkbenchMemorySource, WorkbenchSessionStore } from "../sessionStore.ts";

const OWNER_REQUIRED = "WORKBENCH_OWNER_REQUIRED";
const SCOPE_DENIED = "WORKBENCH_OWNER_SCOPE_DENIED";
const NOT_FOUND = "WORKBENCH_SESSION_NOT_FOUND";
const MEMORY_UNAVAILABLE = "COMPANION_MEMORY_LOCAL_SOURCES_UNAVAILABLE";

/**
 * Moves legacy sessions from the root into the given owner's store. A rejection must leave them in
 * a state from which a second run can succeed, since the next call tries again.
 */
type Migrator<Store> = (root: string, owner: WorkbenchOwnerScope, store: Store) => Promise<void>;

/**
 * Returning `never` lets it stand to the right of `??`, and narrows types after a check such as
 * the one on the owner in `save`.
 */
function fail(code: string): never {
  throw new Error(code);
}

/** The owner bound to the call chain; a given workspace must be that owner's. */
function boundOwner(workspaceId?: string): WorkbenchOwnerScope {
  // With ann bound to w1, asking for w1 or for no workspace gives her scope, while w2 is denied.
  // Without a bound owner the call fails before any workspace is compared.
  const owner = currentWorkbenchAccess()?.owner ?? fail(OWNER_REQUIRED);
  return workspaceId === undefined || workspaceId === owner.workspaceId ? owner : fail(SCOPE_DENIED);
}

/** Keeps each owner's sessions in a store of their own, and never reads or writes another owner's. */
export class OwnerPartitionedWorkbenchSessionStore<
  Store extends WorkbenchSessionStore = WorkbenchSessionStore,
> implements WorkbenchSessionStore {
  readonly #root: string;
  readonly #createStore: (directory: string) => Store;
  readonly #migrate: Migrator<Store> | undefined;
  /** Without a migrator, the store of the root itself hands over its legacy sessions. */
  readonly #rootStore: Store | undefined;
  /**
   * Filled at an owner's first use, so that concurrent calls share one store instance per
   * directory.
   */
  readonly #stores = new Map<string, Store>();
  /**
   * A fulfilled promise stays here and marks the owner as done; a rejected one is taken out again.
   */
  readonly #migrations = new Map<string, Promise<void>>();
  /**
   * Keys are never removed, so a released owner stays refused for as long as this object lives.
   */
  readonly #deleted = new Set<string>();
  readonly #claims = createSerialQueue();
  /**
   * Only the newest claim that is still pending; it is cleared once settled, so a later call
   * claims again.
   */
  #latestClaim: { readonly key: string; readonly done: Promise<void> } | undefined;

  constructor(root: string, createStore: (directory: string) => Store, migrate?: Migrator<Store>) {
    this.#root = root;
    this.#createStore = createStore;
    this.#migrate = migrate;
    this.#rootStore = migrate ? undefined : createStore(root);
  }

  load(sessionId: string) {
    return this.#loadVisible((store) => store.load(sessionId));
  }

  loadSummary(sessionId: string) {
    // An implemented method returns a promise, so `??` falls back only where the store lacks the
    // method, not where the session is missing. The other optional methods here rely on the same
    // rule.
    return this.#loadVisible((store) => store.loadSummary?.(sessionId) ?? store.load(sessionId));
  }

  loadWorkingSession(sessionId: string, limit?: number) {
    return this.#loadVisible(
      (store) => store.loadWorkingSession?.(sessionId, limit) ?? store.load(sessionId),
    );
  }

  /**
   * The owner argument is ignored: the bound owner decides, whatever a caller passes.
   */
  async list(workspaceId: string, _owner?: WorkbenchOwnerScope, filter?: SessionListFilter) {
    const { store, owner } = await this.#open(workspaceId);
    const listed = await store.list(workspaceId, owner, filter);
    // Filtered once more, because a directory may hold a misplaced record of another owner.
    return listed.filter(({ ownerScope }) => sameWorkbenchOwner(owner, ownerScope));
  }

  async listWorkbenchPage(
    workspaceId: string,
    page: number,
    pageSize: number,
    _owner?: WorkbenchOwnerScope,
    sessionIds?: readonly string[],
    query?: string,
  ) {
    const { store, owner } = await this.#open(workspaceId);
    return (
      store.listWorkbenchPage?.(workspaceId, page, pageSize, owner, sessionIds, query) ??
      fail("WORKBENCH_PAGE_UNAVAILABLE")
    );
  }

  async search(workspaceId: string, query: string) {
    const { store } = await this.#open(workspaceId);
    return store.search?.(workspaceId, query) ?? fail("WORKBENCH_SEARCH_UNAVAILABLE");
  }

  async historyPage(sessionId: string, request?: WorkbenchHistoryPageRequest) {
    // Visibility comes first, so a foreign session is reported as not found before any history is
    // read. A store without paging then loads the whole session and cuts the page from it; the
    // session may have gone since the check, hence the second not-found.
    const store = await this.#storeOfVisible(sessionId);
    if (store.historyPage) return store.historyPage(sessionId, request);
    const { history } = (await store.load(sessionId)) ?? fail(NOT_FOUND);
    return historyPageFromEntries(history, request ?? {});
  }

  async usageEntries(sessionId: string) {
    const store = await this.#storeOfVisible(sessionId);
    // The fallback copies the array, so callers don't receive the loaded session's own history.
    return store.usageEntries?.(sessionId) ?? [...((await store.load(sessionId)) ?? fail(NOT_FOUND)).history];
  }

  async usageSessions(workspaceId: string, ids: readonly string[]) {
    const { store, owner } = await this.#open(workspaceId);
    // A store without this method counts as having no sessions, unlike paging and search, which
    // fail.
    const sessions = (await store.usageSessions?.(workspaceId, ids)) ?? [];
    return sessions.filter(({ ownerScope }) => sameWorkbenchOwner(owner, ownerScope));
  }

  async loadOutputs(sessionId: string) {
    const store = await this.#storeOfVisible(sessionId);
    return store.loadOutputs ? store.loadOutputs(sessionId) : (await store.load(sessionId))?.outputs;
  }

  /** Goes by the record's own owner, since the flush at quit runs with none bound. */
  async save(session: StoredWorkbenchSession): Promise<void> {
    const owner = session.ownerScope;
    // Also catches a record without an owner, as undefined never equals its workspace. Past this
    // line the owner is known to be set and to match the record.
    if (owner?.workspaceId !== session.workspaceId) fail(OWNER_REQUIRED);
    if (!canReadWorkbenchSession(session)) fail(SCOPE_DENIED);
    // What still ended of their last turns interests nobody.
    if (this.#deleted.has(workbenchOwnerKey(owner))) return;
    // A released owner's save has already returned quietly; reaching `#ready` would have made it
    // fail with the scope error instead.
    await (await this.#ready(owner)).save(session);
  }

  async delete(sessionId: string): Promise<void> {
    const store = await this.#storeOfVisible(sessionId);
    await (store.delete?.(sessionId) ?? fail("WORKBENCH_PROJECT_DELETE_UNAVAILABLE"));
  }

  async findLocalProjectSelection(owner: WorkbenchOwnerScope, directory: string) {
    // Opens the store of the owner passed in without going through `#ready`, so it waits for no
    // migration or claim.
    return this.#storeOf(owner).findLocalProjectSelection?.(owner, directory, this.#root) ?? null;
  }

  async memoryTranscript(
    workspaceId: string,
    expectedOwner: WorkbenchOwnerScope,
    excluded?: ReadonlyMap<string, ReadonlySet<number>>,
    hidden?: ReadonlySet<string>,
    query?: string,
  ) {
    // Compares the whole owner, not just the workspace, with the one the caller expects. As the
    // workspace is checked here, `#open` below needs no argument.
    if (!sameWorkbenchOwner(boundOwner(workspaceId), expectedOwner)) fail(SCOPE_DENIED);
    const { store, owner } = await this.#open();
    return store.memoryTranscript?.(workspaceId, owner, excluded, hidden, query) ?? [];
  }

  async memorySourcesPage(workspaceId: string, page: number, pageSize: number) {
    const { store, owner } = await this.#open(workspaceId);
    return store.memorySourcesPage?.(workspaceId, page, pageSize, owner) ?? fail(MEMORY_UNAVAILABLE);
  }

  async markMemorySource(
    workspaceId: string,
    source: WorkbenchMemorySource,
    status: "completed" | "failed",
    errorCode: string | undefined,
  ) {
    const { store, owner } = await this.#open(workspaceId);
    await (store.markMemorySource?.(workspaceId, source, status, errorCode, owner) ??
      fail(MEMORY_UNAVAILABLE));
  }

  async skipMemorySources(workspaceId: string) {
    const { store, owner } = await this.#open(workspaceId);
    await (store.skipMemorySources?.(workspaceId, owner) ?? fail(MEMORY_UNAVAILABLE));
  }

  async retryMemorySources(workspaceId: string) {
    const { store, owner } = await this.#open(workspaceId);
    await (store.retryMemorySources?.(workspaceId, owner) ?? fail(MEMORY_UNAVAILABLE));
  }

  /** For a deleted owner: nothing opens or writes their folder any more, so that it can be removed. */
  async release(owner: WorkbenchOwnerScope): Promise<void> {
    const key = workbenchOwnerKey(owner);
    // Marked before the close is awaited; otherwise a call arriving meanwhile would create a new
    // store in the folder that is about to go.
    this.#deleted.add(key);
    const store = this.#stores.get(key);
    this.#stores.delete(key);
    await store?.close?.();
  }

  /**
   * A foreign session gives null just like a missing one, so the caller can't tell that it exists.
   */
  async #loadVisible(load: (store: Store) => Promise<StoredWorkbenchSession | null>) {
    const { store, owner } = await this.#open();
    const session = await load(store);
    return session && sameWorkbenchOwner(owner, session.ownerScope) ? session : null;
  }

  async #storeOfVisible(sessionId: string): Promise<Store> {
    // Uses the summary where the store offers one, to avoid loading a full session for the check.
    // It has also waited for `#ready`, which is why the store can be fetched directly afterwards.
    if (!(await this.loadSummary(sessionId))) fail(NOT_FOUND);
    return this.#storeOf(boundOwner());
  }

  async #open(workspaceId?: string) {
    // Throws before a store is created, so a refused call touches no directory.
    const owner = boundOwner(workspaceId);
    return { owner, store: await this.#ready(owner) };
  }

  #storeOf(owner: WorkbenchOwnerScope): Store {
    const key = workbenchOwnerKey(owner);
    if (this.#deleted.has(key)) fail(SCOPE_DENIED);
    // The deleted check has to precede this, since the factory may be called here for an owner
    // without a store.
    const store = this.#stores.get(key) ?? this.#createStore(workbenchOwnerDirectory(this.#root, owner));
    this.#stores.set(key, store);
    return store;
  }

  /** The owner's store, once it holds their share of the root's legacy sessions. */
  async #ready(owner: WorkbenchOwnerScope): Promise<Store> {
    const store = this.#storeOf(owner);
    await (this.#migrate ? this.#migrateOnce(this.#migrate, owner, store) : this.#claim(owner));
    return store;
  }

  #migrateOnce(migrate: Migrator<Store>, owner: WorkbenchOwnerScope, store: Store): Promise<void> {
    const key = workbenchOwnerKey(owner);
    // Two simultaneous calls await the same promise, and both see its error. The handler runs
    // asynchronously, so it deletes the entry only after the line below has stored it, and the
    // next call starts afresh.
    const migration =
      this.#migrations.get(key) ??
      migrate(this.#root, owner, store).catch((error: unknown) => {
        this.#migrations.delete(key);
        throw error;
      });
    this.#migrations.set(key, migration);
    return migration;
  }

  #claim(owner: WorkbenchOwnerScope): Promise<void> {
    const key = workbenchOwnerKey(owner);
    // Joins only the newest pending claim: ann, ann makes one claim, while ann, bob, ann makes
    // three, in that order.
    if (this.#latestClaim?.key === key) return this.#latestClaim.done;
    const done = this.#claims(async () => this.#rootStore?.claimLegacy?.(owner)).finally(() => {
      // If bob's claim was queued while ann's ran, the end of ann's must not clear his entry,
      // hence the comparison.
      if (this.#latestClaim?.done === done) this.#latestClaim = undefined;
    });
    this.#latestClaim = { key, done };
    return done;
  }
}
