/*
 * Saves, deletes and re-offers workbench sessions, locally and in the cloud. `ownership.of(id)`
 * gives the state these functions share for a session: `saveSession` notes the owner there,
 * `deleteSession` raises `isDeleted` to turn saves away, and `giveWay` and `backfill` read what is
 * known of the cloud's version. A normal save writes locally and then schedules an upload, while a
 * session with a `remoteRecord` goes straight to the cloud.
 */
import { CloudWorkbenchTranscriptSync } from "@corvane/client-sdk/cloud/transcript.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { currentWorkbenchAccess, runWithWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { sessionNotFound } from "../../workbench/records/sessionRecords.ts";
import { absentIfMissing, isMirrored, sessionCall, type SyncContext } from "./context.ts";
import { describeSession, withoutOrchestrationEntries } from "./conversion.ts";
import { cancelUpload, WRITE_CONFLICT } from "./ownership.ts";
import { exclusively, scheduleUpload } from "./uploads.ts";

/**
 * The full load is used when the store has no `loadSummary`. A promise already counts as an answer
 * here, so a summary that resolves to nothing does not lead to a full load.
 */
export const loadLocalSummary = ({ local }: SyncContext, sessionId: string) =>
  local.loadSummary?.(sessionId) ?? local.load(sessionId);

/** Another host holds the session. Its transcript is written back as the cloud has it, never shortened. */
async function saveProjected(context: SyncContext, session: StoredWorkbenchSession): Promise<void> {
  const call = await sessionCall(context, session.ownerScope, session.id);
  const fields = describeSession(session);
  const isStop = session.state === "cancelled";
  if (!isStop) {
    // The other host goes on with its turn meanwhile, so nothing but the title may change.
    context.ownership.adoptRemote(session.id, await context.client.rename(...call, fields.title));
    return;
  }
  const { transcript, origin, updatedAt, revision } = await context.client.continuation(...call);
  // The stop was decided on one cloud version. If the cloud has moved on since, writing would
  // cancel a newer state, so the save fails.
  if (updatedAt !== (session.cloudSnapshotUpdatedAt ?? session.updatedAt)) throw new Error(WRITE_CONFLICT);
  // The new time must pass the cloud's: with the cloud at 100 and the session at 90, 101 is
  // written, while a session at 150 keeps 150. `expectedUpdatedAt` stays at 100, the version just
  // read.
  const stored = await context.client.upsert(
    ...call,
    {
      ...fields,
      origin,
      updatedAt: Math.max(fields.updatedAt, updatedAt + 1),
      expectedUpdatedAt: updatedAt,
      transcript: withoutOrchestrationEntries(transcript),
    },
    new CloudWorkbenchTranscriptSync(revision, transcript),
  );
  context.ownership.adoptRemote(session.id, stored);
}

export async function saveSession(context: SyncContext, session: StoredWorkbenchSession): Promise<void> {
  const sync = context.ownership.of(session.id);
  if (sync.isDeleted) throw sessionNotFound();
  if (session.remoteRecord) return saveProjected(context, session);
  if (sync.isLost) throw new Error(WRITE_CONFLICT);
  sync.owner = session.ownerScope;
  await context.local.save(session);
  // A remote record at 100 is dropped by a save at 100 or later, and kept by one at 90.
  if (sync.remote && sync.remote.updatedAt <= session.updatedAt) sync.remote = undefined;
  if (isMirrored(session)) scheduleUpload(context, session);
}

/**
 * Another host has gone on from an earlier version than the local copy's. After a restart, the copy must not
 * pass for the latest one, and replace what that host has written.
 */
export async function giveWay({ local, ownership }: SyncContext, sessionId: string): Promise<void> {
  const sync = ownership.of(sessionId);
  // With a baseline of 80 and a remote record at 100, this is min(80, 99) = 80. With the remote
  // record alone it is 99, so that the local copy looks older. Knowing neither gives Infinity, and
  // nothing is rewritten.
  const known = Math.min(
    sync.cloudVersion ?? sync.baseline ?? Infinity,
    (sync.remote?.updatedAt ?? Infinity) - 1,
  );
  if (!sync.owner || known === Infinity) return;
  const access = { owner: sync.owner, loginSessionId: "" };
  const session = await runWithWorkbenchAccess(access, () => local.load(sessionId));
  // `isLost` is looked at after the load, since it may change meanwhile. The time is only ever
  // lowered.
  if (sync.isLost && session && session.updatedAt > known) await local.save({ ...session, updatedAt: known });
}

export async function deleteSession(context: SyncContext, sessionId: string): Promise<void> {
  const sync = context.ownership.of(sessionId);
  // Set before waiting for the exclusive turn, so that a save arriving meanwhile is refused.
  sync.isDeleted = true;
  await exclusively(context, sessionId, async () => {
    try {
      const local = await loadLocalSummary(context, sessionId);
      if (local ? local.executionLocation === "cloud" || local.cloudSynced : isUuid(sessionId)) {
        const call = await sessionCall(context, currentWorkbenchAccess()?.owner, sessionId);
        await context.client.delete(...call).catch(absentIfMissing);
      }
      // The cloud comes first: if its delete fails, the local copy stays, and saves are let in
      // again.
      cancelUpload(sync);
      sync.remote = undefined;
      if (local) await context.local.delete?.(sessionId);
      sync.isGone = true;
    } catch (failure) {
      sync.isDeleted = false;
      throw failure;
    }
  });
}

/** Offers an owner's cloud sessions for upload: the last process may have ended with changes pending. */
export async function backfill(
  context: SyncContext,
  owner: WorkbenchOwnerScope,
  listed: readonly StoredWorkbenchSession[],
): Promise<void> {
  for (const { id } of listed.filter((each) => isMirrored(each) && each.executionLocation === "cloud")) {
    const session = await context.local.load(id).catch(context.onError);
    // Read after the load, because a save made during it shows here.
    const { pending, writing, cloudVersion } = context.ownership.of(id);
    // What this process has saved meanwhile is newer.
    if (pending || writing || cloudVersion !== undefined) continue;
    if (session && sameWorkbenchOwner(owner, session.ownerScope)) scheduleUpload(context, session);
  }
}
