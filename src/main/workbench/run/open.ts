/*
 * Opens a runtime session for a new or an earlier conversation and starts a turn on it. The record
 * and the user's message are written first, then the runtime is opened, and its handle becomes a
 * resident that is registered before the turn starts. Until there is a resident, a failure is
 * written to the record; after that, the resident is closed. Whether the engine still accepts
 * sessions is asked again after waits, since a stop or a quit can arrive during them.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { ReadyAgenticCli } from "@corvane/client-sdk/workbench/agent.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { AgentSessionHandle } from "../../agentRuntime/agentSession.ts";
import { currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { hasMessage, isAgenticSessionUnavailable, reportFailure } from "../engine/failures.ts";
import { detectReadyCli } from "../engine/resolvers.ts";
import { requireAcceptingSessions, update, type WorkbenchEngine } from "../engine/state.ts";
import { isResumableId } from "../engine/validation.ts";
import { STOPPED_MESSAGE, TURN_START } from "../records/history.ts";
import { LiveSession } from "../records/liveSession.ts";
import { recordMessage } from "../records/recording.ts";
import type { SessionRef } from "../records/sessionRecords.ts";
import { classifyWorkbenchExecutionFailure } from "../sessions/workbenchFailures.ts";
import { pumpEvents } from "../turns/eventPump.ts";
import { claimTurn, releaseTurn, startTurn } from "../turns/execute.ts";
import { closeHandle, closeResidentSession, createResident, evictIdleResidents } from "../turns/residents.ts";
import { submittedMessageId, type Submission } from "./submission.ts";
import { scheduleGeneratedTitle, type TitleTask } from "./titles.ts";
import {
  bindTurnMessage,
  provisionalTitle,
  resumeRecord,
  storeTurnMessage,
  turnFields,
  userMessage,
} from "./turnStart.ts";

/**
 * Thrown as an error, recognised by its message, and stored in the record as the reason, so the
 * three uses must keep the same text.
 */
const RECOVERY_REQUIRED = "WORKBENCH_CONTEXT_RECOVERY_REQUIRED";

/** The sequence of a conversation's first message, behind the status that its agent is starting. */
const FIRST_MESSAGE = 2;

export interface OpenOptions {
  readonly previous?: StoredWorkbenchSession;
  /** A new session brings these two along. */
  readonly titleTask?: TitleTask;
  /**
   * When it is given, the CLI isn't detected a second time.
   */
  readonly detection?: ReadyAgenticCli;
}

/** Opens a runtime session and starts the turn. The user's message is stored before any request to the runtime. */
export async function openSession(
  engine: WorkbenchEngine,
  submission: Submission,
  { previous, titleTask, detection }: OpenOptions,
): Promise<StoredWorkbenchSession> {
  const { id, signal } = submission;
  const checkAccepting = () => requireAcceptingSessions(engine, signal);
  checkAccepting();
  const verifiedCli = detection ?? (await detectReadyCli(engine));
  checkAccepting();
  await evictIdleResidents(engine, id);
  checkAccepting();
  // Up to here a refusal leaves no trace in the records. From here the record says "starting", so
  // each way out has to give it another state.
  const session = previous
    ? await resumeRecord(engine, previous, submission, { state: "starting", message: TURN_START.reopen })
    : await createRecord(engine, submission, titleTask);
  const ref = session.head;
  // A new record already holds its first message, so only a reopened conversation has one to store
  // here.
  const message = previous
    ? await storeTurnMessage(engine, session, submission, previous)
    : { sequence: FIRST_MESSAGE, isReused: false };

  let handle: AgentSessionHandle;
  try {
    checkAccepting();
    handle = await openRuntimeSession(engine, ref, submission, previous, verifiedCli);
  } catch (error) {
    // An abort without a quit is a stop by the user, whatever error it surfaced as. The session is
    // then returned as cancelled instead of the call failing.
    if (!signal.aborted || engine.quitting) throw await recordLaunchFailure(engine, ref, error);
    return (await update(engine, ref, { state: "cancelled", message: STOPPED_MESSAGE })).snapshot();
  }

  // Registered before the next wait, so that a stop or a steering message finds it.
  const resident = createResident(ref, handle);
  // The turn is claimed and its message bound before the resident can be found in `active`, so
  // nobody meets it there as idle. Nothing is awaited between these steps.
  claimTurn(engine, resident, submission);
  bindTurnMessage(engine, resident, session, submission, message);
  engine.active.set(id, resident);
  // Reading starts before the turn does, so that events of the turn find a reader.
  resident.eventPump = pumpEvents(engine, resident);
  try {
    const status = { state: "running", message: "CLI 已启动" } as const;
    const running = (await update(engine, ref, status)).snapshot();
    // A stop that found the resident is recorded by the turn, which then ends at once.
    if (!resident.stopRequested) checkAccepting();
    resident.stream.push({ kind: "status", ...status });
    startTurn(engine, resident, submission);
    return running;
  } catch (error) {
    // The claim has to be given up here, because the turn that would otherwise end it was not
    // started.
    releaseTurn(resident);
    await closeResidentSession(engine, resident);
    throw error;
  }
}

