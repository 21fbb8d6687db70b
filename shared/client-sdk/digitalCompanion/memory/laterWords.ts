import type { DigitalCompanionMemory } from "./items.ts";
import { isKnown, isWish } from "./rules.ts";

type Memories = readonly DigitalCompanionMemory[];

/**
 * What has been said against a fact since. What the user has asked for stays beside it until they decide, so whoever
 * tells facts asks here, and tells only what holds now, or that first.
 */
export function laterWords(
  memories: Memories,
): (fact: Pick<DigitalCompanionMemory, "id">) => DigitalCompanionMemory | undefined {
  const byId = new Map(memories.map((memory) => [memory.id, memory]));
  /** What has replaced a fact may have been replaced itself. */
  function currentOf(id: string): DigitalCompanionMemory | undefined {
    const seen = new Set<DigitalCompanionMemory>();
    let memory = byId.get(id);
    while (memory?.status === "superseded" && !seen.has(memory)) {
      seen.add(memory);
      memory = byId.get(memory.supersededById ?? "");
    }
    return memory && isKnown(memory) ? memory : undefined;
  }
  const later = new Map<string, DigitalCompanionMemory>();
  for (const memory of memories) {
    const other = isKnown(memory) ? currentOf(memory.supersededById ?? "") : undefined;
    // The user may have said the older one again, or corrected it.
    if (other && memory.lastConfirmedAt > other.lastConfirmedAt) later.set(other.id, memory);
    else if (other && other !== memory && later.get(other.id) !== memory) later.set(memory.id, other);
  }
  return ({ id }) => later.get(id);
}

/**
 * The facts with what has been said against them since in their place. Outdated ones come last, each with the id of
 * the one without which it would mislead; they are left out where that isn't among the facts that may be told.
 */
export function currentFirst<Fact extends Pick<DigitalCompanionMemory, "id">>(
  facts: readonly Fact[],
  tellable: readonly Fact[],
  memories: Memories,
): (Fact & { readonly laterId?: string })[] {
  const laterWord = laterWords(memories);
  const byId = new Map(tellable.map((fact) => [fact.id, fact]));
  const current = new Set<Fact>();
  const outdated = new Map<Fact, string>();
  for (const fact of facts) {
    let told: Fact | undefined = fact;
    while (told && !outdated.has(told)) {
      const later = laterWord(told);
      if (!later) {
        current.add(told);
        break;
      }
      outdated.set(told, later.id);
      told = byId.get(later.id);
    }
  }
  const earlier = Array.from(outdated, ([fact, laterId]) => ({ ...fact, laterId }));
  return [...current, ...earlier.filter(({ laterId }) => byId.has(laterId)).toReversed()];
}

/** What holds now, for lists that have no room for all: wishes, then what has changed, then what was only noticed. */
export function heldFacts(facts: Memories, memories: Memories): DigitalCompanionMemory[] {
  const rank = (fact: DigitalCompanionMemory) => (isWish(fact) ? 0 : fact.replaces ? 1 : 2);
  const sorted = facts.toSorted((one, other) => rank(one) - rank(other));
  return currentFirst(sorted, facts, memories).filter(({ laterId }) => laterId === undefined);
}
