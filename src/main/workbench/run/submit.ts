/*
 * Carries a submitted message from validation to a recorded outcome: an answered cloud
 * clarification, a follow-up handed to a running turn, a delivery to the resident session, or a
 * newly opened turn. While this goes on, the session id is held in engine.opening, and a second
 * submission for it is refused. The slow lookups start early and overlap, and the checks that
 * depend on shared state are made again after the waits. One reservation object travels along, so
 * that a failure at a later step can still give back what an earlier one took.
 */
import { pendingWeixinQuestions } from "@corvane/client-sdk/workbench/clarifications.ts";
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import { workbenchMcpIds } from "../../../shared/workbench/mcpIds.ts";
import { SHARED_ANSWER } from "@corvane/client-sdk/agents/sharedAnswers.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { AgentDelegate } from "../../agentRuntime/delegates.ts";
import { currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import {
  authorizeRequestDirectory,
  detectReadyCli,
  resolveAttachments,
  resolvePersonalWikiSearchRoot,
  resolveRequesterContext,
} from "../engine/resolvers.ts";
import {
  requireAcceptingSessions,
  sessionNotRunning,
  sessionRunning,
  type WorkbenchEngine,
  type WorkbenchOpening,
  type WorkbenchResubmission,
} from "../engine/state.ts";
import { requireSessionId, requireTrustedWorkbenchContext } from "../engine/validation.ts";
import type { WorkbenchRequest } from "../ports.ts";
import { sameWorkbenchModel } from "../records/changeFeed.ts";
import { settleOrphan } from "../records/orphans.ts";
import { sessionNotFound, takenOver } from "../records/sessionRecords.ts";
import {
  answerCloudClarification,
  claimRemoteRecord,
  continueRemoteRecord,
  releaseCloudReservation,
  resumeScopeDenied,
  verifyCloudOwnership,
  type CloudReservation,
} from "./cloud.ts";
import { deliverToResident, reloadForResume, requireResumeScope } from "./deliver.ts";
import {
  trustedDelegationExecutionPrompt,
  withCloudSandboxExecutionContext,
  withPersonalWikiSearchRoot,
} from "./executionPrompt.ts";
import { receiveFollowup } from "./followups.ts";
import { openSession } from "./open.ts";
import {
  broughtIn,
  delegateParticipantTarget,
  resolveConversationParticipants,
  resolveParticipantTargets,
} from "./participants.ts";
import { conversationReaders } from "./readers.ts";
import {
  paragraphs,
  submittedMessageId,
  validateRunRequest,
  type AcceptedRequest,
  type Submission,
} from "./submission.ts";
import { startGeneratedTitle } from "./titles.ts";

/**
 * The one entry for a new message. Returns as soon as the outcome is recorded; a turn runs on in the
 * background. The opening entry keeps other submissions for the session out meanwhile.
 */
export async function createSessionInternal(
  engine: WorkbenchEngine,
  given: WorkbenchResubmission,
): Promise<StoredWorkbenchSession> {
  const { request, reusedUserMessageSequence, queuedMessageId } = given;
  const settings = validateRunRequest(request);
  requireAcceptingSessions(engine);
  // An id to resume wins over one proposed by the caller, and a new one is made only when both are
  // absent.
  const id = request.resumeSessionId ?? request.sessionId ?? engine.createId();
  requireSessionId(id);
  // Nothing is awaited between this check and the set below, so two submissions for one id can't
  // both get through.
  if (engine.opening.has(id)) throw sessionRunning();
  if (request.isStanding) engine.records.allowAgain(id);
  if (engine.records.isDeleted(id)) throw sessionNotFound();

  const controller = new AbortController();
  const { signal } = controller;
  // Settled in the finally block and never rejected: whoever waits on it learns that the
  // submission has ended, not how it ended.
  const done = Promise.withResolvers<void>();
  const opening: WorkbenchOpening = {
    abort: () => controller.abort(),
    done: done.promise,
    workspaceId: request.workspaceId,
    ownerScope: currentWorkbenchAccess()?.owner,
    targets: broughtIn(id, request),
  };
  engine.opening.set(id, opening);
  // Starts empty and is passed down by reference. What the cloud steps put into it is still
  // reachable in the catch block, whichever later step throws.
  const reservation: CloudReservation = {};
  try {
    // Both ask the control plane, while the directory is checked.
    const isAsSet = engine.active.get(id)?.handle.isAsSet();
    const requesterContext = resolveRequesterContext(
      engine,
      request.workspaceId,
      conversationReaders(id, request),
    );
    // The promise is awaited only in decide. If the directory check throws first, nobody would
    // handle its rejection, so a handler is attached here. The original promise still rejects for
    // decide.
    requesterContext.catch(() => undefined);
    const directory = await authorizeRequestDirectory(engine, request);
    // The directory check took time, during which the engine may have stopped accepting sessions
    // or the opening may have been aborted. The same check follows the later waits.
    requireAcceptingSessions(engine, signal);
    const accepted = {
      ...settings,
      request,
      reusedUserMessageSequence,
      queuedMessageId,
      id,
      directory,
      signal,
      isAsSet,
    };
    // The cloud clarification goes first. The usual path runs only if that yields null or
    // undefined, so an answer handled there doesn't start a turn as well.
    const record =
      (await answerCloudClarification(engine, accepted)) ??
      (await decide(engine, accepted, opening, reservation, requesterContext));
    engine.opening.delete(id);
    return record;
  } catch (error) {
    // The reservation is released while the id is still in engine.opening, so that no new
    // submission for the session gets in between.
    await releaseCloudReservation(engine, reservation);
    engine.opening.delete(id);
    await settleOrphan(engine, id);
    // The flag is read off the shared opening object, so it can be set by other code that finds
    // the entry in engine.opening while this call is waiting.
    throw opening.isTakenOver ? takenOver(error) : error;
  } finally {
    done.resolve();
  }
}

async function decide(
  engine: WorkbenchEngine,
  given: AcceptedRequest,
  opening: WorkbenchOpening,
  reservation: CloudReservation,
  requester: ReturnType<typeof resolveRequesterContext>,
): Promise<StoredWorkbenchSession> {
  const { id, prompt, directory, signal } = given;
  const { workspaceId, resumeSessionId, trustedContextTask } = given.request;
  // Goes by resumeSessionId alone. A request with just a sessionId counts as new, and a record
  // that already exists under that id normally ends in the conflict error below.
  const isNew = resumeSessionId === undefined;
  // Others may read the answers, in a chat room, on a phone or in a messaging service.
  const isOwn = conversationReaders(id, given.request) === "user";
  // Started here but awaited only in prepareTurn, so the lookup overlaps with the loading in
  // between.
  const searchRoot = isOwn ? resolvePersonalWikiSearchRoot(engine, workspaceId) : undefined;
  const detecting = isNew ? detectReadyCli(engine) : undefined;
  // As above, this keeps a rejection handled if one of the other tasks fails before detection is
  // awaited.
  detecting?.catch(() => undefined);
  const [writtenContext, attachments, requesterContext, called, loaded] = await Promise.all([
    trustedContextTask?.then(requireTrustedWorkbenchContext),
    resolveAttachments(engine, directory, given.request),
    requester,
    resolveParticipantTargets(engine, workspaceId, broughtIn(id, given.request)),
    engine.records.load(id),
  ]);
  requireAcceptingSessions(engine, signal);
  // Runs on in the background while the turn is prepared, and is handed to openSession as a
  // promise. A resumed session, or an id that has a record, gets no generated title.
  const titleTask =
    isNew && !loaded ? startGeneratedTitle(engine, workspaceId, prompt, attachments) : undefined;
  const detection = await detecting;
  requireAcceptingSessions(engine, signal);

  const stored = loaded?.snapshot();
  const request = withChannelAnswer(engine, given, stored);
  // Worked out again, because withChannelAnswer may have turned the request into one from a
  // messaging channel.
  const readers = conversationReaders(id, request);
  const accepted = {
    ...given,
    request,
    readers,
    trustedContext: paragraphs(
      readers === "room" ? SHARED_ANSWER : undefined,
      writtenContext,
      given.trustedContext,
    ),
    attachments,
    requesterContext,
  };
  const isRepeated = given.reusedUserMessageSequence !== undefined;
  // An automation run that is submitted twice gets the stored record back instead of a second
  // turn. A repeated message is exempt: it's already in the history, so its own id could match and
  // the repeat would never run.
  if (stored && !isRepeated && holdsAutomationRun(engine, stored, accepted.request)) return stored;
  let previous = stored;
  if (stored?.remoteRecord) previous = continueRemoteRecord(engine, stored, accepted);
  else if (stored && !isNew) previous = await verifyCloudOwnership(engine, stored, reservation);
  if (isNew && previous) throw new Error("WORKBENCH_SESSION_ID_CONFLICT");
  // A resume can't move a session between places: if the scope says cloud and the request says
  // local, it's denied.
  if (!isNew && requireResumeScope(previous, accepted).executionLocation !== accepted.executionLocation)
    throw resumeScopeDenied();

  // Looked up only after the waits above, since a resident may have come or gone meanwhile.
  const resident = engine.active.get(id);
  // A follow-up joins the turn only while that turn can still take it. Once the resident is
  // stopping or finishing, the message goes on as an ordinary submission.
  if (
    accepted.request.delivery === "followup" &&
    previous &&
    resident?.turnInProgress &&
    !resident.stopRequested &&
    !resident.finishing
  ) {
    return receiveFollowup(engine, resident, previous, accepted);
  }

  const submission = await prepareTurn(engine, accepted, previous, opening, { called, searchRoot });
  // Asks the map again instead of using the resident found above, because prepareTurn has waited
  // since. If delivery yields nothing, the message goes on to open a session.
  if (engine.active.has(id)) {
    const delivered = await deliverToResident(engine, submission, previous);
    if (delivered) return delivered;
  }
  // A message meant for the running turn must not start one of its own, so it fails here when no
  // resident took it.
  if (request.isForRunningTurn) throw sessionNotRunning();
  // The remote record is claimed only now, after the preparation has succeeded, so a failed
  // preparation leaves no claim behind.
  if (stored?.remoteRecord) previous = await claimRemoteRecord(engine, stored, accepted, reservation);
  // The previous turn may have ended, and its resident gone, during any of the waits above.
  else if (previous) previous = await reloadForResume(engine, accepted);
  return openSession(engine, submission, { previous, titleTask, detection });
}

/** An answer from a messaging channel counts only for the very batch of questions that is open. */
function withChannelAnswer(
  engine: WorkbenchEngine,
  { id, request, executionLocation }: AcceptedRequest,
  previous: StoredWorkbenchSession | undefined,
): WorkbenchRequest {
  if (request.expectedClarificationId === undefined) return request;
  // Open permission requests in the resident rule out an answer. When the session isn't waiting,
  // the history is treated as empty, so no question is found and the batch check below throws.
  const isWaiting =
    previous?.state === "waiting_input" && !previous.remoteRecord && !engine.active.get(id)?.permissions.size;
  const history = isWaiting ? previous.history : [];
  const [question] = pendingWeixinQuestions(history);
  if (
    request.resumeSessionId === undefined ||
    executionLocation !== "local" ||
    question?.batchId !== request.expectedClarificationId
  ) {
    throw sessionNotRunning();
  }
  // The question belongs to the last user message before it, not to the newest one in the history.
  const asked = history
    .filter((entry) => entry.kind === "user-message")
    .findLast(({ sequence }) => sequence < question.sequence);
  // The part before the first ":answer:" is kept, so ids don't grow with each round. With a
  // message id of "m7:answer:12" and a question at sequence 20, the result is "m7:answer:20".
  const [origin] = asked?.messageId?.split(":answer:") ?? [];
  const assistantSourceMessageId =
    request.assistantSourceMessageId ?? (origin && `${origin}:answer:${question.sequence}`);
  return { ...request, assistantChannel: "WEIXIN", assistantConversation: true, assistantSourceMessageId };
}

/**
 * Looks in the history and in the queue, since an accepted run may still be waiting there. The
 * history is matched by message id, the queue by run id.
 */
function holdsAutomationRun(
  engine: WorkbenchEngine,
  { id, history }: StoredWorkbenchSession,
  request: WorkbenchRequest,
): boolean {
  const { automationRunId } = request;
  if (automationRunId === undefined) return false;
  const messageId = submittedMessageId(request);
  return (
    history.some((entry) => entry.kind === "user-message" && entry.messageId === messageId) ||
    (engine.queuedSubmissions.get(id) ?? []).some(
      (queued) => queued.request.automationRunId === automationRunId,
    )
  );
}

interface TurnParts {
  /** By the user or by the host. */
  readonly called: readonly AgentDelegate[];
  /**
   * Still pending when it's passed on, and undefined when others than the user read the answers.
   */
  readonly searchRoot: Promise<string | undefined> | undefined;
}

/**
 * The offline assistant gives way to the workspace's first model. Pages learn of that a moment later, and name the
 * assistant until then.
 */
async function resolveModel(
  { ports }: WorkbenchEngine,
  workspaceId: string,
  model: WorkbenchModelSelection | undefined,
): Promise<WorkbenchModelSelection | undefined> {
  if (model?.model !== OFFLINE_ASSISTANT_MODEL) return model;
  // Keeps the given model if there is no resolver, if it fails or if it finds nothing, so a failed
  // lookup doesn't stop the turn.
  return (await ports.modelResolver?.(workspaceId, model).catch(() => undefined)) ?? model;
}

/** Settles who takes part in the turn, what the agent is told, and which model it uses. */
async function prepareTurn(
  engine: WorkbenchEngine,
  accepted: AcceptedRequest & Pick<Submission, "readers" | "attachments" | "requesterContext">,
  previous: StoredWorkbenchSession | undefined,
  opening: WorkbenchOpening,
  { called, searchRoot }: TurnParts,
): Promise<Submission> {
  const { request, prompt, signal } = accepted;
  const { workspaceId } = request;
  // The worker named in the record takes part only if nobody was called for this message.
  const legacyWorkerId = called.length === 0 ? previous?.legacyWorkerId : undefined;
  const delegates =
    legacyWorkerId === undefined
      ? called
      : await resolveParticipantTargets(engine, workspaceId, [{ type: "AGENT", id: legacyWorkerId }]);
  // Replaces the targets guessed from the request with the delegates actually found. The opening
  // is the object held in engine.opening, so others see the change at once.
  opening.targets = delegates.map(delegateParticipantTarget);
  requireAcceptingSessions(engine, signal);

  // A steering message goes to its delegates alone, without looking up who else takes part in the
  // conversation.
  const [participants, wikiRoot, model] = await Promise.all([
    request.delivery === "steer"
      ? delegates
      : resolveConversationParticipants(engine, accepted, previous?.history ?? [], delegates),
    searchRoot,
    resolveModel(engine, workspaceId, accepted.model ?? previous?.model),
  ]);
  const withWiki = withPersonalWikiSearchRoot(accepted.trustedContext, wikiRoot);
  if (delegates.length > 0)
    await engine.ports.delegateResolver?.recordConversationUse?.(workspaceId, delegates);
  requireAcceptingSessions(engine, signal);

  const isInCloud = accepted.executionLocation === "cloud";
  // The accepted fields come first so that the settled ones below override them. As for effort,
  // suppose the last turn used model X at "high". A request without model or effort keeps "high",
  // one that names X without an effort gets none, and an unattended one that names X keeps "high".
  return {
    ...accepted,
    executionPrompt: trustedDelegationExecutionPrompt(prompt, delegates),
    trustedContext: isInCloud ? withCloudSandboxExecutionContext(withWiki) : withWiki,
    personalWikiSearchRoot: isInCloud ? undefined : wikiRoot,
    mcpServerIds: workbenchMcpIds(request.mcpServerIds ?? previous?.mcpServerIds),
    model,
    // An effort belongs to the model that it was chosen for. Who names a model without one leaves that to the model; an
    // automation doesn't choose anew.
    reasoningEffort:
      accepted.reasoningEffort ??
      ((!accepted.model || request.isUnattended) && sameWorkbenchModel(model, previous?.model)
        ? previous?.reasoningEffort
        : undefined),
    delegates,
    participants,
  };
}
