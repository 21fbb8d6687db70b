/*
 * Gives the host an asynchronous store and leaves the work on files to three threads that all
 * stores of the process share: a writer, a reader and a searcher. Changes to conversations pass
 * through a queue for each store, so they reach the writer in the order they were asked for; reads
 * go past the queue, but wait until the writer has initialized the folder. Saves send only what
 * changed, as far as the store remembers what was saved last. Searches are repeated until the
 * index is complete, and a timer brings it up to date after saves.
 */
import { readdir, stat } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";
import { digitalPartnerTerms } from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import type { CompanionTranscriptRow } from "@corvane/client-sdk/digitalCompanion/memory/transcript.ts";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { workbenchOwnerDirectory } from "../../../main/identity/ownerAccess.ts";
import type {
  LocalProjectSelection,
  WorkbenchMemorySource,
  CompanionMemorySourcePage,
  SessionListFilter,
  WorkbenchSessionPage,
  WorkbenchSessionStore,
} from "../../../main/workbench/sessionStore.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type {
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPages.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import type { WorkbenchSearchResult } from "@corvane/client-sdk/workbench/search.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { recordDesktopError } from "../../diagnostics/log.ts";
import { hasCode } from "../../files/durable.ts";
import { HostThread } from "../../threads/hostThread.ts";
import { isIndexLost } from "./indexFailures.ts";
import { KnownSessions } from "./knownSessions.ts";
import { isLegacySnapshotFilename } from "./legacy/names.ts";
import type { StoreHandle } from "./openStores.ts";
import { bestOf, type ScoredRow, type TranscriptPlace } from "./queries/memoryTranscript.ts";
import type { Reads } from "./queries/reads.ts";
import type { StoreFailure, StoreOperations } from "./sessionStore.thread.ts";
import { updateOf } from "./writing/updates.ts";
import type { Writes } from "./writing/writes.ts";

/**
 * Failures that a thread reports beside its answers, such as a corrupt conversation in a list, end
 * up in the error log of the host.
 */
const startThread = () =>
  new HostThread<StoreOperations>("sessionStore", import.meta.url, (notification) => {
    const { code, message } = notification as StoreFailure;
    recordDesktopError(code, new Error(message));
  });

/** For all stores of the process: they are few, and do little at a time. */
const writer = startThread();
const reader = startThread();
const searcher = startThread();

/** An answer that grows is indexed for searches now and then, not with every word. */
const INDEXING_DELAY_MS = 3000;
/**
 * How long a memory query waits for the index before it does without.
 */
const MAX_INDEX_WAIT_MS = 150;

/**
 * The parameters after the folder, which the thread puts in itself.
 */
type Rest<Work> = Work extends (folder: never, ...values: infer Values) => unknown ? Values : never;
type Result<Work> = Work extends (...values: never[]) => infer Value ? Value : never;

/**
 * Gives each store a number by which the threads tell it apart, also from another store on the
 * same folder.
 */
let stores = 0;

/** The conversations of one owner, in a folder of their own. */
export class SqliteJsonlWorkbenchSessionStore implements WorkbenchSessionStore {
  readonly #handle: StoreHandle;
  readonly #queue = createSerialQueue();
  /**
   * What was last loaded or saved, with its revision, so that the next save can be told as a
   * change.
   */
  readonly #known = new KnownSessions();
  readonly #platform: NodeJS.Platform | undefined;
  /**
   * Shared by all who wait for it; undefined before the first use, after a failure and after
   * closing.
   */
  #initialization: Promise<void> | undefined;
  #indexing: NodeJS.Timeout | undefined;
  /**
   * Lets a search that is under way notice that the store was closed meanwhile.
   */
  #closings = 0;
  /** Those that have the folder open. */
  readonly #threads = new Set([writer]);
  /** Called before nearly every operation, and usually finds nothing new. */
  #lastClaim: string | undefined;

  /** Touches no file before it is used. */
  constructor(root: string, platform?: NodeJS.Platform) {
    this.#handle = { id: (stores += 1), root, startedAt: Date.now() };
    this.#platform = platform;
  }

