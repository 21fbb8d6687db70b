/*
 * Feeds a user's message into a turn that is still running. The message goes into history first,
 * then to the live stream, and last to the runtime as a steering prompt. If the runtime defers it,
 * the same history entry is relabelled as a follow-up and queued for the next turn. The entry's
 * sequence number ties these steps together, so the text is stored once whichever way it goes.
 */
import {
  WORKBENCH_FOLLOWUP_PREFIX,
  WORKBENCH_STEERING_PREFIX,
} from "@corvane/client-sdk/workbench/messageIds.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { PromptTurnResult } from "../../agentRuntime/agentSession.ts";
import { reportFailure } from "../engine/failures.ts";
import { sessionNotRunning, type WorkbenchEngine, type WorkbenchResidentSession } from "../engine/state.ts";
import { findUserMessage } from "../records/history.ts";
import type { SessionRef } from "../records/sessionRecords.ts";
import { promptOptions } from "../turns/execute.ts";
import { executionPromptWithAttachmentContext } from "./executionPrompt.ts";
import { enqueueResidentSession } from "./queue.ts";
import type { Submission } from "./submission.ts";
import { storeUserMessage, userMessage } from "./turnStart.ts";

/**
 * Replaces the id on a copy of the stored message and keeps its sequence and text. A sequence
 * without a user message is an error, not a reason to add one.
 */
function setMessageId(engine: WorkbenchEngine, ref: SessionRef, sequence: number, messageId: string) {
  return engine.records.mutate(ref, ({ history }) => {
    const message = findUserMessage(history, sequence);
    if (!message) throw new Error("WORKBENCH_HISTORY_INVALID");
    return { entries: [{ ...message, messageId }] };
  });
}

/** Delivers a message into the running turn. It is stored before it is sent to the runtime. */
export async function steerResidentSession(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  submission: Submission,
): Promise<StoredWorkbenchSession> {
  const { session: ref } = resident;
  // An attended message ends unattended running, never the reverse. The flag is cleared after the
  // runtime has taken the new policy, so if that call fails the next message tries again.
  if (resident.isUnattended && !submission.request.isUnattended) {
    await resident.handle.setApprovalPolicy(submission.approvalPolicy);
    resident.isUnattended = false;
  }
  // History shows the execution prompt, and with it who received the message.
  const { executionPrompt: displayPrompt, reusedUserMessageSequence: reused } = submission;
  // A reused message gets an id derived from its place: entry 4 of session "s1" ends in "s1:4",
  // the same at each attempt. A new message gets a fresh id.
  const messageId =
    WORKBENCH_STEERING_PREFIX + (reused === undefined ? engine.createId() : `${ref.id}:${reused}`);
  const message = userMessage(submission, displayPrompt, messageId);
  const sourceSequence = reused ?? (await storeUserMessage(engine, ref, message, submission.queuedMessageId));
  if (reused !== undefined) await setMessageId(engine, ref, reused, messageId);
  resident.stream.push(message);

  const session = await engine.records.require(ref.id);
  let result: PromptTurnResult;
  try {
    const { request } = submission;
    // Phones say so themselves.
    const followupObjective = request.followupObjective ?? (request.isForRunningTurn ? undefined : "");
    const text = await executionPromptWithAttachmentContext(engine, resident, {
      ...submission,
      request: present({ ...request, followupObjective }),
    });
    const options = promptOptions(engine, resident, session.head, submission, {
      displayPrompt,
      sourceSequence,
    });
    result = await resident.handle.prompt(text, { ...options, delivery: "steer" });
  } catch (cause) {
    // A lost reply does not prove that the runtime missed the message, so it stays and is not sent again.
    await reportFailure(engine, ref.workspaceId, "runtime", cause);
    throw new Error("WORKBENCH_STEERING_UNCONFIRMED", { cause });
  }
  // After a stop, a deferred message must not start the next turn.
  if (!result.steeringDeferred || submission.signal.aborted) return session.snapshot();
  // A message meant for the running turn alone must not open another one, so the caller gets an
  // error instead of a place in the queue.
  if (submission.request.isForRunningTurn) throw sessionNotRunning();
  // The relabelling comes before queueing, and the sequence is passed along so that the queue
  // works with the stored entry instead of a second copy.
  await setMessageId(engine, ref, sourceSequence, WORKBENCH_FOLLOWUP_PREFIX + messageId);
  return enqueueResidentSession(engine, ref, { ...submission, reusedUserMessageSequence: sourceSequence });
}
