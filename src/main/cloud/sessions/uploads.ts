import type { CloudSessionRecord } from "@corvane/client-sdk/cloud/sessionRecords.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { waitForSettlement } from "../../../shared/async/waitFor.ts";
import { withoutWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { absentIfMissing, isCloudConflict, sessionCall, type SyncContext } from "./context.ts";
import { describeSession, sessionTranscript } from "./conversion.ts";
import { DESKTOP_ORIGIN, WRITE_CONFLICT } from "./ownership.ts";

function startTimer(context: SyncContext, sessionId: string, delayMs: number): void {
  const sync = context.ownership.of(sessionId);
  if (!sync.pending || sync.timer || sync.writing) return;
  const fire = () => {
    sync.timer = undefined;
    if (!sync.writing) void exclusively(context, sessionId, () => uploadPending(context, sessionId));
  };
  // An upload acts for the record's owner, and outlives the login under which the record was saved.
  sync.timer = withoutWorkbenchAccess(() => setTimeout(fire, delayMs).unref());
}

/**
 * Runs the cloud writes of one session one after the other. A hand-off thus never mistakes this desktop's
 * own upload for another host's write, and no upload lands after a delete.
 */
export function exclusively<Result>(
  context: SyncContext,
  sessionId: string,
  write: () => Promise<Result>,
): Promise<Result> {
  const sync = context.ownership.of(sessionId);
  const result = (sync.writing ?? Promise.resolve()).then(write);
  const release = () => {
    if (sync.writing !== tail) return;
    sync.writing = undefined;
    startTimer(context, sessionId, context.delays.retryMs);
  };
  const tail: Promise<void> = result.then(release, release);
  sync.writing = tail;
  return result;
}

export function scheduleUpload(context: SyncContext, session: StoredWorkbenchSession): void {
  const sync = context.ownership.of(session.id);
  if (sync.isDeleted || sync.isLost || (sync.remote && sync.remote.updatedAt > session.updatedAt)) return;
  sync.pending = session;
  startTimer(context, session.id, context.delays.uploadMs);
}

/** Gives way if another host has written the record, so that nothing replaces what it has written. */
export async function requireOwn(
  context: SyncContext,
  session: StoredWorkbenchSession,
  record: CloudSessionRecord,
  call: Awaited<ReturnType<typeof sessionCall>>,
): Promise<void> {
  const { client, ownership } = context;
  if (ownership.isOwn(record, session)) {
    if (ownership.provesOwn(record, session)) return;
    const { transcript } = await client.get(...call);
    const last = transcript.findLast(({ role }) => role === "USER");
    const own = await sessionTranscript(session);
    if (!last || own.some(({ role, at }) => role === "USER" && at === last.at)) return;
    ownership.of(session.id).owner = session.ownerScope;
  }
  throw ownership.conflictWith(session.id, record);
}

async function upload(context: SyncContext, session: StoredWorkbenchSession): Promise<void> {
  const { client, ownership } = context;
  const sync = ownership.of(session.id);
  const call = await sessionCall(context, session.ownerScope, session.id);
  let expectedUpdatedAt = sync.cloudVersion;
  if (expectedUpdatedAt === undefined) {
    const record = await client.metadata(...call).catch(absentIfMissing);
    if (record) await requireOwn(context, session, record, call);
    expectedUpdatedAt = record?.updatedAt;
  }
  const stored = await client.upsert(...call, {
    ...describeSession(session),
    origin: DESKTOP_ORIGIN,
    uploaderId: ownership.uploaderId,
    expectedUpdatedAt,
    contextUsage: session.contextUsage,
    transcript: await sessionTranscript(session),
  });
  sync.cloudVersion = stored.updatedAt;
}

/** Call it inside `exclusively`. Never rejects: what fails for a passing reason is pending again. */
export async function uploadPending(context: SyncContext, sessionId: string): Promise<void> {
  const sync = context.ownership.of(sessionId);
  const { pending } = sync;
  if (!pending || sync.isDeleted) return;
  sync.pending = undefined;
  try {
    await upload(context, pending);
  } catch (failure) {
    context.onError(failure);
    if (isCloudConflict(failure)) context.ownership.loseOwnership(sessionId);
    if (!sync.isLost) sync.pending ??= pending;
  }
}

/**
 * Sends what was saved last, and fails if another host has taken the session over. Everything else that
 * keeps it from the cloud passes, so it is tried again later, and nobody waits long for it.
 */
export async function confirmUpload(context: SyncContext, sessionId: string): Promise<void> {
  const sync = context.ownership.of(sessionId);
  if (sync.pending || sync.writing) {
    const sent = exclusively(context, sessionId, () => uploadPending(context, sessionId));
    await waitForSettlement(sent, context.delays.confirmMs);
  }
  if (sync.isLost) throw new Error(WRITE_CONFLICT);
}

/** Another desktop goes on from what is there, and this one may stay off for long. */
export async function uploadAll(context: SyncContext): Promise<void> {
  const unsettled = context.ownership.unsettled();
  await Promise.all(unsettled.map((id) => exclusively(context, id, () => uploadPending(context, id))));
}
