/*
 * Takes a message that is sent while a turn runs, stores it, and returns the record without
 * waiting for what follows. In the background the message is then classified as a question, a
 * stop, a steer or a queued request, and acted on or answered. Two maps on the engine, keyed by
 * session, tie concurrent follow-ups together: one holds their abort controllers, the other the
 * latest dispatch, for which the next one waits before it steers or queues.
 */
import { randomUUID } from "node:crypto";
import {
  explicitWorkbenchFollowup,
  type WorkbenchFollowupDecision,
} from "@corvane/client-sdk/workbench/followups.ts";
import {
  WORKBENCH_FOLLOWUP_PREFIX,
  WORKBENCH_FOLLOWUP_REPLY_PREFIX,
} from "@corvane/client-sdk/workbench/messageIds.ts";
import { normalizeOutput } from "@corvane/client-sdk/text/redaction.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { reportFailure } from "../engine/failures.ts";
import { requesterLocale } from "../engine/resolvers.ts";
import {
  isActive,
  isTurnOpen,
  type WorkbenchEngine,
  type WorkbenchResidentSession,
} from "../engine/state.ts";
import type { WorkbenchFollowupInput } from "../ports.ts";
import { findUserMessage } from "../records/history.ts";
import type { SessionHead } from "../records/liveSession.ts";
import { recordMessage } from "../records/recording.ts";
import { stop } from "../turns/stop.ts";
import { enqueueResidentSession } from "./queue.ts";
import type { AcceptedRequest, Submission } from "./submission.ts";
import { storeUserMessage, userMessage } from "./turnStart.ts";

type FollowupRequest = AcceptedRequest & Pick<Submission, "attachments" | "requesterContext">;

interface Followup {
  readonly submission: FollowupRequest;
  readonly session: SessionHead;
  readonly input: WorkbenchFollowupInput;
  /**
   * Shared by the ids of the message and its reply, which differ only in their prefix.
   */
  readonly key: string;
  /**
   * Where the message is stored. It is passed on as a reused message, so that steering or queueing
   * doesn't store it a second time.
   */
  readonly sequence: number;
  readonly signal: AbortSignal;
  /** Whether the turn that the message was sent beside is still running. */
  readonly isTurnRunning: () => boolean;
  /** Follow-ups are classified concurrently, but act in the order of their arrival. */
  readonly previousDispatch: Promise<void> | undefined;
}

/** Stores a message sent beside a running turn; what it is for is decided in the background. */
export async function receiveFollowup(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  session: StoredWorkbenchSession,
  submission: FollowupRequest,
): Promise<StoredWorkbenchSession> {
  const { id, prompt } = submission;
  // Kept from the time of arrival. A resident can run several turns, and comparing executions
  // later keeps this message from stopping or steering a turn that began after it.
  const { execution } = resident;
  // The classifier judges the message against the running turn: its objective is that turn's
  // message, and its history starts there. If the message isn't found, the session's prompt and
  // whole history take their place.
  const turnMessage = findUserMessage(session.history, resident.submittedUserMessageSequence);
  const input = {
    prompt,
    objective: turnMessage?.text ?? session.prompt,
    history: turnMessage ? session.history.slice(session.history.lastIndexOf(turnMessage)) : session.history,
    locale: requesterLocale(submission.requesterContext),
  };
  const key = randomUUID();
  const sequence = await storeUserMessage(
    engine,
    session,
    userMessage(submission, prompt, WORKBENCH_FOLLOWUP_PREFIX + key),
  );
  const record = (await engine.records.require(id)).snapshot();
  // The message stays in the record even if its submission was aborted meanwhile; it is just not
  // acted on.
  if (submission.signal.aborted) return record;

  const controller = new AbortController();
  const aborts = engine.followupAborts.get(id) ?? new Set();
  engine.followupAborts.set(id, aborts.add(controller));
  const dispatch: Promise<void> = dispatchFollowup(engine, {
    submission,
    session,
    input,
    key,
    sequence,
    signal: controller.signal,
    isTurnRunning: () =>
      isActive(engine, resident) && resident.execution === execution && isTurnOpen(resident),
    previousDispatch: engine.followupDispatches.get(id),
  }).finally(() => {
    // A newer follow-up may have replaced this dispatch in the map. Removing that entry here would
    // let a third message act without waiting for the second.
    aborts.delete(controller);
    if (aborts.size === 0) engine.followupAborts.delete(id);
    if (engine.followupDispatches.get(id) === dispatch) engine.followupDispatches.delete(id);
  });
  // Set only after the previous dispatch was read from the map above; the other way round, a
  // follow-up would wait for itself.
  engine.followupDispatches.set(id, dispatch);
  return record;
}

