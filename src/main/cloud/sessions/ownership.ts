import type { CloudSessionRecord } from "@corvane/client-sdk/cloud/sessionRecords.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";

export const DESKTOP_ORIGIN = "DESKTOP";
export const WRITE_CONFLICT = "WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT";

/** What this process knows about one session's place in the cloud. */
export interface SessionSync {
  /** The newest record that waits for its upload. */
  pending?: StoredWorkbenchSession;
  timer?: NodeJS.Timeout;
  /** The uploads, hand-offs and deletes that are under way or queued; never rejects. */
  writing?: Promise<void>;
  /** Deleted, or about to be. */
  isDeleted?: boolean;
  isGone?: boolean;
  /** The cloud record seen last. */
  remote?: CloudSessionRecord;
  remoteOwner?: WorkbenchOwnerScope;
  /** The last version that this desktop wrote. */
  cloudVersion?: number;
  /** The local record's version when this process first read it. */
  baseline?: number;
  isLost?: boolean;
  /** Of the local copy, once this process has changed it. */
  owner?: WorkbenchOwnerScope | undefined;
  /** Grows with each reservation and claim. */
  generation: number;
}

export function cancelUpload(sync: SessionSync): void {
  clearTimeout(sync.timer);
  sync.timer = sync.pending = undefined;
}

/** Decides whether the local or the cloud record of a session counts, and notices when another host takes it. */
export class SessionOwnership {
  readonly uploaderId = crypto.randomUUID();
  readonly #sessions = new Map<string, SessionSync>();
  readonly #onLost: (sessionId: string) => void;

  constructor(onLost: (sessionId: string) => void) {
    this.#onLost = onLost;
  }

  of(sessionId: string): SessionSync {
    const sync = this.#sessions.get(sessionId) ?? { generation: 0 };
    this.#sessions.set(sessionId, sync);
    return sync;
  }

  /** Nothing is known of a new session that has the id of a deleted one. */
  forgetDeleted(sessionId: string): void {
    if (this.#sessions.get(sessionId)?.isGone) this.#sessions.delete(sessionId);
  }

  /** The sessions whose newest record may not be in the cloud yet. */
  unsettled(): string[] {
    return [...this.#sessions]
      .filter(([, { pending, writing }]) => pending !== undefined || writing !== undefined)
      .map(([id]) => id);
  }

  /** Whether nobody else has written the record since the version that this desktop knows. */
  isOwn(record: CloudSessionRecord, local: Pick<StoredWorkbenchSession, "id" | "updatedAt">): boolean {
    const { cloudVersion, baseline } = this.of(local.id);
    if (record.uploaderId === this.uploaderId) return true;
    // A list may have been read before this desktop's last write.
    if (cloudVersion !== undefined && record.updatedAt < cloudVersion) return true;
    return (
      record.origin === DESKTOP_ORIGIN && record.updatedAt <= (cloudVersion ?? baseline ?? local.updatedAt)
    );
  }

  /** After a restart, what this desktop has last done out of the cloud's reach may be newer than another host's write. */
  provesOwn(record: CloudSessionRecord, local: Pick<StoredWorkbenchSession, "id" | "updatedAt">): boolean {
    const { cloudVersion, baseline } = this.of(local.id);
    return (
      cloudVersion !== undefined ||
      record.uploaderId === this.uploaderId ||
      record.updatedAt === Math.round(baseline ?? local.updatedAt)
    );
  }

  isLocalAuthoritative(local: StoredWorkbenchSession, record = this.of(local.id).remote): boolean {
    const { isLost, writing } = this.of(local.id);
    if (local.remoteRecord || isLost) return false;
    // The cloud may show this desktop's write before it responds; a real conflict fails that write.
    return (
      !record || (record.origin === DESKTOP_ORIGIN && writing !== undefined) || this.isOwn(record, local)
    );
  }

  adoptRemote(sessionId: string, record: CloudSessionRecord): void {
    const sync = this.of(sessionId);
    const known = sync.cloudVersion ?? sync.baseline;
    if (known !== undefined && (record.origin !== DESKTOP_ORIGIN || record.updatedAt > known))
      this.loseOwnership(sessionId);
    sync.remote = record;
    cancelUpload(sync);
  }

  /** Gives way to the host that wrote the record. */
  conflictWith(sessionId: string, record: CloudSessionRecord): Error {
    this.adoptRemote(sessionId, record);
    this.loseOwnership(sessionId);
    return new Error(WRITE_CONFLICT);
  }

  loseOwnership(sessionId: string): void {
    const sync = this.of(sessionId);
    if (sync.isLost) return;
    sync.isLost = true;
    cancelUpload(sync);
    const { generation } = sync;
    // Never inside the operation that noticed it: the listener calls back into the store.
    queueMicrotask(() => {
      if (sync.isLost && sync.generation === generation) this.#onLost(sessionId);
    });
  }
}
