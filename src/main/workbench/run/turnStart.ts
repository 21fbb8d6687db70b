/*
 * Turns a prepared submission into stored state at the start of a turn: the fields of the record,
 * the user's message and the message the resident is bound to. Changes go through
 * engine.records.mutate, whose callbacks work on the session they are given. storeTurnMessage
 * yields the sequence that bindTurnMessage then passes to the resident, so storing comes before
 * binding.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import {
  isWorkbenchFollowupMessage,
  WORKBENCH_FOLLOWUP_START_PREFIX,
} from "@corvane/client-sdk/workbench/messageIds.ts";
import { takeEarlierMessages } from "@corvane/client-sdk/workbench/earlierMessages.ts";
import { provisionalWorkbenchSessionTitle } from "@corvane/client-sdk/workbench/titles.ts";
import {
  chosenPolicy,
  SESSION_SCHEMA_VERSION,
  type StoredWorkbenchSession,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { bindInboxTurn, inboxTurn, notifyClarification } from "../engine/inbox.ts";
import type { WorkbenchEngine, WorkbenchResidentSession } from "../engine/state.ts";
import {
  appendSession,
  findUserMessage,
  nonEmpty,
  publicWorkbenchAttachments,
  type StateUpdate,
} from "../records/history.ts";
import type { LiveSession, SessionChange, SessionHead } from "../records/liveSession.ts";
import { recordMessage, type Message } from "../records/recording.ts";
import type { SessionRef } from "../records/sessionRecords.ts";
import { submittedMessageId, type Submission } from "./submission.ts";

/**
 * Earlier messages carried inside the prompt are taken out first, so that the title comes from the
 * new text.
 */
export const provisionalTitle = ({ prompt, attachments }: Submission): string =>
  provisionalWorkbenchSessionTitle(
    takeEarlierMessages(prompt).text,
    attachments.map(({ name }) => name),
  );

/** A goal that was paused, or that waited for an answer, keeps its objective. */
function workbenchGoalObjectiveForTurn(previous: SessionHead | undefined, submission: Submission): string {
  const continues =
    previous?.mode === "GOAL" && (previous.state === "paused" || previous.state === "waiting_input");
  // Suppose a paused goal has the objective "Ship the report" and the user now writes "go on": the
  // objective stays "Ship the report". In any other state the new prompt becomes the objective, or
  // the provisional title if the prompt is empty.
  return continues
    ? (previous.goalObjective ?? previous.prompt)
    : submission.prompt || provisionalTitle(submission);
}

/**
 * Without an earlier record the policy falls back to "on-request".
 */
const keptPolicy = ({ approvalPolicy, isPolicyChosen }: Partial<SessionHead> = {}) => ({
  approvalPolicy: approvalPolicy ?? "on-request",
  isPolicyChosen,
});

/** The fields of a record that each turn sets. */
export function turnFields(submission: Submission, previous?: SessionHead) {
  const {
    request,
    directory,
    directoryBinding,
    prompt,
    mcpServerIds,
    executionLocation,
    mode,
    approvalPolicy,
    model,
    reasoningEffort,
  } = submission;
  // What the request leaves open is taken from the previous head where that makes sense, as with
  // desensitization, which is off if neither says anything. An unattended request doesn't set the
  // approval policy: the user's earlier choice stays in force.
  return {
    schemaVersion: SESSION_SCHEMA_VERSION,
    protocolSource: "acp",
    directory,
    directoryBookmark: request.directoryBookmark,
    directoryBinding,
    prompt,
    promptAttachments: publicWorkbenchAttachments(submission.attachments),
    desensitizationEnabled: request.desensitizationEnabled ?? previous?.desensitizationEnabled ?? false,
    mcpServerIds,
    executionLocation,
    sessionContext: previous?.sessionContext && {
      ...previous.sessionContext,
      executionLocation,
      mode,
      dedicated: false,
    },
    goalObjective:
      mode === "GOAL" ? workbenchGoalObjectiveForTurn(previous, submission) : previous?.goalObjective,
    mode,
    ...(request.isUnattended ? keptPolicy(previous) : chosenPolicy(approvalPolicy)),
    model,
    reasoningEffort,
  } satisfies Partial<SessionHead>;
}

/** Begins a further turn on an existing record. */
export function resumeRecord(
  engine: WorkbenchEngine,
  ref: SessionRef,
  submission: Submission,
  status: StateUpdate,
): Promise<LiveSession> {
  return engine.records.mutate(ref, (session): SessionChange => {
    const { fields, entries } = appendSession(session, status, engine.now());
    // The fields from the status update come last, so they win over the turn's fields where both
    // set one.
    return { fields: { ...turnFields(submission, session.head), ...fields }, entries };
  });
}

