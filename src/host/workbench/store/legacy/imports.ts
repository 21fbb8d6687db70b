import path from "node:path";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { reportFailure, type SessionFolder } from "../folder.ts";
import { indexRow, loadSummary } from "../index/summaries.ts";
import { isDiskFull, isIndexFailure } from "../indexFailures.ts";
import { saveSession } from "../writing/save.ts";
import { updateOf } from "../writing/updates.ts";
import {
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
}

/** What fails costs only its own conversation, whose files stay for the next time. */
function unlessItFails<Result>(
  { report }: SessionFolder,
  name: string,
  work: () => Result,
): Result | undefined {
  try {
    return work();
  } catch (failure) {
    if (isIndexFailure(failure) && !isDiskFull(failure)) throw failure;
    reportFailure(report, IMPORT_FAILED, name, failure);
    return undefined;
  }
}

/** The snapshots that can be read, of the conversations that are wanted. */
function readSnapshots(
  directory: string,
  names: readonly string[],
  { report }: SessionFolder,
  isWanted: (session: StoredWorkbenchSession) => boolean = () => true,
): Snapshot[] {
  return names.flatMap((name) => {
    const found = readLegacySnapshot(directory, name, report);
    if (!found || !isWanted(found.session)) return [];
    const { id: sessionId, updatedAt } = found.session;
    return { ...found.read, sessionId, updatedAt };
  });
}

/**
 * Saves the newest snapshot of each conversation as the record that is made of it, unless the store has one
 * as new. Gives the snapshots that are done with.
 */
function takeIn(
  folder: SessionFolder,
  directory: string,
  snapshots: readonly Snapshot[],
  make: (
    session: StoredWorkbenchSession,
    stored: StoredWorkbenchSession | null,
  ) => StoredWorkbenchSession | undefined,
): Snapshot[] {
  const oldestFirst = snapshots.toSorted(
    (one, other) => one.updatedAt - other.updatedAt || one.modifiedAt - other.modifiedAt,
  );
  const newest = new Map(oldestFirst.map((snapshot) => [snapshot.sessionId, snapshot]));
  const take = ({ sessionId, name }: Snapshot): boolean => {
    const session = readLegacySnapshot(directory, name, folder.report)?.session;
    if (!session) return false;
    const stored = loadSummary(folder, sessionId);
    const record = make(session, stored);
    const isNews = !stored || stored.updatedAt < Math.trunc(session.updatedAt);
    if (record && isNews) saveSession(folder, updateOf(record));
    return true;
  };
  const taken = [...newest.values()].filter((snapshot) =>
    unlessItFails(folder, snapshot.name, () => take(snapshot)),
  );
  const done = new Set(taken.map(({ sessionId }) => sessionId));
  return snapshots.filter(({ sessionId }) => done.has(sessionId));
}

/** Takes in the snapshots that lie in the store's own folder, and removes them. */
export function importLegacySnapshots(folder: SessionFolder): void {
  const { root } = folder;
  const snapshots = readSnapshots(root, legacySnapshotNames(root), folder);
  const done = takeIn(folder, root, snapshots, (session, stored) => {
    // Whose the conversation is, the store knows better than an old file.
    const { workspaceId, ownerScope } = stored ?? session;
    const { ownerScope: _, ...rest } = session;
    return { ...rest, workspaceId, ...(ownerScope ? { ownerScope } : {}) };
  });
  removeReadFiles(done);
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
    if (!isClaimOf(claim, owner)) return false;
    if (isDeletedLegacySession(root, sessionId)) {
      removeLegacySnapshots(root, sessionId);
      return false;
    }
    return !indexRow(folder, sessionId) || isNewerThanClaim(root, sessionId, path.join(root, name));
  };
  const isOwn = ({ ownerScope }: StoredWorkbenchSession) =>
    !ownerScope || sameWorkbenchOwner(ownerScope, owner);
  const names = legacySnapshotNames(root).filter((name) =>
    unlessItFails(folder, name, () => mayBeNews(name)),
  );
  takeIn(folder, root, readSnapshots(root, names, folder, isOwn), (session, stored) => {
    if (!claimRootLegacySession(root, session.id, owner, report)) return undefined;
    if (isDeletedLegacySession(root, session.id)) return undefined;
    if (stored && !sameWorkbenchOwner(stored.ownerScope, owner)) throw new Error(SCOPE_VIOLATION);
    return { ...session, workspaceId: owner.workspaceId, ownerScope: owner };
  });
}
