import { present } from "@corvane/client-sdk/validation/values.ts";
import type {
  WorkbenchChangeArea,
  WorkbenchStreamedHistoryEntry,
} from "../../../shared/workbench/notifications.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { canReadWorkbenchSession } from "../../identity/ownerAccess.ts";
import { requireSessionId } from "../engine/validation.ts";
import type { WorkbenchSessionStore } from "../sessionStore.ts";
import { hasSessionSummaryChanged, type ChangeFeed } from "./changeFeed.ts";
import { LiveSession, type SessionChange, type SessionHead } from "./liveSession.ts";
import { WriteBehind } from "./writeBehind.ts";

/** What a caller must know of a session to change it. */
export type SessionRef = Pick<SessionHead, "id" | "workspaceId" | "remoteRecord">;

export const sessionNotFound = () => new Error("WORKBENCH_SESSION_NOT_FOUND");
export const takenOver = (cause?: unknown) => new Error("WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT", { cause });

/** Loads, caches, changes and saves session records. The cache is authoritative while it holds a session. */
export class SessionRecords {
  readonly writes: WriteBehind;
  readonly deletingSessions = new Set<string>();
  readonly deletedSessions = new Set<string>();
  /** Sessions that another client took over; their local records are no longer written. */
  readonly cloudOwnershipLost = new Set<string>();
  readonly #store: WorkbenchSessionStore;
  readonly #changes: ChangeFeed;
  readonly #cache = new Map<string, LiveSession>();
  /** New sessions that the store doesn't hold yet. */
  readonly #unsaved = new Set<string>();
  /** The tail of each session's mutation chain; never rejects. */
  readonly #updateQueues = new Map<string, Promise<void>>();

  constructor(store: WorkbenchSessionStore, changes: ChangeFeed) {
    this.#store = store;
    this.#changes = changes;
    this.writes = new WriteBehind(store);
  }

  isDeleted(sessionId: string): boolean {
    return this.deletingSessions.has(sessionId) || this.deletedSessions.has(sessionId);
  }

  /** A new session may have the id of this one, if that was deleted. */
  allowAgain(sessionId: string): void {
    this.deletedSessions.delete(sessionId);
    // It may also have gone with its folder.
    this.#store.allowAgain?.(sessionId);
  }

  /** Whether the local record can no longer be changed. */
  isGone(sessionId: string): boolean {
    return this.isDeleted(sessionId) || this.cloudOwnershipLost.has(sessionId);
  }

  /** The cached session, if the bound owner may read it. */
  cached(sessionId: string): LiveSession | undefined {
    const session = this.#cache.get(sessionId);
    return session && canReadWorkbenchSession(session.head) ? session : undefined;
  }

  /** Without those that a crash would still take away. */
  cachedIn(workspaceId: string): LiveSession[] {
    return [...this.#cache.values()].filter(
      ({ head }) =>
        head.workspaceId === workspaceId && !this.#unsaved.has(head.id) && canReadWorkbenchSession(head),
    );
  }

  /** Whether the store's copy may be older, whoever owns the session. */
  isHeld(sessionId: string): boolean {
    return this.#cache.has(sessionId);
  }

  isForeign(sessionId: string): boolean {
    return this.isHeld(sessionId) && !this.cached(sessionId);
  }

