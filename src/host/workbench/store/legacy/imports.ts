import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/sessionScope.ts";
import type { FailureReport, SessionFolder } from "../folder.ts";
import { loadSummary } from "../index/summaries.ts";
import { saveSession } from "../writing/save.ts";
import { updateOf } from "../writing/updates.ts";
import { claimRootLegacySession, isDeletedLegacySession, readRootLegacyClaim } from "./claims.ts";
import { legacySessionIdFromFilename } from "./names.ts";
import {
  LatestSnapshots,
  legacySnapshotNames,
  parseLegacySnapshot,
  readLegacySnapshot,
  removeReadSnapshots,
} from "./snapshots.ts";

const SCOPE_VIOLATION = "WORKBENCH_STORE_SCOPE_VIOLATION";

/** Takes in the snapshots that lie in the store's own folder, and removes them. */
export function importLegacySnapshots(folder: SessionFolder): void {
  const { root, report } = folder;
  const latest = new LatestSnapshots();
  const read = legacySnapshotNames(root).map((name) => {
    const snapshot = readLegacySnapshot(root, name, report);
    latest.add(parseLegacySnapshot(snapshot, report), snapshot);
    const { file, version } = snapshot;
    return { file, version };
  });
  for (const name of latest.names) {
    const session = parseLegacySnapshot(readLegacySnapshot(root, name, report), report);
    const stored = loadSummary(folder, session.id);
    if (stored && stored.updatedAt >= session.updatedAt) continue;
    // Whose the conversation is, the store knows better than an old file.
    const { workspaceId, ownerScope } = stored ?? session;
    const { ownerScope: _, ...rest } = session;
    saveSession(folder, updateOf({ ...rest, workspaceId, ...(ownerScope ? { ownerScope } : {}) }));
  }
  removeReadSnapshots(read);
}

/** Nothing for a damaged file, which costs only its own conversation. */
function readShared(root: string, name: string, report: FailureReport) {
  const snapshot = readLegacySnapshot(root, name, report);
  try {
    return { snapshot, session: parseLegacySnapshot(snapshot, report) };
  } catch {
    return undefined;
  }
}

/** Takes the owner's share of the common folder into their store. Nothing there is removed. */
export function migrateRootLegacySessions(
  folder: SessionFolder,
  root: string,
  owner: WorkbenchOwnerScope,
): void {
  const { report } = folder;
  const isOwn = (other: WorkbenchOwnerScope | undefined) => !other || sameWorkbenchOwner(other, owner);
  const latest = new LatestSnapshots();
  for (const name of legacySnapshotNames(root)) {
    const sessionId = legacySessionIdFromFilename(name);
    if (sessionId !== undefined && !isOwn(readRootLegacyClaim(root, sessionId, report))) continue;
    const read = readShared(root, name, report);
    if (read && isOwn(read.session.ownerScope)) latest.add(read.session, read.snapshot);
  }
  for (const name of latest.names) {
    const session = readShared(root, name, report)?.session;
    if (!session || isDeletedLegacySession(root, session.id)) continue;
    if (!claimRootLegacySession(root, session.id, owner, report)) continue;
    const stored = loadSummary(folder, session.id);
    if (stored && !sameWorkbenchOwner(stored.ownerScope, owner)) throw new Error(SCOPE_VIOLATION);
    if (stored && stored.updatedAt >= session.updatedAt) continue;
    saveSession(folder, updateOf({ ...session, workspaceId: owner.workspaceId, ownerScope: owner }));
  }
}
