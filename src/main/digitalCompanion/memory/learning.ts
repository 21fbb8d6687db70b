import { createHash } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import { companionMemoryLearningText } from "@corvane/client-sdk/digitalCompanion/memory/admission.ts";
import { pastMessageRequest } from "@corvane/client-sdk/digitalCompanion/memory/history.ts";
import {
  areMarkersFull,
  isLearnedTurn,
  markWorkbenchMemoryTurn,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { isMemoryRequest, isUnremembered } from "@corvane/client-sdk/digitalCompanion/memory/refusal.ts";
import type { CompanionMemoryRequest } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { isFromElsewhere } from "@corvane/client-sdk/digitalCompanion/memory/transcript.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import {
  typedText,
  type StructuredHistoryEntry,
  type UserMessageEntry,
} from "@corvane/client-sdk/workbench/history.ts";
import { workbenchPromptWithoutExecutableMentions } from "@corvane/client-sdk/workbench/mentions.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import { isTurnStart } from "../../workbench/records/history.ts";
import { automationRunOf } from "../../../shared/automations/localConversations.ts";
import type { CompanionFrame, CompanionLearning } from "../frame.ts";
import { learnLocally } from "./localLearning.ts";
import type { CompanionScope } from "../ports.ts";

const BATCH = 20;
/** What was said before may have been forgotten or corrected since, here or elsewhere. */
const OLD_MS = 600_000;
/** Of a conversation whose markers are gone. What lies further back was learned from long ago. */
const MAX_AGAIN = 200;
/** Learning asks a model, which may take its time. */
const MAX_WAIT_MS = 1000;

const isUnknownOperation = (failure: unknown) =>
  [404, 405, 501].includes(failureField(failure, "status") as number);

/**
 * The user's messages that were answered. A message that replaces an unanswered one takes its answer. A turn
 * without a message of its own repeats the one that has failed.
 */
export function completedUserTurns(history: readonly StructuredHistoryEntry[]): UserMessageEntry[] {
  const turns: UserMessageEntry[] = [];
  let open: UserMessageEntry | undefined;
  let failed: UserMessageEntry | undefined;
  for (const entry of history) {
    if (entry.kind === "user-message") open = entry;
    else if (entry.kind === "user-stopped") open = failed = undefined;
    else if (entry.kind === "error") {
      failed = open ?? failed;
      open = undefined;
    } else if (isTurnStart(entry)) open ??= failed;
    else if (entry.kind === "agent-message" && (entry.messagePhase ?? "final_answer") === "final_answer") {
      if (open) turns.push(open);
      open = failed = undefined;
    }
  }
  return turns;
}

/**
 * What there is to learn from a message. One from a phone may be forwarded, so that only a plain request is surely its
 * user's. An automation's order was written long before, and comes again with each run.
 */
export function lessonIn(message: UserMessageEntry, isPrivate: boolean): string {
  if (automationRunOf(message.messageId) !== undefined) return "";
  const said = workbenchPromptWithoutExecutableMentions(typedText(message));
  const countsWhole = !isPrivate && !isFromElsewhere(message);
  return countsWhole || isMemoryRequest(said) ? companionMemoryLearningText(said) : "";
}

export function createCompanionLearning(frame: CompanionFrame): CompanionLearning {
  const inOrder = createKeyedQueue();

  async function learn(scope: CompanionScope, session: StoredWorkbenchSession): Promise<void> {
    const { id } = session;
    if (session.state !== "completed" && session.state !== "completed_degraded") return;
    const { workbench } = await frame.workbench();
    const history = await workbench.history(id);
    const answered = completedUserTurns(history);
    if (answered.length === 0) return;
    const { learnedTurns } = await frame.load(scope);
    const turns = areMarkersFull(learnedTurns) ? answered.slice(-MAX_AGAIN) : answered;
    const isPrivate = isUnremembered(history);
    const pending = turns
      .filter(({ sequence }) => !isLearnedTurn(learnedTurns, id, sequence))
      .map((message) => ({
        sourceSequence: message.sequence,
        text: lessonIn(message, isPrivate),
        at: message.at,
      }));
    if (pending.length === 0) return;

    // A message that says nothing, such as one of nothing but code or files, would be refused with its whole batch.
    const telling = pending.filter(({ text }) => text !== "");
    const oldest = frame.now().getTime() - OLD_MS;
    const recent = telling.flatMap(({ at, ...turn }) => (at >= oldest ? [turn] : []));
    const requests: CompanionMemoryRequest[] = telling
      .filter(({ at }) => at < oldest)
      .map((turn) => pastMessageRequest(id, createHash("sha256").update(turn.text).digest("hex"), turn));
    for (let start = 0; start < recent.length; start += BATCH)
      requests.push({
        operation: "learn",
        sourceSessionId: id,
        turns: recent.slice(start, start + BATCH),
      });
    for (const request of requests) {
      await scope.verify();
      try {
        await frame.preferences.companionMemoryRequest(scope.workspaceId, scope.actorId, request);
      } catch (failure) {
        if (!isUnknownOperation(failure)) throw failure;
        return learnLocally(frame, scope, id, pending);
      }
    }
    await frame.mutate(scope, (record) => ({
      ...record,
      learnedTurns: pending.reduce<readonly string[]>(
        (markers, { sourceSequence }) => markWorkbenchMemoryTurn(markers, id, sourceSequence),
        record.learnedTurns,
      ),
      updatedAt: frame.now().toISOString(),
    }));
    if (telling.length === 0) return;
    const { record } = await frame.loadSynchronized(scope);
    frame.publish(frame.snapshot(scope, record));
  }

  return {
    async learnFrom(scope, session) {
      const run = inOrder(`${scope.tenantId}:${scope.actorId}`, () => learn(scope, session)).catch(
        // The turns stay pending, and the next run learns them.
        (failure: unknown) => frame.reportFailure("DIGITAL_COMPANION_LEARNING_FAILED", failure),
      );
      const waiting = new AbortController();
      await Promise.race([
        run,
        delay(frame.isSilent() ? 0 : MAX_WAIT_MS, undefined, { signal: waiting.signal, ref: false }).catch(
          () => undefined,
        ),
      ]);
      waiting.abort();
    },
  };
}
