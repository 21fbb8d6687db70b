/*
 * Deletes a single session or all those of a project, and refuses while any of them is at work.
 * Both ways wait for running ends and writes, check that nothing is busy, and only then mark the
 * sessions as being deleted. Under that mark, whileDeleting closes residents and ends share links
 * before the records are removed. The mark is lifted at the end, even after a failure.
 */
import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import { TRANSIENT_WORKBENCH_SESSION_STATES } from "@corvane/client-sdk/workbench/sessions.ts";
import { currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { hasMessage, reportFailure } from "../engine/failures.ts";
import { authorizeSessionDirectory } from "../engine/resolvers.ts";
import { isExecutingLocally, sessionRunning, type WorkbenchEngine } from "../engine/state.ts";
import { requireSessionId, requireWorkspaceId } from "../engine/validation.ts";
import { attachmentsOf } from "../queries/archive.ts";
import { experienceOf, loadWorkspaceSessions } from "../queries/sessionLists.ts";
import { closeResidentSession } from "../turns/residents.ts";
import { abortFollowups } from "../turns/stop.ts";
import type { SessionHead } from "./liveSession.ts";

/**
 * Either sign is enough: the recorded state, or a run on this computer that the state does not
 * show.
 */
export const isAtWork = (engine: WorkbenchEngine, { id, state }: SessionHead): boolean =>
  TRANSIENT_WORKBENCH_SESSION_STATES.has(state) || isExecutingLocally(engine, id);

/**
 * A memory consolidation in flight also blocks deletion, though it does not count as being at
 * work.
 */
const isBusy = (engine: WorkbenchEngine, session: SessionHead) =>
  isAtWork(engine, session) ||
  [...(engine.memoryConsolidations.get(session.id)?.values() ?? [])].some(({ isInFlight }) => isInFlight);

/** A turn whose end the user has already seen is no reason to refuse. */
export async function loadSettled(
  engine: WorkbenchEngine,
  sessionId: string,
): Promise<SessionHead | undefined> {
  // The summary is read last, so that it shows what the finishing turn and the pending writes left
  // behind. The result is undefined if there is no such session.
  await engine.active.get(sessionId)?.finishing;
  await engine.records.settled(sessionId);
  return engine.records.loadSummary(sessionId);
}

/** What lives in the cloud may have been shared by other desktops. */
const sharedSession = ({ id, createdAt, executionLocation, cloudSynced }: SessionHead) => ({
  id,
  createdAt,
  isLocal: executionLocation !== "cloud" && cloudSynced !== true,
});

/** While a session is marked, no run and no late write, such as a title, can bring it back. */
async function whileDeleting(
  engine: WorkbenchEngine,
  sessions: readonly SessionHead[],
  action: () => Promise<void>,
): Promise<void> {
  const { deletingSessions } = engine.records;
  // All are marked before the first await, so no session of a project can start anew while another
  // is being closed.
  for (const { id } of sessions) deletingSessions.add(id);
  try {
    await Promise.all(
      sessions.map(async ({ id }) => {
        abortFollowups(engine, id);
        await engine.records.settled(id);
        // Looked up only after the wait, since the resident may have changed in the meantime.
        const resident = engine.active.get(id);
        if (resident) await closeResidentSession(engine, resident);
      }),
    );
    // Comes before the action, so if ending the links fails, the records have not been removed
    // yet. A project without sessions skips the call.
    if (sessions.length > 0) await engine.ports.shareLinks?.endAll(sessions.map(sharedSession));
    await action();
  } finally {
    // Runs after a failure too; a mark left behind would make each later attempt fail as running.
    for (const { id } of sessions) deletingSessions.delete(id);
  }
}

/** The working directory and its files stay. */
async function remove(engine: WorkbenchEngine, session: SessionHead): Promise<void> {
  // The store goes first: if it throws, the cached record and the queue are still there.
  await engine.sessions.delete?.(session.id);
  await engine.records.writes.discard(session.id);
  engine.records.forget(session.id);
  engine.queuedSubmissions.delete(session.id);
  engine.memoryConsolidations.delete(session.id);
  if (session.ownerScope) engine.ports.inboxEvents?.forgetSession(session.ownerScope, session.id);
  const report = (error: unknown) => reportFailure(engine, session.workspaceId, "runtime", error);
  // The session is already gone here, so a failure of these last steps is reported and does not
  // fail the deletion.
  await engine.ports.forgetConversation?.(session.id).catch(report);
  await engine.cli.removeSessionContext(session).catch(report);
}

export interface SessionDeletion {
  /** Also removes the copies of what was attached, which otherwise stay in the working directory. */
  readonly withAttachments?: boolean;
}

async function discardAttachments(engine: WorkbenchEngine, session: SessionHead): Promise<void> {
  const { history } = await engine.records.require(session.id);
  // Only files the user sent are discarded; those delivered by an answer stay.
  const sent = history.filter(({ kind }) => kind === "user-message").flatMap(attachmentsOf);
  const ids = new Set(sent.map(({ id }) => id));
  // Without attachments the directory is not even authorized, so a missing folder cannot matter.
  if (ids.size === 0) return;
  try {
    const directory = await authorizeSessionDirectory(engine, session);
    await engine.ports.attachmentPort?.discard(directory, [...ids]);
  } catch (failure) {
    // They went with their folder.
    if (!hasMessage(failure, "DIRECTORY_UNAVAILABLE")) throw failure;
  }
}

export async function deleteSession(
  engine: WorkbenchEngine,
  sessionId: string,
  { withAttachments = false }: SessionDeletion = {},
): Promise<void> {
  const { records } = engine;
  requireSessionId(sessionId);
  if (!engine.sessions.delete) throw new Error("IPC_CAPABILITY_UNAVAILABLE");
  // Refuses at once, without waiting. The test is repeated after loadSettled, because another
  // deletion may have begun during that wait.
  if (records.deletingSessions.has(sessionId)) throw sessionRunning();
  const session = await loadSettled(engine, sessionId);
  if (!session) throw new Error("WORKBENCH_SESSION_NOT_FOUND");
  // Checked before the mark is set, which would fail the writes of a running turn.
  if (records.deletingSessions.has(sessionId) || isBusy(engine, session)) throw sessionRunning();
  // Done while the record can still be read, as its history names the attachments. A failure other
  // than a missing folder ends the deletion here, with the session intact.
  if (withAttachments) await discardAttachments(engine, session);
  await whileDeleting(engine, [session], async () => {
    // A session whose last save failed can still be deleted.
    await records.writes.flush(sessionId).catch(() => undefined);
    await remove(engine, session);
    // Set only after removal has succeeded, and it remains when whileDeleting lifts its own mark.
    records.deletedSessions.add(sessionId);
  });
  // Not reached when the deletion fails. The notification is built from the summary read
  // beforehand, as the record no longer exists.
  engine.changes.publishChange(session, ["session"]);
}

/**
 * A project link decides alone, even for a cloud session: one linked to /a but working in /b
 * belongs to /a only. Without a link, the session must be local and bound to the project
 * directory.
 */
export function belongsToProject(session: SessionHead, directory: string): boolean {
  if (experienceOf(session) !== "workbench") return false;
  if (session.projectLink) return session.projectLink.directory === directory;
  return (
    session.executionLocation !== "cloud" &&
    session.directoryBinding === "project" &&
    session.directory === directory
  );
}

/** Deletes all sessions of a project, or none while one of them is busy, and forgets its directory grant. */
export async function deleteProject(
  engine: WorkbenchEngine,
  { workspaceId, directory }: WorkbenchDirectoryRequest,
): Promise<void> {
  requireWorkspaceId(workspaceId);
  if (!engine.sessions.delete) throw new Error("WORKBENCH_PROJECT_DELETE_UNAVAILABLE");
  const belongs = (session: SessionHead) => belongsToProject(session, directory);
  const listed = (await loadWorkspaceSessions(engine, workspaceId)).filter(belongs);
  // Filtered a second time because a session may have changed its project during the wait. The
  // listed version serves if no summary is found any more.
  const sessions = (
    await Promise.all(listed.map(async (session) => (await loadSettled(engine, session.id)) ?? session))
  ).filter(belongs);
  // One busy session stops the whole deletion before anything is touched. No await lies between
  // this check and the marking, so nothing can start in between.
  if (
    sessions.some((session) => isBusy(engine, session) || engine.records.deletingSessions.has(session.id))
  ) {
    throw new Error("WORKBENCH_PROJECT_RUNNING");
  }
  await whileDeleting(engine, sessions, async () => {
    // Removed one after another, so an error leaves the later sessions in place while the earlier
    // ones are already gone.
    for (const session of sessions) {
      await engine.records.writes.discard(session.id);
      await remove(engine, session);
    }
  });
  // Reached only when all sessions are removed, so after a failure the directory grant is still
  // there for another attempt.
  const owner = currentWorkbenchAccess()?.owner;
  if (owner) await engine.directories.forgetProject(owner, directory);
}
