import type { TodayBriefFacts } from "./facts.ts";
import type { TodayBriefEvidence, TodayBriefMaterials } from "./materials.ts";
import { comparableBriefText } from "./sources.ts";

const MAX_EVIDENCE = 300;

/** The evidence whose quotes are the member's own words in a conversation. */
export function todayBriefHarnessUserEvidence(
  { conversations }: Pick<TodayBriefMaterials, "conversations">,
  { facts }: TodayBriefFacts,
): TodayBriefEvidence[] {
  const excerpts = new Map<string, string>(
    conversations.flatMap(({ id, userExcerpt }) =>
      userExcerpt ? [[`conversation:${id}`, comparableBriefText(userExcerpt)] as const] : [],
    ),
  );
  const kept = new Map<string, TodayBriefEvidence>();
  for (const { kind, evidence } of facts) {
    if (kind === "profile") continue;
    for (const { sourceId, quote } of evidence) {
      if (excerpts.get(sourceId)?.includes(comparableBriefText(quote)))
        kept.set(`${sourceId}\n${quote}`, { sourceId, quote });
    }
  }
  return [...kept.values()].slice(0, MAX_EVIDENCE);
}