/** Never rejects, and never changes how the running turn ends. */
async function dispatchFollowup(engine: WorkbenchEngine, followup: Followup): Promise<void> {
  const { session, signal, input, key } = followup;
  const messageId = WORKBENCH_FOLLOWUP_REPLY_PREFIX + key;
  const reply = (text: string) =>
    engine.records.mutate(session, (latest) =>
      recordMessage(
        latest,
        { kind: "agent-message", messageId, messagePhase: "final_answer", text: normalizeOutput(text) },
        engine.now(),
      ),
    );
  const t = createTranslator(input.locale);
  // Asked again after the wait for the classifier and after a failure, because the session may be
  // deleted or the follow-up aborted in between.
  const isAbandoned = () => signal.aborted || engine.records.isGone(session.id);
  try {
    const decision = await decide(engine, followup);
    if (isAbandoned()) return;
    if (!decision || decision.kind === "question") {
      // Having no decision and having a blank reply end alike, so the user still gets an answer.
      await reply(decision?.reply.trim() || t("todayHome.followup.failed"));
      return;
    }
    // Steering returns nothing and so adds no reply here, while a stop or a queued message is
    // confirmed.
    const result = await act(engine, followup, decision.kind);
    if (result) await reply(t(`todayHome.followup.${result}`));
  } catch (error) {
    if (isAbandoned()) return;
    // If even this reply can't be stored, the original error is still reported.
    await reply(t("todayHome.followup.failed")).catch(() => undefined);
    await reportFailure(engine, session.workspaceId, "runtime", error);
  }
}

/**
 * Without a follow-up port, or in a desensitised session whose message is no explicit command,
 * there is no decision, and the caller answers with the failure text.
 */
async function decide(
  engine: WorkbenchEngine,
  { submission, session, input, signal }: Followup,
): Promise<WorkbenchFollowupDecision | undefined> {
  const explicit = explicitWorkbenchFollowup(input.prompt, submission.attachments.length > 0);
  // What must be desensitised first is never shown to the classifier.
  if (explicit || session.desensitizationEnabled) return explicit;
  return engine.ports.followupPort?.resolve(session.workspaceId, session.id, input, session.model, signal);
}

/** Returns what to tell the user, if anything. */
async function act(
  engine: WorkbenchEngine,
  followup: Followup,
  kind: "stop" | "steer" | "queue",
): Promise<"stopped" | "queued" | undefined> {
  const { submission, session, input, sequence, signal } = followup;
  // A stop doesn't wait for earlier follow-ups, or a slow classification would delay it.
  if (kind !== "stop") await followup.previousDispatch;
  // A submission for the session would be refused while another one, such as this message's own, is open.
  for (let opening; (opening = engine.opening.get(session.id));) await opening.done;
  if (signal.aborted) return undefined;
  if (kind === "stop") {
    // If the turn has ended by itself, nothing is stopped, least of all a later turn, but the user
    // is still told that it has.
    if (followup.isTurnRunning()) await stop(engine, session.id);
    return "stopped";
  }
  // The objective makes the prompt builder add follow-up guidance. It stays on the request even if
  // the steer has to be queued below.
  const request =
    kind === "steer" ? { ...submission.request, followupObjective: input.objective } : submission.request;
  // The turn may have ended during the waits above. A steer then has nothing to join and is queued
  // like any other request.
  if (kind === "steer" && followup.isTurnRunning()) {
    await engine.submit({ request: { ...request, delivery: "steer" }, reusedUserMessageSequence: sequence });
    return undefined;
  }
  await enqueueResidentSession(engine, session, {
    ...submission,
    request,
    reusedUserMessageSequence: sequence,
  });
  return "queued";
}
