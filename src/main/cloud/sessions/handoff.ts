import type { CloudSessionRecord } from "@corvane/client-sdk/cloud/sessionRecords.ts";
import { CloudWorkbenchTranscriptSync } from "@corvane/client-sdk/cloud/transcript.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { isCloudWorkbenchSessionHandoffState } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { RemoteSessionClaim } from "../../workbench/sessionStore.ts";
import { isCloudConflict, isMirrored, requireOwner, sessionCall, type SyncContext } from "./context.ts";
import {
  deliveredOutputs,
  describeSession,
  projectSummary,
  sessionTranscript,
  withoutOrchestrationEntries,
  withPlatformCopies,
  withTranscript,
} from "./conversion.ts";
import { cancelUpload, DESKTOP_ORIGIN } from "./ownership.ts";
import { exclusively, requireOwn, uploadPending } from "./uploads.ts";

type Session = StoredWorkbenchSession;

const takeOver = (session: Session, from: CloudSessionRecord) => ({
  ...describeSession(session),
  origin: DESKTOP_ORIGIN,
  state: "starting" as const,
  updatedAt: Math.max(Date.now(), Math.round(session.updatedAt) + 1),
  handoff: { fromOrigin: from.origin, fromUpdatedAt: from.updatedAt },
});

/** The cloud record must not stay in "starting" for a turn that this desktop cannot even store. */
async function keepReserved(context: SyncContext, reserved: Session): Promise<Session> {
  const sync = context.ownership.of(reserved.id);
  sync.generation += 1;
  sync.cloudVersion = reserved.updatedAt;
  cancelUpload(sync);
  try {
    await context.local.save(reserved);
  } catch (failure) {
    await release(context, reserved).catch(context.onError);
    throw failure;
  }
  return reserved;
}

export async function verifySessionOwnership(context: SyncContext, session: Session, reserve: boolean) {
  if (!isMirrored(session)) return session;
  const { client, ownership } = context;
  return exclusively(context, session.id, async () => {
    // A second message may come before the first upload has created the record.
    if (ownership.of(session.id).cloudVersion === undefined) await uploadPending(context, session.id);
    const call = await sessionCall(context, session.ownerScope, session.id);
    const record = await client.metadata(...call);
    await requireOwn(context, session, record, call);
    if (!reserve || !isCloudWorkbenchSessionHandoffState(session.state)) return session;
    const transcript = await sessionTranscript(session);
    const { updatedAt } = await client.upsert(...call, { ...takeOver(session, record), transcript });
    return keepReserved(context, { ...session, state: "starting", updatedAt });
  });
}

function requireRunnable(remote: Session, { executionLocation }: RemoteSessionClaim): void {
  if (executionLocation === "cloud" || remote.orchestrationRecord) return;
  if (remote.sessionContext?.executionLocation !== "local")
    throw new Error("WORKBENCH_REMOTE_RECORD_READ_ONLY");
}

/** One compare-and-swap on the version that it has just read. */
async function attemptClaim(context: SyncContext, session: Session, claim: RemoteSessionClaim) {
  const owner = requireOwner(session.ownerScope);
  const call = await sessionCall(context, owner, session.id);
  const { transcript, ...record } = await context.client.get(...call);
  context.ownership.of(session.id).remote = record;
  const remote = await withTranscript(projectSummary(record, owner), transcript);
  requireRunnable(remote, claim);
  const { updatedAt } = await context.client.upsert(
    ...call,
    { ...takeOver(remote, record), transcript: withoutOrchestrationEntries(transcript) },
    new CloudWorkbenchTranscriptSync(record.revision, transcript),
  );
  return { ...remote, updatedAt };
}

export async function claimRemoteSession(context: SyncContext, session: Session, claim: RemoteSessionClaim) {
  if (!session.remoteRecord || !claim.binding) throw new Error("WORKBENCH_RESUME_SCOPE_DENIED");
  requireRunnable(session, claim);
  const { executionLocation } = claim;
  return exclusively(context, session.id, async () => {
    const remote = await attemptClaim(context, session, claim).catch((failure: unknown) => {
      if (!isCloudConflict(failure)) throw failure;
      return attemptClaim(context, session, claim);
    });
    const sync = context.ownership.of(session.id);
    sync.baseline = remote.updatedAt;
    sync.isLost = false;
    const claimed = await keepReserved(
      context,
      present({
        ...remote,
        remoteRecord: undefined,
        cloudSnapshotUpdatedAt: undefined,
        orchestrationRecord: undefined,
        sessionContext: remote.sessionContext && {
          ...remote.sessionContext,
          executionLocation,
          dedicated: false,
        },
        executionLocation,
        cloudSynced: executionLocation === "local" || undefined,
        directory: claim.path,
        directoryBookmark: claim.bookmark,
        directoryBinding: claim.binding,
        state: "starting",
        history: remote.history.map(withPlatformCopies),
        outputs: deliveredOutputs(remote),
      }),
    );
    // A listing may have met the old holder's record meanwhile.
    sync.remote = undefined;
    return claimed;
  });
}

async function release(context: SyncContext, session: Session): Promise<void> {
  const { client, local, ownership } = context;
  const call = await sessionCall(context, session.ownerScope, session.id);
  const record = await client.metadata(...call);
  const { origin, title, prompt, createdAt } = record;
  // A later turn, or another host's takeover, is never overwritten.
  if (origin !== DESKTOP_ORIGIN || record.state !== "starting" || record.updatedAt !== session.updatedAt)
    return;
  const loaded = await local.load(session.id);
  const later = loaded && !loaded.remoteRecord && loaded.updatedAt >= session.updatedAt ? loaded : undefined;
  if (later && !["starting", "failed", "cancelled"].includes(later.state)) return;
  const source = later ?? session;
  const state = source.state === "cancelled" ? "cancelled" : "failed";
  const stored = await client.upsert(...call, {
    origin,
    title,
    prompt,
    createdAt,
    state,
    updatedAt: Math.max(Date.now(), record.updatedAt + 1, Math.round(source.updatedAt) + 1),
    expectedUpdatedAt: record.updatedAt,
    transcript: await sessionTranscript(source),
  });
  ownership.of(session.id).cloudVersion = stored.updatedAt;
  ownership.adoptRemote(session.id, stored);
  if (later) await local.save({ ...later, state, updatedAt: stored.updatedAt }).catch(context.onError);
}

export async function releaseCloudSessionReservation(context: SyncContext, session: Session): Promise<void> {
  if (isMirrored(session) && session.ownerScope)
    await exclusively(context, session.id, () => release(context, session));
}
