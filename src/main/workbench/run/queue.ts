/*
 * Holds messages back while a turn runs and then starts them one by one. Each lives twice under
 * one id: in the session record, which outlasts the process, and in `engine.queuedSubmissions`,
 * which has the full request and is lost with the process. Enqueueing writes both and starts a
 * drain, which waits for the current turn, submits the first message and clears it from the
 * record. Messages of which only the record is left are handed back by `returnQueuedMessages` and
 * not run from here. A failed run ends the drain and leaves later messages waiting.
 */
import { randomUUID } from "node:crypto";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchQueuedMessage,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { hasMessage, reportExecutionFailure } from "../engine/failures.ts";
import {
  isExecutingLocally,
  type WorkbenchEngine,
  type WorkbenchQueuedSubmission,
  type WorkbenchResubmission,
} from "../engine/state.ts";
import { appendSession, nonEmpty, publicWorkbenchAttachments } from "../records/history.ts";
import type { LiveSession } from "../records/liveSession.ts";
import type { SessionRef } from "../records/sessionRecords.ts";
import { submittedMessageId, type Submission } from "./submission.ts";
import { recordQueuedMessage } from "./turnStart.ts";

/** Puts a message behind the running turn: visibly in the record, and with its request in memory. */
export async function enqueueResidentSession(
  engine: WorkbenchEngine,
  ref: SessionRef,
  submission: WorkbenchResubmission & Pick<Submission, "prompt" | "userText" | "attachments">,
): Promise<StoredWorkbenchSession> {
  const { request, reusedUserMessageSequence, prompt, userText } = submission;
  // The sender's id is kept where there is one, since `returnQueuedMessages` compares it with
  // `keptIds` and with the `clientMessageId` of history entries.
  const id = request.clientMessageId ?? randomUUID();
  const createdAt = engine.now();
  const message = {
    id,
    prompt,
    userText,
    attachments: publicWorkbenchAttachments(submission.attachments),
    createdAt,
  };
  // Both lists change before the first wait, so that a stop clears both or neither.
  const queued = {
    id,
    request: present({ ...request, delivery: undefined, writtenAt: request.writtenAt ?? createdAt }),
    reusedUserMessageSequence,
  };
  engine.queuedSubmissions.set(ref.id, [...(engine.queuedSubmissions.get(ref.id) ?? []), queued]);
  try {
    const session = await engine.records.mutate(ref, ({ head }) => ({
      fields: { queuedMessages: [...(head.queuedMessages ?? []), message], updatedAt: createdAt },
    }));
    // Taken before the drain can start, so the caller sees the message in the queue even if it
    // runs at once.
    const record = session.snapshot();
    await engine.records.writes.flush(ref.id);
    // The drain registers itself before its first wait, so two messages enqueued together can't
    // start two drains.
    if (!engine.queuedSubmissionTasks.has(ref.id)) void drainQueuedSubmissions(engine, ref);
    return record;
  } catch (error) {
    // Undoes both halves. A failure of the clean-up is swallowed so that the caller gets the first
    // error.
    dropSubmission(engine, ref.id, id);
    await removeQueuedMessage(engine, ref, id).catch(() => undefined);
    throw error;
  }
}

function dropSubmission(engine: WorkbenchEngine, sessionId: string, id: string): void {
  const rest = engine.queuedSubmissions.get(sessionId)?.filter((queued) => queued.id !== id) ?? [];
  if (rest.length > 0) engine.queuedSubmissions.set(sessionId, rest);
  else engine.queuedSubmissions.delete(sessionId);
}

function filterQueuedMessages(
  engine: WorkbenchEngine,
  ref: SessionRef,
  keep: (message: WorkbenchQueuedMessage) => boolean,
): Promise<LiveSession> {
  // `every` is also true for an empty queue, so a call that would remove nothing leaves
  // `updatedAt` alone.
  return engine.records.mutate(ref, ({ head: { queuedMessages = [] } }) =>
    queuedMessages.every(keep)
      ? undefined
      : { fields: { queuedMessages: nonEmpty(queuedMessages.filter(keep)), updatedAt: engine.now() } },
  );
}

const removeQueuedMessage = (engine: WorkbenchEngine, ref: SessionRef, id: string) =>
  filterQueuedMessages(engine, ref, (message) => message.id !== id);

export function clearQueue(engine: WorkbenchEngine, ref: SessionRef): Promise<LiveSession> {
  // Goes first and without a wait, so the drain can't pick up another message while the record is
  // being changed.
  engine.queuedSubmissions.delete(ref.id);
  return filterQueuedMessages(engine, ref, () => false);
}

