/*
 * Sends what the member said, with facts already known, to the control plane and turns its answer
 * into checked candidates for new facts. `evaluate` picks what is sent, and
 * `parseMemoryEvaluation` then checks the shape of the answer and that it refers only to turns and
 * facts that were sent. Nothing is stored here; the caller gets the candidates or an error.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  companionMemoryContentAllowed,
  normalizeMemoryText,
} from "@corvane/client-sdk/digitalCompanion/memory/admission.ts";
import {
  matterFields,
  MEMORY_SUMMARY_LENGTH,
  memoryKeySchema,
  type DigitalCompanionMemory,
} from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  companionMemoryKinds,
  companionMemoryReasonCodes,
  companionMemoryScopes,
} from "@corvane/client-sdk/digitalCompanion/memory/vocabulary.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import {
  boundedString,
  compact,
  integer,
  list,
  mapped,
  piped,
} from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type { DesktopAuthService } from "../../identity/auth/authService.ts";
import { workspaceScope } from "../../identity/workspaceScope.ts";

const INVALID = "DIGITAL_COMPANION_MEMORY_EVALUATION_INVALID";
const MAX_CANDIDATES = 5;
/**
 * Also limits what can be superseded: with 130 known facts, the last 30 aren't sent, and a
 * candidate that names one of them is refused.
 */
const MAX_SHOWN = 100;

export interface MemoryEvaluationTurn {
  readonly sourceSequence: number;
  readonly text: string;
}

const lowerCase = () => mapped(z.string(), (text) => text.toLowerCase());
/**
 * Normalises first and measures afterwards, so the bounds hold for the text that is kept. The
 * maximum comes before the minimum.
 */
const text = (max: number, min: number) =>
  piped(mapped(z.string(), normalizeMemoryText), boundedString(max, min));

/**
 * Built on first use. Letter case is evened out before the enums are checked, so a kind passes in
 * capitals too. Confidence includes both ends: 0.8 passes, while 0.79 fails the whole answer.
 * Missing `supersedesMemoryIds` become an empty list, and repeated ones are merged.
 */
const answerSchema = z.lazy(() =>
  z.object({
    candidates: list(
      compact(
        z.object({
          sourceSequence: integer(1),
          kind: piped(lowerCase(), z.enum(companionMemoryKinds)),
          summary: text(MEMORY_SUMMARY_LENGTH, 1),
          content: text(1000, 4).check(z.refine(companionMemoryContentAllowed)),
          confidence: z.number().check(z.gte(0.8), z.lte(1)),
          reasonCode: piped(
            mapped(z.string(), (code) => code.toUpperCase()),
            z.enum(companionMemoryReasonCodes),
          ),
          memoryKey: memoryKeySchema,
          scope: piped(lowerCase(), z.enum(companionMemoryScopes)),
          ttlDays: integer(1, 3650),
          supersedesMemoryIds: mapped(z._default(z.array(z.string()), []), (ids) => [...new Set(ids)]),
          ...matterFields(),
        }),
      ),
      MAX_CANDIDATES,
    ),
  }),
);

export type MemoryEvaluationCandidate = z.infer<typeof answerSchema>["candidates"][number];

/** Finds facts in what the member said, and leaves it to this computer to keep them. */
export interface CompanionMemoryEvaluator {
  evaluate(
    workspaceId: string,
    turns: readonly MemoryEvaluationTurn[],
    existing: readonly DigitalCompanionMemory[],
  ): Promise<readonly MemoryEvaluationCandidate[]>;
}

/** Refused whole when any candidate isn't as asked for: who breaks one rule may break others unseen. */
export function parseMemoryEvaluation(
  answer: unknown,
  turns: readonly MemoryEvaluationTurn[],
  existing: readonly Pick<DigitalCompanionMemory, "id">[],
): readonly MemoryEvaluationCandidate[] {
  const { candidates } = parse(answerSchema, answer, INVALID);
  const sequences = new Set(turns.map(({ sourceSequence }) => sourceSequence));
  const ids = new Set(existing.map(({ id }) => id));
  // With turns 4 and 5, a candidate that cites 6 is unfounded. One that supersedes nothing passes
  // the second test, as `every` holds for an empty list.
  const isFounded = ({ sourceSequence, supersedesMemoryIds }: MemoryEvaluationCandidate) =>
    sequences.has(sourceSequence) && supersedesMemoryIds.every((id) => ids.has(id));
  if (!candidates.every(isFounded)) throw new Error(INVALID);
  return candidates;
}

export function createCompanionMemoryEvaluator(
  client: ControlPlaneClient,
  identity: Pick<DesktopAuthService, "status" | "requireSession">,
): CompanionMemoryEvaluator {
  const scopeOf = workspaceScope(
    identity,
    { denied: "DIGITAL_COMPANION_SCOPE_DENIED", isForAll: true },
    client,
  );
  return {
    async evaluate(workspaceId, turns, existing) {
      // Without turns neither the scope nor the service is asked.
      if (turns.length === 0) return [];
      const { api } = await scopeOf(workspaceId);
      const shown = existing.slice(0, MAX_SHOWN);
      // Fields are picked one by one, so anything else a turn or fact carries stays here. Kinds go
      // out in capitals, and the schema lowers those that come back.
      const answer = await api.extractPersonalCompanionMemoriesV2({
        turns: turns.map(({ sourceSequence, text: said }) => ({ sourceSequence, text: said })),
        existingMemories: shown.map(({ id, kind, memoryKey, summary, content }) => ({
          id,
          kind: kind.toUpperCase(),
          memoryKey,
          summary,
          content,
        })),
      });
      // Takes `shown` and not `existing`: an id that was never sent can't be a founded answer.
      return parseMemoryEvaluation(answer, turns, shown);
    },
  };
}