  async load(sessionId: string): Promise<LiveSession | undefined> {
    if (this.#cache.has(sessionId)) return this.cached(sessionId);
    const record = await this.#store.load(sessionId);
    // A concurrent load may have filled the cache, and its copy may have changed since.
    if (this.#cache.has(sessionId)) return this.cached(sessionId);
    if (!record || !canReadWorkbenchSession(record) || this.isDeleted(sessionId)) return undefined;
    return this.adopt(record);
  }

  async require(sessionId: string): Promise<LiveSession> {
    requireSessionId(sessionId);
    const session = await this.load(sessionId);
    if (!session) throw sessionNotFound();
    return session;
  }

  /** The whole record. Never fills the cache: background readers go through all of an owner's sessions. */
  async read(sessionId: string): Promise<StoredWorkbenchSession> {
    requireSessionId(sessionId);
    const stored = this.#cache.has(sessionId) ? null : await this.#store.load(sessionId);
    const record = this.#cache.get(sessionId)?.snapshot() ?? stored;
    if (!record || !canReadWorkbenchSession(record) || (record === stored && this.isDeleted(sessionId))) {
      throw sessionNotFound();
    }
    return record;
  }

  /** The session's fields without loading its history. Never fills the cache. */
  async loadSummary(sessionId: string): Promise<SessionHead | undefined> {
    if (this.#cache.has(sessionId)) return this.cached(sessionId)?.head;
    const record = await (this.#store.loadSummary
      ? this.#store.loadSummary(sessionId)
      : this.#store.load(sessionId));
    return record && canReadWorkbenchSession(record) ? record : undefined;
  }

  async requireSummary(sessionId: string): Promise<SessionHead> {
    requireSessionId(sessionId);
    const summary = await this.loadSummary(sessionId);
    if (!summary) throw sessionNotFound();
    return summary;
  }

  /** Caches a record that the store already holds. */
  adopt(record: StoredWorkbenchSession): LiveSession {
    const session = new LiveSession(record, this.#cache.get(record.id)?.historyRevision);
    this.#cache.set(record.id, session);
    return session;
  }

  forget(sessionId: string): void {
    this.#cache.delete(sessionId);
  }

  /** Stores a new session with its first change. */
  create(record: StoredWorkbenchSession, change: SessionChange): Promise<LiveSession> {
    return this.#enqueue(record.id, async () => {
      this.#requireWritable(record);
      if (this.#cache.has(record.id)) throw new Error("WORKBENCH_SESSION_ID_CONFLICT");
      const session = this.adopt(record);
      session.apply(change);
      this.writes.schedule(session);
      this.#unsaved.add(record.id);
      await this.writes.flush(record.id).finally(() => this.#unsaved.delete(record.id));
      this.#changes.publishChange(session.head, ["session", "history"], session.historyRevision);
      return session;
    });
  }

  /**
   * Runs `change` on the latest record, after all earlier changes of the session. It must depend on
   * nothing but its argument, and returns `undefined` to leave the record as it is.
   */
  mutate(ref: SessionRef, change: (session: LiveSession) => SessionChange | undefined): Promise<LiveSession> {
    return this.#enqueue(ref.id, async () => {
      const session = await this.load(ref.id);
      this.#requireWritable(ref);
      if (!session) throw sessionNotFound();
      if (session.head.workspaceId !== ref.workspaceId) throw new Error("WORKBENCH_STORE_SCOPE_VIOLATION");
      const next = change(session);
      if (!next) return session;
      this.#commit(session, next);
      const { state, remoteRecord } = session.head;
      if (state !== "running" || remoteRecord) await this.writes.flush(ref.id);
      if (remoteRecord) await this.#adoptCloudVersion(session);
      return session;
    });
  }

  /** Resolves when the changes requested so far have been applied. */
  async settled(sessionId: string): Promise<void> {
    await this.#updateQueues.get(sessionId);
  }

  async flushAll(): Promise<void> {
    await Promise.all(this.#updateQueues.values());
    await this.writes.flushAll();
  }

  #commit(session: LiveSession, change: SessionChange): void {
    const previous = session.head;
    session.apply(change);
    this.writes.schedule(session);
    const { head, historyRevision } = session;
    const { entries = [], streamed } = change;
    const areas: WorkbenchChangeArea[] = [];
    if (hasSessionSummaryChanged(previous, head)) areas.push("session");
    if (entries.length > 0) areas.push("history");
    if (previous.outputs !== head.outputs) areas.push("outputs");
    for (const entry of streamed ? entries : []) {
      this.#changes.publishHistoryDelta(head, historyRevision, entry as WorkbenchStreamedHistoryEntry);
    }
    if (areas.length > 0)
      this.#changes.publishChange(head, areas, entries.length > 0 ? historyRevision : undefined);
  }

  /** The cloud assigns the version that the next write must name. */
  async #adoptCloudVersion(session: LiveSession): Promise<void> {
    const stored = await this.#store.load(session.head.id);
    if (!stored) return;
    const { updatedAt, cloudSnapshotUpdatedAt } = stored;
    session.apply({ fields: present({ updatedAt, cloudSnapshotUpdatedAt }) });
  }

  #requireWritable({ id, remoteRecord }: SessionRef): void {
    if (this.cloudOwnershipLost.has(id) && !remoteRecord) throw takenOver();
    if (this.isDeleted(id)) throw sessionNotFound();
  }

  #enqueue<Result>(sessionId: string, step: () => Promise<Result>): Promise<Result> {
    const result = (this.#updateQueues.get(sessionId) ?? Promise.resolve()).then(step);
    const release = () => {
      if (this.#updateQueues.get(sessionId) === tail) this.#updateQueues.delete(sessionId);
    };
    const tail: Promise<void> = result.then(release, release);
    this.#updateQueues.set(sessionId, tail);
    return result;
  }
}
