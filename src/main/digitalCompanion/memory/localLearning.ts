import { admitDesktopDigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/admission.ts";
import {
  explicitMemoryDraft,
  forgetMatchingMemories,
  isLearnedTurn,
  markWorkbenchMemoryTurn,
  mergeMemoryDrafts,
  visibleActiveMemories,
  type MemoryDraft,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import type { CompanionFrame } from "../frame.ts";
import type { MemoryEvaluationTurn } from "./evaluator.ts";
import type { CompanionScope } from "../ports.ts";

const BATCH = 20;

interface Learned {
  /** The turns that are done with. */
  readonly processed: Set<number>;
  readonly drafts: MemoryDraft[];
  readonly forgotten: string[];
}

/** What the turns say, by rules and with the evaluator's help. Without that, all but explicit requests wait. */
async function readTurns(
  frame: CompanionFrame,
  scope: CompanionScope,
  turns: readonly MemoryEvaluationTurn[],
): Promise<Learned> {
  const { processed, drafts, forgotten }: Learned = { processed: new Set(), drafts: [], forgotten: [] };
  const explicit = new Map<number, MemoryDraft>();
  const queued: MemoryEvaluationTurn[] = [];
  for (const turn of turns) {
    const { sourceSequence } = turn;
    const admission = admitDesktopDigitalCompanionMemory(turn.text);
    if (admission.decision === "forget") forgotten.push(admission.query);
    if (admission.decision === "forget" || admission.decision === "discard") {
      processed.add(sourceSequence);
      continue;
    }
    if (admission.decision === "evaluate") {
      queued.push({ sourceSequence, text: admission.text });
      continue;
    }
    explicit.set(sourceSequence, explicitMemoryDraft(admission, sourceSequence));
    queued.push(turn);
  }

  const existing = visibleActiveMemories(await frame.load(scope), scope, frame.now());
  for (let start = 0; start < queued.length; start += BATCH) {
    const batch = queued.slice(start, start + BATCH);
    const covered = new Set<number>();
    let isEvaluated = false;
    try {
      await scope.verify();
      const candidates = await frame.evaluator.evaluate(scope.workspaceId, batch, existing);
      isEvaluated = true;
      for (const candidate of candidates) {
        covered.add(candidate.sourceSequence);
        drafts.push({ ...candidate, scope: "workspace", source: "model" });
      }
    } catch (failure) {
      frame.reportFailure("DIGITAL_COMPANION_LEARNING_FAILED", failure);
    }
    for (const { sourceSequence } of batch) {
      const asked = explicit.get(sourceSequence);
      if (isEvaluated || asked) processed.add(sourceSequence);
      if (asked && !covered.has(sourceSequence)) drafts.push(asked);
    }
  }
  return { processed, drafts, forgotten };
}

/** For a control plane that keeps facts but doesn't learn them by itself. */
export async function learnLocally(
  frame: CompanionFrame,
  scope: CompanionScope,
  sessionId: string,
  turns: readonly MemoryEvaluationTurn[],
): Promise<void> {
  const { memoryLearningEnabled } = await frame.load(scope);
  const { processed, drafts, forgotten } = memoryLearningEnabled
    ? await readTurns(frame, scope, turns)
    : // What is said during a pause is never learned.
      { processed: new Set(turns.map(({ sourceSequence }) => sourceSequence)), drafts: [], forgotten: [] };

  let isChanged = false;
  const record = await frame.mutate(scope, (current) => {
    // An agent's tool may have saved something for a turn meanwhile.
    const fresh = [...processed].filter((turn) => !isLearnedTurn(current.learnedTurns, sessionId, turn));
    isChanged = fresh.length > 0;
    if (!isChanged) return current;
    const now = frame.now();
    const at = now.toISOString();
    const added = drafts.filter(({ sourceSequence }) => fresh.includes(sourceSequence));
    const left =
      forgotten.length > 0
        ? forgetMatchingMemories(current.memories, forgotten, scope, at)
        : current.memories;
    return {
      ...current,
      memories:
        added.length > 0 ? mergeMemoryDrafts(left, added, scope, sessionId, now, frame.createId) : left,
      learnedTurns: fresh.reduce<readonly string[]>(
        (markers, turn) => markWorkbenchMemoryTurn(markers, sessionId, turn),
        current.learnedTurns,
      ),
      updatedAt: at,
    };
  });
  if (isChanged) frame.publish(frame.snapshot(scope, record));
}