/** The messages that a quit, a crash or a failed run left in a queue; those in `keptIds` are dropped. */
export async function returnQueuedMessages(
  engine: WorkbenchEngine,
  sessionId: string,
  keptIds: readonly string[],
): Promise<readonly WorkbenchQueuedMessage[]> {
  const { head, history } = await engine.records.require(sessionId);
  // While a turn runs here, the queue still belongs to the drain; handing it out as well could run
  // a message twice.
  if (head.remoteRecord || isExecutingLocally(engine, sessionId)) return [];
  // The history already has one that came too late for the turn that it was meant for.
  const heldIds = history.flatMap((entry) => (entry.kind === "user-message" && entry.clientMessageId) || []);
  const settledIds = new Set([...keptIds, ...heldIds]);
  for (const id of settledIds) dropSubmission(engine, sessionId, id);
  // With a and b queued and a in `keptIds`, a is dropped and b returned. b also stays in the
  // record, so it comes back on each call until its id is settled.
  const rest = await filterQueuedMessages(engine, head, ({ id }) => !settledIds.has(id));
  return rest.head.queuedMessages ?? [];
}

/** One drain per session: it starts each queued run once the previous turn has ended. Never rejects. */
async function drainQueuedSubmissions(engine: WorkbenchEngine, ref: SessionRef): Promise<void> {
  const { id } = ref;
  engine.queuedSubmissionTasks.add(id);
  try {
    while (!engine.quitting) {
      const next = engine.queuedSubmissions.get(id)?.[0];
      if (!next) return;
      const busy = engine.opening.get(id)?.done ?? engine.active.get(id)?.execution;
      // Submits nothing in this round: during the wait a stop may have cleared the queue or
      // another turn may have begun, so both are read again.
      if (busy) await busy;
      else if (!(await submitQueued(engine, ref, next))) return;
    }
  } finally {
    // No wait lies between finding the queue empty and this line, so a message enqueued later
    // finds no drain and starts one.
    engine.queuedSubmissionTasks.delete(id);
  }
}

async function submitQueued(
  engine: WorkbenchEngine,
  ref: SessionRef,
  queued: WorkbenchQueuedSubmission,
): Promise<boolean> {
  const session = engine.records.cached(ref.id);
  // Marks where this run's entries begin: if it is 7, `recordQueuedFailure` counts entries from 7
  // on as written by this run.
  const firstSequence = session?.nextSequence ?? 0;
  // Redaction may have been switched since the message was written.
  const desensitizationEnabled =
    session?.head.desensitizationEnabled ?? queued.request.desensitizationEnabled;
  const request = present({ ...queued.request, desensitizationEnabled });
  // Leaves memory before the run, so a failing message isn't picked again, while the record keeps
  // it for a crash.
  dropSubmission(engine, ref.id, queued.id);
  let isStarted = true;
  try {
    await engine.submit({ ...queued, request, queuedMessageId: queued.id });
  } catch (error) {
    // After a quit the message stays in the record; a stop has cleared it.
    if (hasMessage(error, "WORKBENCH_SHUTTING_DOWN")) return !engine.quitting;
    isStarted = false;
    await recordQueuedFailure(engine, ref, queued, firstSequence, error).catch(() => undefined);
  }
  await removeQueuedMessage(engine, ref, queued.id).catch(() => undefined);
  return isStarted;
}

/** Nobody awaits a queued run, so its text and the reason that it failed must show in the history. */
async function recordQueuedFailure(
  engine: WorkbenchEngine,
  ref: SessionRef,
  queued: WorkbenchQueuedSubmission,
  firstSequence: number,
  error: unknown,
): Promise<void> {
  const { history, head } = await engine.records.require(ref.id);
  const written = history.filter(({ sequence }) => sequence >= firstSequence).map(({ kind }) => kind);
  const message = head.queuedMessages?.find(({ id }) => id === queued.id);
  // Adds the text only if the run hasn't. A message with a reused sequence is in the history
  // already, and one that a stop has cleared is not brought back.
  if (message && queued.reusedUserMessageSequence === undefined && !written.includes("user-message")) {
    const { prompt: text, userText, attachments } = message;
    const messageId = submittedMessageId(queued.request);
    const { routedTargets, clientMessageId } = queued.request;
    // One mutation adds the history entry and takes the message off the queue, so no save holds it
    // twice or not at all.
    await engine.records.mutate(ref, (session) =>
      recordQueuedMessage(
        session,
        { kind: "user-message", text, userText, routedTargets, attachments, messageId, clientMessageId },
        engine.now(),
        queued.id,
      ),
    );
  }
  if (written.includes("error")) return;
  const failure = await reportExecutionFailure(engine, ref.workspaceId, error);
  // `state` comes after the spread, so the failed message leaves the session in the state that it
  // has, such as "completed".
  await engine.records.mutate(ref, (session) =>
    appendSession(session, { ...failure, state: session.head.state }, engine.now()),
  );
}
