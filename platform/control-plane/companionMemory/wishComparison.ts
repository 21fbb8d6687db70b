import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  explicitMemoryDraft,
  mergeMemoryDrafts,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { isKnown } from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import { changeFacts } from "./facts.ts";
import { contradictedFacts } from "./learning.ts";

type Memories = readonly DigitalCompanionMemory[];

/** An agent saves one at a time. More come from a desktop that has kept its memory by itself until now. */
const MAX_COMPARED = 5;

/** "Undo" brings back what was compared when it was new. */
function savedWishes(before: Memories, after: Memories): Memories {
  const known = new Set(before.map(({ id }) => id));
  const added = after.filter(
    (memory) =>
      !known.has(memory.id) &&
      isKnown(memory) &&
      memory.source === "explicit" &&
      memory.updatedAt === memory.learnedAt,
  );
  return added.length > MAX_COMPARED ? [] : added;
}

/**
 * What agents save with their tool is learned from no message, so nothing has asked yet what it makes untrue. That
 * happens here, once the desktop has its answer.
 */
export class WishComparison {
  readonly #plane: ControlPlane;
  readonly #stop = new AbortController();
  readonly #running = new Set<Promise<void>>();

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  begin(caller: WorkspaceCaller, before: Memories, after: Memories): void {
    for (const wish of savedWishes(before, after)) {
      const run = this.#compare({ ...caller, signal: this.#stop.signal }, wish)
        .catch((failure: unknown) => {
          // Until a model can be asked, both are told with their times.
          if (!(failure instanceof ApiError) && !this.#stop.signal.aborted)
            console.error("[control-plane] A remembered wish could not be compared.", failure);
        })
        .finally(() => this.#running.delete(run));
      this.#running.add(run);
    }
  }

  async stop(): Promise<void> {
    this.#stop.abort();
    await Promise.all(this.#running);
  }

  async #compare(caller: WorkspaceCaller, wish: DigitalCompanionMemory): Promise<void> {
    const supersedesMemoryIds = await contradictedFacts(this.#plane, caller, wish);
    if (supersedesMemoryIds.length === 0 || this.#stop.signal.aborted) return;
    const { sourceSequence, sourceSessionId, lastConfirmedAt: sourceOccurredAt } = wish;
    const draft = { ...explicitMemoryDraft(wish, sourceSequence), sourceOccurredAt, supersedesMemoryIds };
    changeFacts(this.#plane, caller, (memories) =>
      memories.some((memory) => memory.id === wish.id && isKnown(memory) && memory.content === wish.content)
        ? mergeMemoryDrafts(memories, [draft], caller, sourceSessionId, new Date(this.#plane.now()), newId)
        : memories,
    );
  }
}

export const wishComparison = serviceKey<WishComparison>("wish comparison");
