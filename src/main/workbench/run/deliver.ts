import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import {
  hasTurn,
  isActive,
  isBusy,
  isTurnOpen,
  requireAcceptingSessions,
  sessionNotRunning,
  sessionRunning,
  type WorkbenchEngine,
  type WorkbenchResidentSession,
} from "../engine/state.ts";
import { sameWorkbenchModel } from "../records/changeFeed.ts";
import { TURN_START } from "../records/history.ts";
import { claimTurn, releaseTurn, startTurn } from "../turns/execute.ts";
import { cancelTurn, closeHandle, closeResidentSession, requestStop } from "../turns/residents.ts";
import { enforceBoundedStop, STOP_FAILED } from "../turns/stop.ts";
import { isInCloud, renewCloudLease, resumeScopeDenied } from "./cloud.ts";
import { enqueueResidentSession } from "./queue.ts";
import { steerResidentSession } from "./steer.ts";
import type { AcceptedRequest, Submission } from "./submission.ts";
import { bindTurnMessage, resumeRecord, storeTurnMessage } from "./turnStart.ts";

/** A session is resumed only where, and as what, it began. */
export function requireResumeScope(
  previous: StoredWorkbenchSession | undefined,
  accepted: AcceptedRequest,
): StoredWorkbenchSession {
  const isSame =
    previous?.workspaceId === accepted.request.workspaceId &&
    previous.directory === accepted.directory &&
    previous.directoryBinding === accepted.directoryBinding &&
    (previous.experience ?? "workbench") === accepted.experience;
  if (!isSame) throw resumeScopeDenied();
  return previous;
}

export async function reloadForResume(
  engine: WorkbenchEngine,
  accepted: AcceptedRequest,
): Promise<StoredWorkbenchSession> {
  const session = await engine.records.load(accepted.id);
  requireAcceptingSessions(engine, accepted.signal);
  return requireResumeScope(session?.snapshot(), accepted);
}

const keepsModel = (submission: Submission, previous: StoredWorkbenchSession) =>
  sameWorkbenchModel(submission.model, previous.model) &&
  submission.reasoningEffort === previous.reasoningEffort;

const keepsMcpServers = (submission: Submission, previous: StoredWorkbenchSession) =>
  submission.mcpServerIds.join() === previous.mcpServerIds.toSorted().join();

/**
 * Queues, steers or continues on the session's resident. Returns `undefined` when that cannot take the
 * message; it is closed by then, and the session is to be opened afresh.
 */
export async function deliverToResident(
  engine: WorkbenchEngine,
  submission: Submission,
  stored: StoredWorkbenchSession | undefined,
): Promise<StoredWorkbenchSession | undefined> {
  const resident = engine.active.get(submission.id);
  if (!resident) return undefined;
  if (!stored || resident.handle.sessionId !== stored.agenticSessionId) throw sessionRunning();
  if (submission.request.isForRunningTurn && !(isTurnOpen(resident) && keepsModel(submission, stored)))
    throw sessionNotRunning();
  if (submission.request.delivery === "steer") {
    if (resident.stopRequested) throw sessionRunning();
    // Another desktop's takeover drops this queue, so a message for the cloud waits for the turn's end instead.
    if (resident.finishing && resident.execution && keepsModel(submission, stored) && !isInCloud(stored))
      return enqueueResidentSession(engine, stored, submission);
  }
  if (isTurnOpen(resident)) {
    const delivered = await deliverToTurn(engine, resident, submission, stored);
    if (delivered) return delivered;
  }
  // Between two queued turns, a further message still waits behind the others.
  const hasQueue = engine.queuedSubmissionTasks.has(stored.id) && engine.queuedSubmissions.has(stored.id);
  if (submission.request.delivery === "queue" && hasQueue)
    return enqueueResidentSession(engine, stored, submission);
  // Pages learn of a turn's end before its last steps are done; a message sent then, or after a stop, starts the next turn.
  await (resident.stopRequested ? resident.execution : resident.finishing);
  const isLeaseLost =
    submission.executionLocation === "cloud" &&
    isAlive(resident) &&
    !isBusy(resident) &&
    !(await renewCloudLease(resident));
  const [previous, isAsSet] = await Promise.all([
    reloadForResume(engine, submission),
    // Only this session can resume such runs.
    isLeaseLost || !isAlive(resident) || resident.handle.holdsPausedRuns || submission.isAsSet,
  ]);
  if (!isActive(engine, resident)) return undefined;
  if (isBusy(resident) && (resident.detached || !resident.closing || hasTurn(resident)))
    throw sessionRunning();
  if (!isLeaseLost && isAsSet !== false && isReusable(resident, submission, previous))
    return continueResidentSession(engine, resident, submission, previous);
  await closeResidentSession(engine, resident);
  return undefined;
}

/** Returns `undefined` after it has ended the turn to make way for another model. */
async function deliverToTurn(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  submission: Submission,
  previous: StoredWorkbenchSession,
): Promise<StoredWorkbenchSession | undefined> {
  const {
    mode,
    request: { delivery },
  } = submission;
  if (mode !== (previous.mode ?? "DEFAULT") || !keepsMcpServers(submission, previous)) throw sessionRunning();
  if (delivery === "queue") return enqueueResidentSession(engine, previous, submission);
  const steers = delivery === "steer" || (delivery === undefined && (mode === "GOAL" || mode === "GRAPH"));
  if (steers && keepsModel(submission, previous)) return steerResidentSession(engine, resident, submission);
  if (delivery !== "steer") throw sessionRunning();

  requestStop(resident);
  await enforceBoundedStop(engine, resident, cancelTurn(engine, resident));
  requireAcceptingSessions(engine, submission.signal);
  if (!(await closeHandle(engine, resident))) throw new Error(STOP_FAILED);
  return undefined;
}

const isAlive = ({ closing, eventOutcome }: WorkbenchResidentSession) => !closing && !eventOutcome;

function isReusable(
  resident: WorkbenchResidentSession,
  submission: Submission,
  previous: StoredWorkbenchSession,
): boolean {
  const loginSessionId = currentWorkbenchAccess()?.loginSessionId;
  const { todayHomeTurnToken } = submission.request;
  return (
    isAlive(resident) &&
    (loginSessionId === undefined || loginSessionId === resident.loginSessionId) &&
    resident.permissions.size === 0 &&
    keepsModel(submission, previous) &&
    // MCP servers are resolved, with their credentials, when a runtime session opens.
    submission.mcpServerIds.length + previous.mcpServerIds.length === 0 &&
    (todayHomeTurnToken === undefined || resident.handle.setTodayHomeTurnToken(todayHomeTurnToken))
  );
}

/** Starts the next turn on an idle resident. */
async function continueResidentSession(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  submission: Submission,
  previous: StoredWorkbenchSession,
): Promise<StoredWorkbenchSession> {
  claimTurn(engine, resident, submission);
  try {
    const status = { state: "running", message: TURN_START.resident } as const;
    const session = await resumeRecord(engine, previous, submission, status);
    resident.stream.push({ kind: "status", ...status });
    bindTurnMessage(
      engine,
      resident,
      session,
      submission,
      await storeTurnMessage(engine, session, submission, previous),
    );
    startTurn(engine, resident, submission);
    return session.snapshot();
  } catch (error) {
    // With an idle resident the record would count as running for good.
    releaseTurn(resident);
    await closeResidentSession(engine, resident);
    throw error;
  }
}
