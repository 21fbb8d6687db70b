/*
 * Puts the sessions of a local store and those in the cloud behind one store interface. A read
 * takes the local copy first, asks the ownership state whether that copy still counts, and
 * otherwise turns a cloud record into a projection. Lists and searches merge both sides, and fall
 * back to local results plus the last cloud page read when the cloud fails or is slow. Saves,
 * deletes, uploads and hand-offs go to helper modules that share one context with this class. What
 * a listing learns about a session is kept in its ownership entry, where later summaries and pages
 * find it.
 */
import type { CloudWorkbenchSessionClient } from "@corvane/client-sdk/cloud/sessionClient.ts";
import type { CloudSessionPage, CloudSessionRecord } from "@corvane/client-sdk/cloud/sessionRecords.ts";
import {
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import type {
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPages.ts";
import type { WorkbenchSearchResult } from "@corvane/client-sdk/workbench/search.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { withTimeout } from "../../../shared/async/withTimeout.ts";
import { currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { requireBoundOwner } from "../../workbench/queries/sessionLists.ts";
import type {
  RemoteSessionClaim,
  SessionListFilter,
  WorkbenchSessionStore,
} from "../../workbench/sessionStore.ts";
import {
  absentIfMissing,
  credentials,
  isMirrored,
  requireOwner,
  sessionCall,
  type SyncContext,
} from "./context.ts";
import {
  deliveredOutputs,
  describeSession,
  projectHistoryPage,
  projectSummary,
  withTranscript,
} from "./conversion.ts";
import { claimRemoteSession, releaseCloudSessionReservation, verifySessionOwnership } from "./handoff.ts";
import { SessionOwnership } from "./ownership.ts";
import { confirmUpload, uploadAll } from "./uploads.ts";
import { backfill, deleteSession, giveWay, loadLocalSummary, saveSession } from "./writes.ts";

/**
 * The first delay runs from a save to its upload, the second from a finished write to the next try
 * if something is still pending, and the third limits how long confirming an upload is waited for.
 */
const UPLOAD_DELAYS = { uploadMs: 1000, retryMs: 10_000, confirmMs: 1500 };
/**
 * Also decides how many pages a full read takes: with a total of 250, pages 2 and 3 follow the
 * first, and with 100 none does.
 */
const CLOUD_PAGE_SIZE = 100;
/**
 * A missing `older` means that the further pages haven't been read to the end, so the next read
 * fetches them. An empty one means that they were read and nothing is lacking here.
 */
interface CloudPage extends Pick<CloudSessionPage, "items" | "deletedIds"> {
  /** Those of the other pages that this desktop lacks. They are read once: what changes comes first again. */
  readonly older?: readonly CloudSessionRecord[] | undefined;
}

/** Local conversations don't wait longer than this for those in the cloud. */
const CLOUD_WAIT_MS = 1500;
/** Whoever looks for what only the cloud may have does. */
const CLOUD_SEARCH_MS = 10_000;
/**
 * Stands for a session that can't be in the cloud or isn't there. Callers share this one object,
 * so it must not be changed.
 */
const EMPTY_PAGE: WorkbenchHistoryPage = { entries: [], hasMoreBefore: false, hasMoreAfter: false, total: 0 };

type Session = StoredWorkbenchSession;
/**
 * Optional methods of the interface include undefined in their type, which has to go before their
 * parameters can be taken.
 */
type Arguments<Name extends keyof WorkbenchSessionStore> = Parameters<
  NonNullable<WorkbenchSessionStore[Name]>
>;

export interface CloudSyncOptions {
  readonly client: CloudWorkbenchSessionClient;
  readonly resolve: SyncContext["resolve"];
  /**
   * Replaces the default delays as a whole; the two are not merged.
   */
  readonly delays?: SyncContext["delays"];
  /** Whether the control plane hasn't answered lately. */
  readonly isSilent?: () => boolean;
  /**
   * Hears of failures that don't reach the caller, such as a cloud read that a listing does
   * without. Left out, they are dropped.
   */
  readonly onError?: (error: unknown) => void;
  readonly onOwnershipLost?: (sessionId: string) => void | Promise<void>;
  /** Another desktop has renamed or deleted a session that this one holds. */
  readonly onRenamed?: (sessionId: string, title: string) => Promise<unknown>;
  /**
   * Its failure is ignored, because a later listing that still reports the deletion calls it
   * again.
   */
  readonly onDeleted?: (sessionId: string) => Promise<unknown>;
}

/**
 * Reads the access at the moment of the call, so it has to run within the request whose owner is
 * meant.
 */
const boundOwner = () => requireOwner(currentWorkbenchAccess()?.owner);
const memorySourcesUnavailable = () =>
  Promise.reject(new Error("COMPANION_MEMORY_LOCAL_SOURCES_UNAVAILABLE"));

/**
 * Picks candidates from fields alone: a failed cloud session that got no agentic session and whose
 * context still says local. The error in its history decides.
 */
const mayBeMisbound = (session: Session) =>
  !session.remoteRecord &&
  session.state === "failed" &&
  session.executionLocation === "cloud" &&
  session.agenticSessionId === undefined &&
  session.sessionContext?.executionLocation === "local";

/**
 * Undefined may just mean that the session was loaded without its whole history.
 */
const lastError = ({ history }: Session) => history.findLast((entry) => entry.kind === "error");

/** Mirrors cloud sessions to the control plane, and shows those that another host holds as projections. */
export class CloudSyncedWorkbenchSessionStore implements WorkbenchSessionStore {
  readonly #context: SyncContext;
  readonly #local: WorkbenchSessionStore;
  readonly #ownership: SessionOwnership;
  /**
   * Owner keys whose backfill this store has started.
   */
  readonly #backfilled = new Set<string>();
  /** By owner, the cloud's sessions as last read. */
  readonly #cloudPages = new Map<string, CloudPage>();
  /**
   * Asked before each timed wait for the cloud; true cuts that wait to 0 ms.
   */
  readonly #isSilent: () => boolean;
  readonly #onRenamed: CloudSyncOptions["onRenamed"];
  readonly #onDeleted: CloudSyncOptions["onDeleted"];

  /**
   * The context contains the ownership, and the ownership's callback uses the context. That works
   * because the callback reads the field when a session is lost, not when it is created.
   */
  constructor(local: WorkbenchSessionStore, options: CloudSyncOptions) {
    const { client, resolve, onError = () => undefined, onOwnershipLost, delays = UPLOAD_DELAYS } = options;
    this.#local = local;
    this.#isSilent = options.isSilent ?? (() => false);
    this.#onRenamed = options.onRenamed;
    this.#onDeleted = options.onDeleted;
    this.#ownership = new SessionOwnership((id) => {
      // The async wrapper turns a synchronous throw into a rejection, so both kinds of failure
      // reach `onError`. Giving way doesn't wait for this callback.
      (async () => onOwnershipLost?.(id))().catch(onError);
      giveWay(this.#context, id).catch(onError);
    });
    this.#context = { local, client, resolve, onError, delays, ownership: this.#ownership };
  }

  /**
   * Asks for the full session, so a copy that no longer counts is replaced by a cloud read with
   * transcript, even if a record was seen before.
   */
  async load(sessionId: string) {
    return this.#authoritative(sessionId, await this.#local.load(sessionId), false);
  }

  /**
   * May be answered from the record last seen, without a request.
   */
  async loadSummary(sessionId: string) {
    return this.#authoritative(sessionId, await loadLocalSummary(this.#context, sessionId), true);
  }

  async loadWorkingSession(sessionId: string, limit?: number) {
    // The fallback applies when the local store lacks the method. A null that the method resolves
    // to is kept, since the promise itself isn't nullish.
    const local = await (this.#local.loadWorkingSession?.(sessionId, limit) ?? this.#local.load(sessionId));
    return this.#authoritative(sessionId, local, false);
  }

  /** What was delivered to this desktop stays readable, whoever holds the session now. */
  async loadLocalResourceSession(sessionId: string) {
    const owner = boundOwner();
    const local = await this.#local.load(sessionId);
    // Ownership in the cloud isn't asked here, but workspace and account must match, and a
    // projection of a remote record doesn't count as delivered.
    const isOwned = local?.workspaceId === owner.workspaceId && sameWorkbenchOwner(owner, local.ownerScope);
    return isOwned && local.id === sessionId && !local.remoteRecord ? local : null;
  }

  /**
   * Local sessions come first, with those replaced that another host has taken further, then those
   * that exist only in the cloud. A `changedSince` filter narrows the local part and still goes
   * through the merge.
   */
  async list(
    workspaceId: string,
    given?: WorkbenchOwnerScope,
    filter: SessionListFilter = {},
  ): Promise<Session[]> {
    const listed = await this.#local.list(workspaceId, given, filter);
    // These filters ask about local copies, so the cloud is left out. The lookups by id below rely
    // on that.
    if (filter.directories || filter.ids || filter.states) return listed;
    const owner = requireBoundOwner(workspaceId);
    if (!this.#backfilled.has(workbenchOwnerKey(owner))) {
      // Marked before the work starts, so that a second listing in the meantime doesn't start it
      // again.
      this.#backfilled.add(workbenchOwnerKey(owner));
      this.#backfill(owner).catch(this.#context.onError);
    }
    const { items, deletedIds = [], older: unchanged = [] } = await this.#cloudPage(owner, "");
    // Entries are removed as local sessions claim them; what remains at the end is shown as being
    // elsewhere.
    const records = new Map(items.map((record) => [record.id, record]));
    const deleted = new Set(deletedIds);
    // A list of recent ones leaves out older copies of what has changed elsewhere.
    const known = new Set(listed.map(({ id }) => id));
    const ids = [...records.keys(), ...deleted].filter((id) => !known.has(id));
    // Without `changedSince` the local list is complete. With it, a session changed in the cloud
    // today may have a local copy from last week that wasn't listed; unless fetched by id, it
    // would pass for one that this desktop lacks.
    const isPartial = filter.changedSince !== undefined && ids.length > 0;
    const older = isPartial ? await this.#local.list(workspaceId, given, { ids }) : [];
    const sessions = await Promise.all(
      [...listed, ...older.filter(({ id }) => !known.has(id))].map((session) =>
        this.#restoreFailedLocalBinding(session),
      ),
    );
    // While one is still running here, the engine refuses, and the next listing tries again.
    for (const { id } of sessions.filter((local) => isMirrored(local) && deleted.has(local.id)))
      this.#onDeleted?.(id).catch(() => undefined);
    const merged = sessions.map((local) => {
      const record = records.get(local.id);
      if (!record) return local;
      records.delete(local.id);
      if (this.#ownership.isLocalAuthoritative(local, record)) {
        // A remembered remote record that is newer than a save would keep that save from being
        // uploaded, and would be shown in place of the local copy.
        this.#ownership.of(local.id).remote = undefined;
        const { title, holderTitle } = record;
        // The cloud's title wins only over the title it was based on. With "A" here, holder title
        // "A" and title "B", the session becomes "B". If it has been renamed to "C" here, "A" no
        // longer matches and "C" stays.
        if (holderTitle === undefined || holderTitle !== describeSession(local).title) return local;
        this.#onRenamed?.(local.id, title).catch(this.#context.onError);
        // The list shows the new title at once, whether or not the callback has stored it yet.
        return { ...local, title };
      }
      // From here on the cloud's record counts, so the projection takes the place of the local
      // copy in the list.
      this.#ownership.adoptRemote(local.id, record);
      return this.#project(record, owner);
    });
    // Taken after the merge's lookups, so it also covers local copies that the filtered list had
    // left out.
    const held = new Set(sessions.map(({ id }) => id));
    const elsewhere = [
      ...records.values(),
      // Renamed here since, maybe.
      ...unchanged.flatMap((record) =>
        held.has(record.id) ? [] : (this.#ownership.of(record.id).remote ?? record),
      ),
    ];
    // Some may have been deleted while the cloud was waited for.
    return [...merged, ...elsewhere.map((record) => this.#project(record, owner))].filter(
      ({ id }) => !this.#ownership.of(id).isGone,
    );
  }

  /**
   * Without ids this is the local page, with stale copies shown as last seen. With ids, the
   * cloud's matches are appended after all local ones, and the page is cut from that joint
   * sequence.
   */
  async listWorkbenchPage(
    ...[workspaceId, page, size, given, ids, query = ""]: Arguments<"listWorkbenchPage">
  ) {
    const local = this.#local;
    if (!local.listWorkbenchPage) throw new Error("WORKBENCH_PAGE_UNAVAILABLE");
    const localPage = await local.listWorkbenchPage(workspaceId, page, size, given, ids, query);
    if (!ids) return { ...localPage, items: localPage.items.map((item) => this.#asLastSeen(item)) };
    const held = new Set((await local.list(workspaceId, given, { ids })).map(({ id }) => id));
    // Duplicates would be asked for twice, and an id that isn't a UUID can't belong to a cloud
    // session.
    const others = [...new Set(ids)].filter((id) => isUuid(id) && !held.has(id));
    if (others.length === 0) return localPage;
    // Some may be in the cloud, behind whose silence those of this computer must not disappear.
    const owner = requireBoundOwner(workspaceId);
    const reading = this.#archivedElsewhere(owner, others, query);
    // A silent cloud gets no time at all, so the local part appears immediately.
    const patience = this.#isSilent() ? 0 : CLOUD_SEARCH_MS;
    // If none of the ids is held here, there is nothing local to protect: the read is awaited
    // without a limit and its failure reaches the caller. Otherwise a failure is reported and the
    // local page stands alone.
    const records = await (held.size === 0
      ? reading
      : withTimeout(reading, patience, "WORKBENCH_CLOUD_SESSIONS_TIMEOUT").catch((failure: unknown) => {
          this.#context.onError(failure);
          return [];
        }));
    const total = localPage.total + records.length;
    const last = Math.max(1, Math.ceil(total / size));
    // A page past the end becomes the last one, and an empty result still has page 1.
    const shown = Math.min(page, last);
    // Offset of this page within the cloud's records. With 7 local sessions, 6 records and size 5,
    // page 2 starts at -2: it shows the 2 remaining local ones and records 0 to 2. Page 3 starts
    // at 3 and shows records 3 to 5.
    const start = (shown - 1) * size - localPage.total;
    // From offset 0 on, the page lies beyond the local sessions, so whatever the local store
    // returned for it is left out.
    const own = start < 0 ? localPage.items : [];
    const elsewhere = records.slice(Math.max(0, start), Math.max(0, start + size));
    return {
      items: [...own, ...elsewhere.map((record) => this.#project(record, owner))],
      total,
      page: shown,
      pageSize: size,
    };
  }

  async #archivedElsewhere(
    owner: WorkbenchOwnerScope,
    ids: readonly string[],
    query: string,
  ): Promise<readonly CloudSessionRecord[]> {
    const { tenantId, workspaceId, accessToken } = await credentials(this.#context, owner);
    const found: CloudSessionRecord[] = [];
    // The initial total of 1 just lets the first page be read; the real one replaces it.
    for (let page = 1, total = 1; found.length < total; page += 1) {
      const read = await this.#context.client.archivedPage(
        tenantId,
        workspaceId,
        accessToken,
        ids,
        page,
        CLOUD_PAGE_SIZE,
        query,
      );
      found.push(...read.items);
      // An empty page ends the loop even if the reported total was never reached, as when sessions
      // vanish between two pages.
      total = read.items.length === 0 ? 0 : read.total;
    }
    return found;
  }

  async historyPage(sessionId: string, request: WorkbenchHistoryPageRequest = {}) {
    // The local history serves only while this copy counts; otherwise it could lack what another
    // host has added.
    if (this.#local.historyPage && (await this.#isHeldLocally(sessionId)))
      return this.#local.historyPage(sessionId, request);
    if (!isUuid(sessionId)) return EMPTY_PAGE;
    const call = await sessionCall(this.#context, boundOwner(), sessionId);
    const page = await this.#context.client.historyPage(...call, request).catch(absentIfMissing);
    return page ? projectHistoryPage(page) : EMPTY_PAGE;
  }

  /** The device that holds a session reports it. */
  async usageEntries(sessionId: string) {
    // Reporting a session held elsewhere as well would count its usage twice.
    return (await this.#isHeldLocally(sessionId))
      ? ((await this.#local.usageEntries?.(sessionId)) ?? [])
      : [];
  }

  /** Only those that have nothing to do with the cloud. */
  async usageSessions(workspaceId: string, ids: readonly string[]) {
    const sessions = (await this.#local.usageSessions?.(workspaceId, ids)) ?? [];
    return sessions.filter(
      (session) => session.executionLocation !== "cloud" && this.#ownership.isLocalAuthoritative(session),
    );
  }

  async loadOutputs(sessionId: string) {
    if (await this.#isHeldLocally(sessionId)) return this.#local.loadOutputs?.(sessionId);
    // The full load is needed, because the outputs are derived from the projection with its
    // transcript.
    const remote = await this.load(sessionId);
    return remote ? deliveredOutputs(remote) : undefined;
  }

  async search(workspaceId: string, query: string): Promise<readonly WorkbenchSearchResult[]> {
    const results = (await this.#local.search?.(workspaceId, query)) ?? [];
    const owner = requireBoundOwner(workspaceId);
    // To the cloud, no query means every session.
    if (query.trim() === "") return results;
    const found = new Set(results.map(({ sessionId }) => sessionId));
    // With local hits in hand the cloud gets 1.5 seconds, without any 10.
    const patience = results.length === 0 ? CLOUD_SEARCH_MS : CLOUD_WAIT_MS;
    // A session found on both sides keeps its local hit. A failed cloud search yields no items, so
    // the local results remain.
    const others = (await this.#cloudPage(owner, query, patience)).items.filter(({ id }) => !found.has(id));
    return results.concat(
      others.map(({ id, title, updatedAt, searchMatch }) =>
        present({
          sessionId: id,
          sessionTitle: title,
          match: searchMatch?.match ?? "title",
          snippet: searchMatch?.snippet ?? title,
          occurredAt: updatedAt,
          sequence: typeof searchMatch?.sequence === "number" ? searchMatch.sequence : undefined,
        }),
      ),
    );
  }

  save(session: Session) {
    return saveSession(this.#context, session);
  }

  delete(sessionId: string) {
    return deleteSession(this.#context, sessionId);
  }

  allowAgain(sessionId: string) {
    this.#ownership.forgetDeleted(sessionId);
  }

  /** Sends now what waits for its upload. Never rejects. */
  uploadAll() {
    return uploadAll(this.#context);
  }

  /**
   * Rejects if another host has taken the session over. Resolving doesn't prove arrival: after the
   * confirm delay the upload goes on in the background.
   */
  confirmUpload(sessionId: string) {
    return confirmUpload(this.#context, sessionId);
  }

  verifySessionOwnership(session: Session, { reserve = true } = {}) {
    return verifySessionOwnership(this.#context, session, reserve);
  }

  claimRemoteSession(session: Session, claim: RemoteSessionClaim) {
    return claimRemoteSession(this.#context, session, claim);
  }

  releaseCloudSessionReservation(session: Session) {
    return releaseCloudSessionReservation(this.#context, session);
  }

  async claimLegacy(owner: WorkbenchOwnerScope) {
    await this.#local.claimLegacy?.(owner);
  }

  /**
   * Without local support there is simply no transcript, whereas the memory source methods below
   * reject.
   */
  async memoryTranscript(...values: Arguments<"memoryTranscript">) {
    return (await this.#local.memoryTranscript?.(...values)) ?? [];
  }

  memorySourcesPage(...values: Arguments<"memorySourcesPage">) {
    return this.#local.memorySourcesPage?.(...values) ?? memorySourcesUnavailable();
  }

  markMemorySource(...values: Arguments<"markMemorySource">) {
    return this.#local.markMemorySource?.(...values) ?? memorySourcesUnavailable();
  }

  skipMemorySources(...values: Arguments<"skipMemorySources">) {
    return this.#local.skipMemorySources?.(...values) ?? memorySourcesUnavailable();
  }

  retryMemorySources(...values: Arguments<"retryMemorySources">) {
    return this.#local.retryMemorySources?.(...values) ?? memorySourcesUnavailable();
  }

  async #backfill(owner: WorkbenchOwnerScope): Promise<void> {
    const sessions = await this.#local.list(owner.workspaceId, owner, { executionLocation: "cloud" });
    // Repairs the binding first, so that the backfill sees such sessions as local ones.
    const restored = await Promise.all(sessions.map((session) => this.#restoreFailedLocalBinding(session)));
    await backfill(this.#context, owner, restored);
  }

  /**
   * Besides converting, this remembers record and owner together. Summaries and pages read them
   * later, and check the owner before showing the record to another account.
   */
  #project(record: CloudSessionRecord, owner: WorkbenchOwnerScope): Session {
    Object.assign(this.#ownership.of(record.id), { remote: record, remoteOwner: owner });
    return projectSummary(record, owner);
  }

  /** Another host may have gone on with it since this desktop's copy. */
  #asLastSeen(local: Session): Session {
    const { remote, remoteOwner } = this.#ownership.of(local.id);
    // Makes no request: a session whose record hasn't been seen yet stays as it is stored here.
    const isStale = remote && remoteOwner && !this.#ownership.isLocalAuthoritative(local);
    return isStale ? projectSummary(remote, remoteOwner) : local;
  }

  /** As last read when the cloud is out of reach or slow; the local results stand without it. */
  async #cloudPage(owner: WorkbenchOwnerScope, query: string, patience = CLOUD_WAIT_MS): Promise<CloudPage> {
    const key = workbenchOwnerKey(owner);
    const { client, onError } = this.#context;
    // A timeout ends the waiting, not this read. It goes on and fills the cache, so a later
    // listing can profit from a slow answer.
    const read = async (): Promise<CloudPage> => {
      const { tenantId, workspaceId, accessToken } = await credentials(this.#context, owner);
      const readPage = (page: number) =>
        client.list(tenantId, workspaceId, accessToken, query, page, CLOUD_PAGE_SIZE);
      const { items, deletedIds = [], total } = await readPage(1);
      // Search hits must not enter the cache, which stands for the whole list.
      if (query !== "") return { items };
      const before = this.#cloudPages.get(key);
      // Sessions of the previous first page may have been pushed off it by newer ones. They are in
      // neither the new page nor `older`, so they have to be carried over.
      const left = before?.older ? [...before.items] : [];
      if (!before?.older) {
        // Stored before the other pages are read, so that a failure there still leaves something
        // to show. Without `older`, the next read starts over with them.
        this.#cloudPages.set(key, { items });
        for (let page = 2; (page - 1) * CLOUD_PAGE_SIZE < total; page += 1)
          left.push(...(await readPage(page)).items);
      }
      // What is on the new first page or deleted must not also survive as an older record.
      const changed = new Set([...items.map(({ id }) => id), ...deletedIds]);
      const isUnchanged = ({ id }: CloudSessionRecord) => !changed.has(id);
      const lacking = await this.#notHeldHere(owner, left.filter(isUnchanged));
      const older = [...lacking, ...(before?.older ?? []).filter(isUnchanged)];
      // The deletions are returned but not cached, so a fallback to the cache doesn't announce
      // them again.
      this.#cloudPages.set(key, { items, older });
      return { items, deletedIds, older };
    };
    try {
      const wait = this.#isSilent() ? 0 : patience;
      return await withTimeout(read(), wait, "WORKBENCH_CLOUD_SESSIONS_TIMEOUT");
    } catch (failure) {
      onError(failure);
      // After a failed search the cached list would present sessions that don't match, so it
      // serves the empty query alone.
      return (query === "" && this.#cloudPages.get(key)) || { items: [] };
    }
  }

  async #notHeldHere(
    owner: WorkbenchOwnerScope,
    records: readonly CloudSessionRecord[],
  ): Promise<readonly CloudSessionRecord[]> {
    if (records.length === 0) return records;
    const ids = records.map(({ id }) => id);
    // Looks up by id, which the local store can answer for sessions of any age.
    const held = new Set((await this.#local.list(owner.workspaceId, owner, { ids })).map(({ id }) => id));
    return records.filter(({ id }) => !held.has(id));
  }

  /**
   * An unknown session counts as not held, which sends the caller to the cloud.
   */
  async #isHeldLocally(sessionId: string): Promise<boolean> {
    const local = await loadLocalSummary(this.#context, sessionId);
    return local !== null && this.#ownership.isLocalAuthoritative(local);
  }

  /**
   * Decides between the local copy and the cloud: a local copy that counts wins without a request,
   * then a summary may come from the record last seen, and then the cloud is read. The local copy
   * is also the answer if the cloud has no such session.
   */
  async #authoritative(
    sessionId: string,
    loaded: Session | null,
    isSummary: boolean,
  ): Promise<Session | null> {
    const local = loaded && (await this.#restoreFailedLocalBinding(loaded));
    const sync = this.#ownership.of(sessionId);
    // Keeps the time of the first copy seen; later loads don't move it.
    if (local && isMirrored(local)) sync.baseline ??= local.updatedAt;
    if (local && this.#ownership.isLocalAuthoritative(local)) return local;
    // Asked for this late so that a local copy that counts can be read without a bound owner.
    const owner = boundOwner();
    // The record may have been seen for an account that was signed in earlier.
    if (isSummary && sync.remote && sameWorkbenchOwner(owner, sync.remoteOwner))
      return projectSummary(sync.remote, owner);
    if (!isUuid(sessionId)) return local;
    const remote = await this.#readRemote(sessionId, owner, isSummary).catch(absentIfMissing);
    // Forgets the record of a session that the cloud no longer has, or later summaries would go on
    // showing it.
    if (!remote) sync.remote = undefined;
    return remote ?? local;
  }

  async #readRemote(sessionId: string, owner: WorkbenchOwnerScope, isSummary: boolean): Promise<Session> {
    const call = await sessionCall(this.#context, owner, sessionId);
    if (isSummary) return this.#project(await this.#context.client.metadata(...call), owner);
    // The transcript is split off, so that the record remembered in the ownership entry stays
    // small.
    const { transcript, ...record } = await this.#context.client.continuation(...call);
    return withTranscript(this.#project(record, owner), transcript);
  }

  /** An earlier release bound local sessions to the cloud, where their launch then failed. */
  async #restoreFailedLocalBinding(session: Session): Promise<Session> {
    if (!mayBeMisbound(session)) return session;
    // A summary may come without the error entry, so the stored session is loaded before deciding.
    const whole = lastError(session) ? session : await this.#local.load(session.id);
    // Tested again, because the stored session may have changed since the summary was read.
    const error = whole && mayBeMisbound(whole) ? lastError(whole) : undefined;
    // The whole message must match: an ending of ":503" does, one of ":503 again" or ":50"
    // doesn't.
    if (error?.code !== "launch" || !/^WORKBENCH_CLOUD_SANDBOX_LEASE_FAILED:\d{3}$/.test(error.message))
      return session;
    // Changes a copy and stores nothing, so the next read of the same stored session comes through
    // here again.
    return { ...session, executionLocation: "local", cloudSynced: true };
  }
}
