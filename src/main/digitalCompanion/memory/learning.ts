import { setTimeout as delay } from "node:timers/promises";
import { companionMemoryLearningText } from "@corvane/client-sdk/digitalCompanion/memory/admission.ts";
import {
  isLearnedTurn,
  markWorkbenchMemoryTurn,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { isMemoryRequest, isUnremembered } from "@corvane/client-sdk/digitalCompanion/memory/refusal.ts";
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
import type { CompanionFrame, CompanionLearning } from "../frame.ts";
import { learnLocally } from "./localLearning.ts";
import type { CompanionScope } from "../ports.ts";

const BATCH = 20;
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

export function createCompanionLearning(frame: CompanionFrame): CompanionLearning {
  const inOrder = createKeyedQueue();

  async function learn(scope: CompanionScope, session: StoredWorkbenchSession): Promise<void> {
    const { id } = session;
    if (session.state !== "completed" && session.state !== "completed_degraded") return;
    const { workbench } = await frame.workbench();
    const history = await workbench.history(id);
    const turns = completedUserTurns(history);
    if (turns.length === 0) return;
    const { learnedTurns } = await frame.load(scope);
    const isPrivate = isUnremembered(history);
    const pending = turns
      .filter(({ sequence }) => !isLearnedTurn(learnedTurns, id, sequence))
      .map((message) => {
        const said = workbenchPromptWithoutExecutableMentions(typedText(message));
        const text = isPrivate && !isMemoryRequest(said) ? "" : companionMemoryLearningText(said);
        return { sourceSequence: message.sequence, text };
      });
    if (pending.length === 0) return;

    // A message that says nothing, such as one of nothing but code or files, would be refused with its whole batch.
    const telling = pending.filter(({ text }) => text !== "");
    for (let start = 0; start < telling.length; start += BATCH) {
      await scope.verify();
      try {
        await frame.preferences.companionMemoryRequest(scope.workspaceId, scope.actorId, {
          operation: "learn",
          sourceSessionId: id,
          turns: telling.slice(start, start + BATCH),
        });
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
