/*
 * Tells the member's own words from the rest of what a quote may come from, by testing quotes
 * against `userExcerpt`. One function filters the evidence of facts, the other picks quotes from
 * the profile's entries for a single conversation. The first compares normalised text, so width,
 * white space and capitals don't matter; the second wants the exact characters.
 */
import type { TodayBriefFacts } from "./facts.ts";
import type { TodayBriefConversationSource, TodayBriefEvidence, TodayBriefMaterials } from "./materials.ts";
import { comparableBriefText } from "./sources.ts";

const MAX_EVIDENCE = 300;

/** The evidence whose quotes are the member's own words in a conversation. */
export function todayBriefHarnessUserEvidence(
  { conversations }: Pick<TodayBriefMaterials, "conversations">,
  { facts }: TodayBriefFacts,
): TodayBriefEvidence[] {
  // A conversation without the member's words gets no entry, so evidence that cites it fails the
  // lookup below, as does evidence from any other kind of source.
  const excerpts = new Map<string, string>(
    conversations.flatMap(({ id, userExcerpt }) =>
      userExcerpt ? [[`conversation:${id}`, comparableBriefText(userExcerpt)] as const] : [],
    ),
  );
  // Keyed by source and quote, so that a quote which several facts cite counts once against the
  // limit.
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

const MAX_ORIGIN = 80;
const MAX_QUOTE = 180;
const MAX_LINES = 3;
const MAX_TEXT = 540;

/** The member's words in a conversation that their profile rests on, as far as they fit a few lines. */
export function todayProfileConversationQuotes(
  { profile }: Pick<TodayBriefMaterials, "profile">,
  { id, origin = "", userExcerpt }: TodayBriefConversationSource,
): string[] {
  if (origin === "" || origin.length > MAX_ORIGIN || userExcerpt === undefined) return [];
  const taken = new Set<string>();
  const { entries = [], dismissedKeys = [] } = profile ?? {};
  for (const { key, evidence } of entries) {
    if (dismissedKeys.includes(key)) continue;
    for (const { sourceId, quote } of evidence) {
      const isQuoted = sourceId === `conversation:${id}` && userExcerpt.includes(quote);
      if (!isQuoted || quote === "" || quote.length > MAX_QUOTE) continue;
      // The limits hold for all quotes together, line breaks included: three of 180 characters
      // come to 542, so the third is left out. A shorter one after it may still fit.
      const text = [...taken, quote].join("\n");
      if (text.length <= MAX_TEXT && text.split("\n").length <= MAX_LINES) taken.add(quote);
    }
  }
  return [...taken];
}