  /**
   * Goes through the queue and the writer, unlike the other reads, because it also sets what the
   * next save is compared with.
   */
  load(sessionId: string): Promise<StoredWorkbenchSession | null> {
    return this.#queue(async () => {
      const loaded = await this.#write("load", sessionId);
      if (!loaded) return null;
      const session = { ...loaded.session, history: loaded.history };
      this.#known.keep(updateOf(session), loaded.revision);
      return session;
    });
  }

  save(session: StoredWorkbenchSession): Promise<void> {
    return this.#queue(async () => {
      // The first attempt builds on what this store remembers. If the writer gives no revision for
      // it, the whole session is sent instead.
      let update = this.#known.updateOf(session);
      let revision = await this.#write("save", update);
      if (revision === undefined) {
        update = updateOf(session);
        revision = await this.#write("save", update);
      }
      // Kept only with a revision, so that the memory never runs ahead of what was written.
      if (revision !== undefined) this.#known.keep(update, revision);
      this.#indexSoon();
    });
  }

  async delete(sessionId: string): Promise<void> {
    await this.#queue(async () => {
      await this.#write("delete", sessionId);
      this.#known.forget(sessionId);
      // Noted before the call below, so that `close` also reaches the searcher.
      this.#threads.add(searcher);
    });
    // Outside of the queue, so that no save waits for a long search.
    await searcher.call("eraseDeleted", this.#handle).catch(() => this.#indexSoon());
  }

  loadSummary(sessionId: string): Promise<StoredWorkbenchSession | null> {
    return this.#read("loadSummary", sessionId);
  }

  loadWorkingSession(sessionId: string, limit?: number): Promise<StoredWorkbenchSession | null> {
    return this.#read("loadWorkingSession", sessionId, limit);
  }

  list(
    workspaceId: string,
    owner?: WorkbenchOwnerScope,
    filter?: SessionListFilter,
  ): Promise<StoredWorkbenchSession[]> {
    return this.#read("list", workspaceId, owner, filter);
  }

  listWorkbenchPage(
    workspaceId: string,
    page: number,
    pageSize: number,
    owner?: WorkbenchOwnerScope,
    sessionIds?: readonly string[],
    query = "",
  ): Promise<WorkbenchSessionPage> {
    const values = [workspaceId, page, pageSize, owner, sessionIds, query] as const;
    // Without a query there is nothing to look up in the index, so the page comes from the reader
    // and doesn't wait behind a search.
    return this.#search(query === "" ? reader : searcher, "listWorkbenchPage", ...values);
  }

  search(workspaceId: string, query: string): Promise<readonly WorkbenchSearchResult[]> {
    return this.#search(searcher, "search", workspaceId, query);
  }

  historyPage(sessionId: string, request?: WorkbenchHistoryPageRequest): Promise<WorkbenchHistoryPage> {
    return this.#read("historyPage", sessionId, request);
  }

  loadOutputs(sessionId: string): Promise<WorkbenchOutputSnapshot | undefined> {
    return this.#read("loadOutputs", sessionId);
  }

  /** In pages, so that a long conversation holds up neither the thread nor the host. */
  async usageEntries(sessionId: string): Promise<StructuredHistoryEntry[]> {
    const entries: StructuredHistoryEntry[] = [];
    let after: number | undefined;
    do {
      const page = await this.#read("usageEntriesPage", sessionId, after);
      for (const entry of page.entries) entries.push(entry);
      // Compared with undefined, as 0 would be a place to go on from.
      after = page.next;
    } while (after !== undefined);
    return entries;
  }

  async usageSessions(workspaceId: string, ids: readonly string[]): Promise<StoredWorkbenchSession[]> {
    const sessions: StoredWorkbenchSession[] = [];
    for (let rest = ids; rest.length > 0;) {
      const page = await this.#read("usageSessionsPage", workspaceId, rest);
      sessions.push(...page.sessions);
      // Moves on by the ids that the page has dealt with, not by the sessions it gave: an id
      // without a session must not be asked for again.
      rest = rest.slice(page.count);
    }
    return sessions;
  }

  findLocalProjectSelection(
    owner: WorkbenchOwnerScope,
    directory: string,
    legacyRoot?: string,
  ): Promise<LocalProjectSelection | null> {
    const isMac = this.#platform === "darwin";
    return this.#read("findLocalProjectSelection", isMac, owner, directory, legacyRoot);
  }

  /** In pages, so that thousands of conversations hold up neither the thread nor the host. */
  async memoryTranscript(
    workspaceId: string,
    owner: WorkbenchOwnerScope,
    excluded: ReadonlyMap<string, ReadonlySet<number>> = new Map(),
    hidden: ReadonlySet<string> = new Set(),
    query?: string,
  ): Promise<readonly CompanionTranscriptRow[]> {
    // An owner of another workspace gets nothing, and no thread is asked.
    if (owner.workspaceId !== workspaceId) return [];
    // Undefined means that no conversation can be ruled out, so the pages go through all of them.
    const among = query === undefined ? undefined : await this.#conversationsWith(query);
    let rows: ScoredRow[] = [];
    const readFrom = (place?: TranscriptPlace) =>
      this.#read("memoryTranscriptPage", owner, excluded, hidden, query, among, place);
    for (let page = await readFrom(); ; page = await readFrom(page.next)) {
      for (const row of page.rows) rows.push(row);
      // Cut down after each page, so that a query over many conversations doesn't gather every row
      // before the choice. Without a query all rows are kept.
      if (query !== undefined) rows = bestOf(rows);
      if (!page.next) return rows.map(({ row }) => row);
    }
  }

  async memorySourcesPage(
    workspaceId: string,
    page: number,
    pageSize: number,
    owner: WorkbenchOwnerScope,
  ): Promise<CompanionMemorySourcePage> {
    // Calls to the writer don't initialize the folder by themselves as reads do, so it is done
    // here.
    await this.#ensureInitialized();
    return this.#write("memorySourcesPage", workspaceId, page, pageSize, owner);
  }

  markMemorySource(
    workspaceId: string,
    source: WorkbenchMemorySource,
    status: "completed" | "failed",
    errorCode: string | undefined,
    owner: WorkbenchOwnerScope,
  ): Promise<void> {
    // The text stays behind; the rest is enough to name the source.
    const { text: _, ...id } = source;
    return this.#queue(() =>
      this.#write("markMemorySource", workspaceId, id, status, errorCode ?? "", owner),
    );
  }

  retryMemorySources(workspaceId: string, owner: WorkbenchOwnerScope): Promise<void> {
    return this.#queue(() => this.#write("retryMemorySources", workspaceId, owner));
  }

  skipMemorySources(workspaceId: string, owner: WorkbenchOwnerScope): Promise<void> {
    return this.#queue(() => this.#write("skipMemorySources", workspaceId, owner));
  }

  /** Takes the owner's share of what older releases kept for all owners in one folder. */
  importShared(root: string, owner: WorkbenchOwnerScope): Promise<void> {
    return this.#queue(() => this.#write("migrateRootLegacySessions", root, owner));
  }

  /** For the store of such a folder: gives the owner's own store what is theirs. */
  async claimLegacy(owner: WorkbenchOwnerScope): Promise<void> {
    // The folder's modification time and the owner together stand for a claim. While neither
    // changes, the folder need not be listed again; a file that is added or removed changes the
    // time.
    const { root } = this.#handle;
    const state = await stat(root).catch((failure: unknown) => {
      if (hasCode(failure, "ENOENT")) return undefined;
      throw failure;
    });
    const claim = `${state?.mtimeMs} ${workbenchOwnerKey(owner)}`;
    // A folder that doesn't exist has nothing to claim, and isn't remembered, so that it is looked
    // at once it appears.
    if (!state || claim === this.#lastClaim) return;
    if ((await readdir(root)).some(isLegacySnapshotFilename)) {
      const store = new SqliteJsonlWorkbenchSessionStore(workbenchOwnerDirectory(root, owner));
      // The store exists only for this import and is closed even if it fails, so that the threads
      // don't keep its folder open.
      await store.importShared(root, owner).finally(() => store.close());
    }
    // Set only after success: a failed import is tried again at the next call. The time was read
    // before the import, so a change during it leads to another look.
    this.#lastClaim = claim;
  }

  /** The next use opens the store again. */
  close(): Promise<void> {
    // In the queue, so that saves asked for earlier are written first.
    return this.#queue(async () => {
      this.#closings += 1;
      clearTimeout(this.#indexing);
      this.#indexing = undefined;
      // Only threads that were used are told. A searcher that is still indexing this store stops
      // with its current step.
      await Promise.all([...this.#threads].map((thread) => thread.call("close", this.#handle)));
      // Forgotten only after the threads have closed; the next read then initializes the folder
      // anew.
      this.#initialization = undefined;
      this.#known.clear();
    });
  }

  #write<Name extends keyof Writes>(name: Name, ...values: Rest<Writes[Name]>) {
    return writer.call("write", this.#handle, name, ...values) as Promise<Result<Writes[Name]>>;
  }

  #read<Name extends keyof Reads>(name: Name, ...values: Rest<Reads[Name]>) {
    return this.#callThread(reader, name, ...values);
  }

  async #callThread<Name extends keyof Reads>(
    thread: typeof reader,
    name: Name,
    ...values: Rest<Reads[Name]>
  ): Promise<Result<Reads[Name]>> {
    const read = () => thread.call("read", this.#handle, name, ...values) as Promise<Result<Reads[Name]>>;
    await this.#ensureInitialized();
    // Before the call, not after it: even a read that fails may have opened the folder in that
    // thread.
    this.#threads.add(thread);
    try {
      return await read();
    } catch (failure) {
      // Only a lost index is repaired, by the writer, and the read is repeated once. If it fails
      // again, the caller gets that failure.
      if (!isIndexLost(failure)) throw failure;
      await writer.call("repair", this.#handle);
      return read();
    }
  }

  /** While there is more to index, each call does a part: neither a deletion nor a quit waits for all of it. */
  async #search<Name extends "search" | "listWorkbenchPage">(
    thread: typeof reader,
    name: Name,
    ...values: Rest<Reads[Name]>
  ): Promise<NonNullable<Result<Reads[Name]>>> {
    const closings = this.#closings;
    for (;;) {
      const found = await this.#callThread(thread, name, ...values);
      // An empty list or page is an object and counts as an answer; only undefined, which stands
      // for an unfinished index, goes round again.
      if (found) return found;
      // Another round would open the folder again after `close`, so the search gives up with an
      // error.
      if (closings !== this.#closings) throw new Error("WORKBENCH_SESSION_INDEX_UNAVAILABLE");
    }
  }

  /** Where the search index is busy, reading all conversations is faster. */
  async #conversationsWith(query: string): Promise<readonly string[] | undefined> {
    const terms = digitalPartnerTerms(query);
    // With no terms the index can't narrow anything down.
    if (terms.length === 0) return undefined;
    const found = this.#callThread(searcher, "conversationsWithTerms", terms);
    const waited = new AbortController();
    const late = delay(MAX_INDEX_WAIT_MS, undefined, { signal: waited.signal });
    // Whichever comes first counts. If 150 ms pass or the index fails, the answer is undefined and
    // all conversations are read. The search itself isn't stopped, only its answer is dropped; the
    // abort ends the timer when the index was faster.
    return Promise.race([found, late])
      .catch(() => undefined)
      .finally(() => waited.abort());
  }

  #ensureInitialized(): Promise<void> {
    // Calls that come at the same time share one initialization.
    this.#initialization ??= writer.call("initialize", this.#handle).then(
      (isInOrder) => {
        if (isInOrder) this.#indexSoon();
        else this.#initialization = undefined;
      },
      (failure: unknown) => {
        // Cleared so that a later call can try again, while those who wait now get the failure.
        this.#initialization = undefined;
        throw failure;
      },
    );
    return this.#initialization;
  }

  /** So that no search has to wait for it. */
  #indexSoon(): void {
    // A timer that is already running is left alone, not started anew. Saves after 0, 1 and 2
    // seconds lead to one call at 3 seconds, so an answer that keeps growing can't put off
    // indexing forever. The timer alone doesn't keep the process alive.
    this.#indexing ??= setTimeout(() => {
      this.#indexing = undefined;
      this.#threads.add(searcher);
      searcher.call("index", this.#handle).catch(() => undefined);
    }, INDEXING_DELAY_MS).unref();
  }
}

export const migrateRootLegacyWorkbenchSessions = (
  root: string,
  owner: WorkbenchOwnerScope,
  destination: SqliteJsonlWorkbenchSessionStore,
): Promise<void> => destination.importShared(root, owner);