/** Stores it with its first message. In one write, so that no crash leaves a conversation without. */
async function createRecord(
  engine: WorkbenchEngine,
  submission: Submission,
  titleTask: TitleTask | undefined,
): Promise<LiveSession> {
  const { id, request, experience } = submission;
  const at = engine.now();
  const status = { sequence: 1, kind: "status", message: TURN_START.launch, at } as const;
  // The default experience is left out of the record; the resume check reads a missing one as
  // "workbench".
  const record: StoredWorkbenchSession = present({
    ownerScope: currentWorkbenchAccess()?.owner,
    id,
    workspaceId: request.workspaceId,
    experience: experience === "workbench" ? undefined : experience,
    title: provisionalTitle(submission),
    titleStatus: titleTask ? "provisional" : "fallback",
    ...turnFields(submission),
    state: "starting",
    createdAt: at,
    updatedAt: at,
    history: [],
  });
  const message = userMessage(submission, submission.prompt, submittedMessageId(request));
  // A temporary session that holds just the status lets `recordMessage` number the message behind
  // it. This is where the sequence 2 in `FIRST_MESSAGE` comes from, so another entry in front
  // would have to change that constant.
  const asked = recordMessage(new LiveSession({ ...record, history: [status] }), message, at)?.entries ?? [];
  const session = await engine.records.create(record, { entries: [status, ...asked] });
  // Scheduled only once the record exists, since the title is to be written to it.
  if (titleTask) scheduleGeneratedTitle(engine, session.head, titleTask);
  return session;
}

/** A conversation with messages is never opened as a new, empty runtime session. */
async function runtimeSessionToLoad(
  engine: WorkbenchEngine,
  previous: StoredWorkbenchSession | undefined,
): Promise<string | undefined> {
  // Status entries don't count: a conversation whose launch failed before any message has nothing
  // to lose.
  const hasMessages = previous?.history.some(
    ({ kind }) => kind === "user-message" || kind === "agent-message",
  );
  // With neither messages nor a runtime id, there is nothing to restore. With an id but no
  // messages, a failed restore falls through to a new session; with messages, it throws.
  if (!previous || (!hasMessages && previous.agenticSessionId === undefined)) return undefined;
  const sessionId = await engine.cli.restoreSessionContext(previous);
  if (!sessionId && hasMessages) throw new Error(RECOVERY_REQUIRED);
  return sessionId || undefined;
}

async function openRuntimeSession(
  engine: WorkbenchEngine,
  ref: SessionRef,
  submission: Submission,
  previous: StoredWorkbenchSession | undefined,
  verifiedCli: ReadyAgenticCli,
): Promise<AgentSessionHandle> {
  const { request, readers, directory, mcpServerIds, executionLocation, model, reasoningEffort, signal } =
    submission;
  const loadSessionId = await runtimeSessionToLoad(engine, previous);
  requireAcceptingSessions(engine, signal);
  // For a cloud run, the record's own id identifies the cloud session. Of the chat file opener,
  // only its presence is passed on, as `true`.
  const handle = await engine.cli.open(
    present({
      mcpServerIds,
      executionLocation,
      cloudSessionId: executionLocation === "cloud" ? ref.id : undefined,
      verifiedCli,
      cwd: directory,
      directoryBookmark: request.directoryBookmark,
      workspaceId: ref.workspaceId,
      todayHomeTurnToken: request.todayHomeTurnToken,
      readers,
      hasChatFiles: request.openChatFile && true,
      loadSessionId,
      model,
      reasoningEffort,
      signal,
    }),
  );
  // The handle is open from here on but belongs to no registered resident, so each failure in this
  // block has to close it.
  try {
    requireAcceptingSessions(engine, signal);
    const agenticSessionId = handle.sessionId;
    if (!isResumableId(agenticSessionId)) throw new Error("WORKBENCH_AGENTIC_SESSION_ID_INVALID");
    // Another id than the one asked for means that the runtime didn't load this conversation, and
    // going on would lose its context.
    if (loadSessionId !== undefined && agenticSessionId !== loadSessionId) throw new Error(RECOVERY_REQUIRED);
    // Stored before the handle is handed out: delivering to a resident compares its session id
    // with the stored one and refuses if they differ.
    await engine.records.mutate(ref, () => ({ fields: { agenticSessionId, updatedAt: engine.now() } }));
    requireAcceptingSessions(engine, signal);
    return handle;
  } catch (error) {
    // `closeHandle` takes a resident, so the handle is wrapped in one that never enters `active`.
    await closeHandle(engine, createResident(ref, handle));
    throw error;
  }
}

/** Records why the runtime session could not be opened, and returns the error for the caller. */
async function recordLaunchFailure(
  engine: WorkbenchEngine,
  ref: SessionRef,
  cause: unknown,
): Promise<unknown> {
  // A quit is no failure of the launch: the session ends as cancelled, like any turn that a quit interrupts.
  if (engine.quitting && hasMessage(cause, "WORKBENCH_SHUTTING_DOWN")) return cause;
  // The runtime may report the session as gone, or the checks above may have thrown; both ask the
  // user for the same recovery.
  const needsRecovery = isAgenticSessionUnavailable(cause) || hasMessage(cause, RECOVERY_REQUIRED);
  const { message, code } = needsRecovery
    ? ({ message: RECOVERY_REQUIRED, code: "launch" } as const)
    : classifyWorkbenchExecutionFailure(cause);
  // The failure report gets the classified code. The record keeps only the model configuration
  // code and shows the others as "launch".
  const isConfiguration = code === "model_configuration";
  await reportFailure(engine, ref.workspaceId, code, cause);
  await update(engine, ref, {
    state: "failed",
    kind: "error",
    message,
    code: isConfiguration ? code : "launch",
  });
  if (needsRecovery) return new Error(RECOVERY_REQUIRED, { cause });
  // The prefix tells the caller which of the two kinds it was, as in "WORKBENCH_LAUNCH_FAILED: "
  // followed by the classified message; the original error stays attached as the cause.
  return new Error(
    `${isConfiguration ? "WORKBENCH_MODEL_CONFIGURATION_REQUIRED" : "WORKBENCH_LAUNCH_FAILED"}: ${message}`,
    { cause },
  );
}
