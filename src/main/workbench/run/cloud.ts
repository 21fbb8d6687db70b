import { present } from "@corvane/client-sdk/validation/values.ts";
import { workbenchClarificationRounds } from "@corvane/client-sdk/workbench/clarifications.ts";
import { isCloudWorkbenchSessionHandoffState } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { hasMessage, reportFailure } from "../engine/failures.ts";
import { resolveAttachments } from "../engine/resolvers.ts";
import type { WorkbenchEngine, WorkbenchResidentSession } from "../engine/state.ts";
import type { AcceptedRequest } from "./submission.ts";

export const resumeScopeDenied = () => new Error("WORKBENCH_RESUME_SCOPE_DENIED");

/** The cloud record that a submission has put into "starting", and must release if no turn comes of it. */
export interface CloudReservation {
  session?: StoredWorkbenchSession;
}

/** Hands the message to a cloud assistant that waits for an answer. Returns `undefined` when it is no such answer. */
export async function answerCloudClarification(
  engine: WorkbenchEngine,
  accepted: AcceptedRequest,
): Promise<StoredWorkbenchSession | undefined> {
  const { id, request, directory, signal } = accepted;
  const port = engine.ports.cloudClarificationPort;
  if (
    !port ||
    request.resumeSessionId === undefined ||
    accepted.executionLocation !== "cloud" ||
    request.delivery
  )
    return undefined;
  const previous = (await engine.records.load(id))?.snapshot();
  if (!previous?.remoteRecord || previous.state !== "waiting_input") return undefined;
  const round = workbenchClarificationRounds(previous.history).findLast(
    ({ answerText }) => answerText === undefined,
  );
  if (!round) return undefined;
  const attachments = await resolveAttachments(engine, directory, request);
  const answered = await port(request, previous, round.batchId, attachments, signal).finally(() =>
    engine.records.forget(id),
  );
  signal.throwIfAborted();
  if (!answered) return undefined;
  if (answered.id !== id) throw resumeScopeDenied();
  return { ...previous, state: answered.state, updatedAt: answered.updatedAt };
}

/** Whether other desktops can read the conversation, and take it over. */
export const isInCloud = ({ executionLocation, cloudSynced }: StoredWorkbenchSession): boolean =>
  executionLocation === "cloud" || cloudSynced === true;

/** Makes sure that no other client has taken a mirrored session over, and reserves it when nothing here holds it. */
export async function verifyCloudOwnership(
  engine: WorkbenchEngine,
  previous: StoredWorkbenchSession,
  reservation: CloudReservation,
): Promise<StoredWorkbenchSession> {
  if (!isInCloud(previous) || !engine.sessions.verifySessionOwnership) return previous;
  const reserve = !engine.active.has(previous.id);
  const verified = await engine.sessions.verifySessionOwnership(previous, { reserve });
  if (reserve && isCloudWorkbenchSessionHandoffState(previous.state) && verified.state === "starting")
    reservation.session = verified;
  // The reservation's own state must not hide that a goal was paused or a question was open.
  return { ...verified, state: previous.state };
}

/** A remote record as it will be once this desktop has claimed it. */
export function continueRemoteRecord(
  engine: WorkbenchEngine,
  remote: StoredWorkbenchSession,
  accepted: AcceptedRequest,
): StoredWorkbenchSession {
  const { request, directory, directoryBinding, executionLocation } = accepted;
  const mayRunHere =
    executionLocation === "cloud" ||
    remote.orchestrationRecord ||
    remote.sessionContext?.executionLocation === "local";
  if (request.resumeSessionId === undefined || !mayRunHere || !engine.sessions.claimRemoteSession)
    throw resumeScopeDenied();
  return present({
    ...remote,
    remoteRecord: undefined,
    directory,
    directoryBookmark: request.directoryBookmark,
    directoryBinding,
    executionLocation,
  });
}

export async function claimRemoteRecord(
  engine: WorkbenchEngine,
  remote: StoredWorkbenchSession,
  { request, directory, directoryBinding, executionLocation }: AcceptedRequest,
  reservation: CloudReservation,
): Promise<StoredWorkbenchSession> {
  const claim = {
    path: directory,
    bookmark: request.directoryBookmark,
    binding: directoryBinding,
    executionLocation,
  };
  const claimed = await engine.sessions.claimRemoteSession?.(remote, claim);
  if (!claimed) throw resumeScopeDenied();
  reservation.session = claimed;
  engine.records.cloudOwnershipLost.delete(claimed.id);
  engine.records.adopt(claimed);
  return claimed;
}

/** Never rejects: the submission's own failure is the one that the caller sees. */
export async function releaseCloudReservation(
  engine: WorkbenchEngine,
  { session }: CloudReservation,
): Promise<void> {
  if (!session || engine.active.has(session.id)) return;
  try {
    await engine.sessions.releaseCloudSessionReservation?.(session);
  } catch (error) {
    await reportFailure(engine, session.workspaceId, "runtime", error);
  }
}

/** False when the sandbox lease is lost, and the conversation must be opened again. */
export async function renewCloudLease(resident: WorkbenchResidentSession): Promise<boolean> {
  try {
    await resident.handle.prepareTurn();
    return true;
  } catch (error) {
    if (hasMessage(error, "WORKBENCH_CLOUD_SANDBOX_LEASE_NOT_FOUND")) return false;
    throw error;
  }
}