export const userMessage = (
  { attachments, userText, request }: Pick<Submission, "attachments" | "userText" | "request">,
  text: string,
  messageId?: string,
): Message =>
  present({
    kind: "user-message",
    messageId,
    clientMessageId: request.clientMessageId,
    attachments: nonEmpty(publicWorkbenchAttachments(attachments)),
    text,
    userText,
    routedTargets: nonEmpty(request.routedTargets ?? []),
  });

/** Moves a message from the queue to the history. In one write, so that no crash leaves it in both. */
export function recordQueuedMessage(
  session: LiveSession,
  message: Message,
  at: number,
  queuedMessageId: string | undefined,
): SessionChange | undefined {
  const change = recordMessage(session, message, at);
  const { queuedMessages } = session.head;
  // If the message brought no change, the queue is left alone too, so a message isn't dropped from
  // it without having been recorded.
  if (!change || !queuedMessages || queuedMessageId === undefined) return change;
  const rest = nonEmpty(queuedMessages.filter(({ id }) => id !== queuedMessageId));
  return { ...change, fields: { ...change.fields, queuedMessages: rest } };
}

/**
 * Stores a user's message durably, so that neither a crash nor another client's takeover loses what was
 * acknowledged. Returns its sequence.
 */
export async function storeUserMessage(
  engine: WorkbenchEngine,
  ref: SessionRef,
  message: Message,
  queuedMessageId?: string,
): Promise<number> {
  // Set from inside the callback, because the sequence is known only once the message has been
  // placed in the session's history.
  let sequence: number | undefined;
  await engine.records.mutate(ref, (session) => {
    const change = recordQueuedMessage(session, message, engine.now(), queuedMessageId);
    sequence = change?.entries?.[0]?.sequence;
    return change;
  });
  // No entry means that the message wasn't recorded, and a turn can't answer a message that has no
  // sequence.
  if (sequence === undefined) throw new Error("WORKBENCH_HISTORY_INVALID");
  // The sequence is returned only after the local write is flushed and, where the port offers it,
  // the upload is confirmed. Returning sooner would acknowledge a message that could still be
  // lost.
  await engine.records.writes.flush(ref.id);
  await engine.sessions.confirmUpload?.(ref.id);
  return sequence;
}

export interface TurnMessage {
  readonly sequence: number;
  readonly isReused: boolean;
}

/** Stores the message that a turn answers, unless the history already holds it. */
export async function storeTurnMessage(
  engine: WorkbenchEngine,
  session: LiveSession,
  submission: Submission,
  previous: StoredWorkbenchSession | undefined,
): Promise<TurnMessage> {
  const { request, prompt, queuedMessageId } = submission;
  const reused = findUserMessage(session.history, submission.reusedUserMessageSequence);
  // A reused message keeps its sequence and isn't written again.
  const sequence =
    reused?.sequence ??
    (await storeUserMessage(
      engine,
      session.head,
      userMessage(submission, prompt, submittedMessageId(request)),
      queuedMessageId,
    ));
  if (previous && inboxTurn(engine, request)) notifyClarification(engine, previous, "HANDLED");
  // A reused follow-up was stored before its own turn began, so a separate marker records where
  // that turn starts. The marker also takes the message off the queue, in the same write.
  if (reused && isWorkbenchFollowupMessage(reused)) {
    // Derived from the sequence, so the marker points back to its message: for sequence 14 it's
    // the prefix followed by 14.
    const messageId = WORKBENCH_FOLLOWUP_START_PREFIX + sequence;
    // The marker must exist even for a message of attachments only.
    const marker: Message = {
      kind: "agent-message",
      messageId,
      messagePhase: "commentary",
      text: prompt || provisionalTitle(submission),
    };
    await engine.records.mutate(session.head, (latest) =>
      recordQueuedMessage(latest, marker, engine.now(), queuedMessageId),
    );
    // Flushed before returning, so that the marker is stored before the caller goes on with the
    // turn.
    await engine.records.writes.flush(session.head.id);
  }
  return { sequence, isReused: reused !== undefined };
}

/** Tells the resident which stored message its turn answers. */
export function bindTurnMessage(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  session: LiveSession,
  submission: Submission,
  message: TurnMessage,
): void {
  resident.submittedUserMessageSequence = message.sequence;
  bindInboxTurn(engine, resident, session.snapshot(), submission.request);
  // Only a newly stored message is pushed to the stream. A reused one was in the history before
  // this turn.
  if (!message.isReused) resident.stream.push(userMessage(submission, submission.prompt));
}
