import type { TodayBriefContentCard } from "@corvane/client-sdk/todayHome/brief/content.ts";
import type { TodayBriefFact } from "@corvane/client-sdk/todayHome/brief/facts.ts";
import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";

/** Two cards that say the same are equal, whatever their ids. */
export const sameCardContent = (card: TodayBriefContentCard): string =>
  todayBriefSourceFingerprint({ ...card, id: undefined });

/** One card for each set of facts, the newest, under ids that differ. */
export function mergeVerifiedCards(cards: readonly TodayBriefContentCard[]): TodayBriefContentCard[] {
  const byFacts = new Map<string, TodayBriefContentCard>();
  for (const card of cards) {
    const key = todayBriefSourceFingerprint(card.factKeys.toSorted());
    const known = byFacts.get(key);
    if (!known || sameCardContent(known) !== sameCardContent(card)) byFacts.set(key, card);
  }
  const taken = new Set<string>();
  return Array.from(byFacts.values(), (card, index) => {
    let { id } = card;
    while (taken.has(id)) id = `accumulated-${index}-${id}`;
    taken.add(id);
    return { ...card, id };
  });
}

/** Facts that share a source, directly or through others, belong to one matter. */
export function briefFactGroups(facts: readonly TodayBriefFact[]): TodayBriefFact[][] {
  const groups = new Set<TodayBriefFact[]>();
  const bySource = new Map<string, TodayBriefFact[]>();
  for (const fact of facts) {
    const sources = fact.evidence.map(({ sourceId }) => sourceId);
    const related = sources.map((id) => bySource.get(id)).filter((group) => group !== undefined);
    const [first, ...others] = new Set(related);
    const group = first ?? [];
    groups.add(group);
    for (const other of others) {
      group.push(...other);
      groups.delete(other);
      for (const [id, owner] of bySource) if (owner === other) bySource.set(id, group);
    }
    group.push(fact);
    for (const id of sources) bySource.set(id, group);
  }
  return [...groups];
}
