import path from "node:path";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionFolder } from "../folder.ts";
import { indexRow, loadSummary } from "../index/summaries.ts";
import { saveSession } from "../writing/save.ts";
import { updateOf } from "../writing/updates.ts";
import {
  CLAIM_INVALID,
  claimRootLegacySession,
  isClaimOf,
  isDeletedLegacySession,
  isNewerThanClaim,
  readRootLegacyClaim,
} from "./claims.ts";
import { legacySessionIdFromFilename } from "./names.ts";
import {
  IMPORT_FAILED,
  legacySnapshotNames,
  readLegacySnapshot,
  removeLegacySnapshots,
  removeReadFiles,
  type ReadFile,
} from "./snapshots.ts";

const SCOPE_VIOLATION = "WORKBENCH_STORE_SCOPE_VIOLATION";

/** No more than one conversation is ever held whole. */
interface Snapshot extends ReadFile {
  readonly sessionId: string;
  readonly updatedAt: number;
  readonly ownerScope: WorkbenchOwnerScope | undefined;
}

function readSnapshot(directory: string, name: string, { report }: SessionFolder): Snapshot {
  const { read, session } = readLegacySnapshot(directory, name, report);
  return { ...read, sessionId: session.id, updatedAt: session.updatedAt, ownerScope: session.ownerScope };
}

/**
 * Saves the newest snapshot of each conversation as the record that is made of it, unless the store has one
 * as new. After a failure the next attempt skips what has been saved.
 */
function takeIn(
  folder: SessionFolder,
  directory: string,
  snapshots: readonly Snapshot[],
  make: (
    session: StoredWorkbenchSession,
    stored: StoredWorkbenchSession | null,
  ) => StoredWorkbenchSession | undefined,
): void {
  const oldestFirst = snapshots.toSorted(
    (one, other) => one.updatedAt - other.updatedAt || one.modifiedAt - other.modifiedAt,
  );
  const newest = new Map(oldestFirst.map((snapshot) => [snapshot.sessionId, snapshot]));
  for (const { sessionId, name } of newest.values()) {
    const { session } = readLegacySnapshot(directory, name, folder.report);
    const stored = loadSummary(folder, sessionId);
    const record = make(session, stored);
    const isNews = !stored || stored.updatedAt < Math.trunc(session.updatedAt);
    if (record && isNews) saveSession(folder, updateOf(record));
  }
}

/** Takes in the snapshots that lie in the store's own folder, and removes them. */
export function importLegacySnapshots(folder: SessionFolder): void {
  const { root } = folder;
  const snapshots = legacySnapshotNames(root).map((name) => readSnapshot(root, name, folder));
  takeIn(folder, root, snapshots, (session, stored) => {
    // Whose the conversation is, the store knows better than an old file.
    const { workspaceId, ownerScope } = stored ?? session;
    const { ownerScope: _, ...rest } = session;
    return { ...rest, workspaceId, ...(ownerScope ? { ownerScope } : {}) };
  });
  removeReadFiles(snapshots);
}

/** Takes the owner's share of the common folder into their store, and leaves it there as well. */
export function migrateRootLegacySessions(
  folder: SessionFolder,
  root: string,
  owner: WorkbenchOwnerScope,
): void {
  const { report } = folder;
  /** Mostly all of them were taken over long ago, and need not be read again. */
  const mayBeNews = (name: string) => {
    const sessionId = legacySessionIdFromFilename(name);
    const claim = sessionId === undefined ? undefined : readRootLegacyClaim(root, sessionId, report);
    if (sessionId === undefined || !claim) return true;
    if (claim === "unknown") throw new Error(CLAIM_INVALID);
    if (!isClaimOf(claim, owner)) return false;
    if (isDeletedLegacySession(root, sessionId)) {
      removeLegacySnapshots(root, sessionId);
      return false;
    }
    return !indexRow(folder, sessionId) || isNewerThanClaim(root, sessionId, path.join(root, name));
  };
  const readOwn = (name: string): Snapshot[] => {
    try {
      const snapshot = readSnapshot(root, name, folder);
      return !snapshot.ownerScope || sameWorkbenchOwner(snapshot.ownerScope, owner) ? [snapshot] : [];
    } catch (failure) {
      // A damaged snapshot may be anybody's: it has been reported, and keeps no owner out.
      if (failure instanceof Error && failure.message === IMPORT_FAILED) return [];
      throw failure;
    }
  };
  const snapshots = legacySnapshotNames(root).filter(mayBeNews).flatMap(readOwn);
  takeIn(folder, root, snapshots, (session, stored) => {
    if (!claimRootLegacySession(root, session.id, owner, report)) return undefined;
    if (isDeletedLegacySession(root, session.id)) return undefined;
    if (stored && !sameWorkbenchOwner(stored.ownerScope, owner)) throw new Error(SCOPE_VIOLATION);
    return { ...session, workspaceId: owner.workspaceId, ownerScope: owner };
  });
}
