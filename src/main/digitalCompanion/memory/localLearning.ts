import { admitDesktopDigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/admission.ts";
import {
  explicitMemoryDraft,
  forgetMatchingMemories,
  isLearnedTurn,
  isRememberedFor,
  markWorkbenchMemoryTurn,
  mergeMemoryDrafts,
  visibleActiveMemories,
  type MemoryDraft,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import type { CompanionFrame } from "../frame.ts";
import type { MemoryEvaluationTurn } from "./evaluator.ts";
import type { CompanionScope } from "../ports.ts";
import type { StoredDigitalCompanion } from "../record.ts";

const BATCH = 20;

interface Learned {
  /** The turns that are done with. */
  readonly processed: Set<number>;
  readonly drafts: MemoryDraft[];
  /** What a turn asks to forget. */
  readonly forgotten: Map<number, string>;
}

/** What the turns say, by rules and with the evaluator's help. Without that, all but explicit requests wait. */
async function readTurns(
  frame: CompanionFrame,
  scope: CompanionScope,
  turns: readonly MemoryEvaluationTurn[],
): Promise<Learned> {
  const { processed, drafts, forgotten }: Learned = {
    processed: new Set(),
    drafts: [],
    forgotten: new Map(),
  };
  const explicit = new Map<number, MemoryDraft>();
  const queued: MemoryEvaluationTurn[] = [];
  for (const turn of turns) {
    const { sourceSequence } = turn;
    const admission = admitDesktopDigitalCompanionMemory(turn.text);
    if (admission.decision === "forget") forgotten.set(sourceSequence, admission.query);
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
    let isEvaluated = false;
    try {
      await scope.verify();
      const candidates = await frame.evaluator.evaluate(scope.workspaceId, batch, existing);
      isEvaluated = true;
      // What was asked for is kept in the user's words, and not as something that was only noticed.
      for (const candidate of candidates)
        if (!explicit.has(candidate.sourceSequence))
          drafts.push({ ...candidate, scope: "workspace", source: "model" });
    } catch (failure) {
      frame.reportFailure("DIGITAL_COMPANION_LEARNING_FAILED", failure);
    }
    for (const { sourceSequence } of batch) {
      const asked = explicit.get(sourceSequence);
      if (isEvaluated || asked) processed.add(sourceSequence);
      if (asked) drafts.push(asked);
    }
  }
  return { processed, drafts, forgotten };
}

/** For a control plane that keeps facts but doesn't learn them by itself. */
export async function learnLocally(
  frame: CompanionFrame,
  scope: CompanionScope,
  sessionId: string,
  turns: readonly (MemoryEvaluationTurn & { readonly at: number })[],
): Promise<void> {
  const times = new Map(turns.map(({ sourceSequence, at }) => [sourceSequence, new Date(at).toISOString()]));
  const { memoryLearningEnabled } = await frame.load(scope);
  const { processed, drafts, forgotten } = memoryLearningEnabled
    ? await readTurns(frame, scope, turns)
    : // What is said during a pause is never learned.
      {
        processed: new Set(turns.map(({ sourceSequence }) => sourceSequence)),
        drafts: [],
        forgotten: new Map(),
      };

  let isChanged = false;
  const record = await frame.mutate(scope, (current) => {
    // An agent's tool may have saved something for a turn meanwhile.
    const fresh = [...processed].filter((turn) => !isLearnedTurn(current.learnedTurns, sessionId, turn));
    isChanged = fresh.length > 0;
    if (!isChanged) return current;
    const now = frame.now();
    const at = now.toISOString();
    // In their order: what is forgotten may be asked for again.
    const memories = fresh
      .toSorted((one, other) => one - other)
      .reduce<StoredDigitalCompanion["memories"]>((known, sequence) => {
        const query = forgotten.get(sequence);
        if (query !== undefined)
          return forgetMatchingMemories(known, [query], scope, at, { sessionId, sequence });
        if (isRememberedFor(known, { sessionId, sequence })) return known;
        const found = drafts
          .filter(({ sourceSequence }) => sourceSequence === sequence)
          .map((draft) => ({ ...draft, sourceOccurredAt: times.get(sequence) ?? at }));
        return found.length > 0
          ? mergeMemoryDrafts(known, found, scope, sessionId, now, frame.createId)
          : known;
      }, current.memories);
    return {
      ...current,
      memories,
      learnedTurns: fresh.reduce<readonly string[]>(
        (markers, turn) => markWorkbenchMemoryTurn(markers, sessionId, turn),
        current.learnedTurns,
      ),
      updatedAt: at,
    };
  });
  if (isChanged) frame.publish(frame.snapshot(scope, record));
}
