import type { TodayBriefAnalysisCard, TodayBriefPlaygroundDocument } from "../document.ts";
import type { TodayBriefFacts } from "../facts.ts";
import type { TodayBriefMaterials } from "../materials.ts";
import { todayBriefSourceTexts } from "../sourceTexts.ts";
import { briefSentences, hasConversationGroundedQuote, hasUnbackedScopeClaim } from "../validation/claims.ts";
import { todayBriefNumberValues } from "../validation/numbers.ts";
import { todayBriefCardTexts } from "./cards.ts";

type Context = { readonly input: TodayBriefMaterials; readonly facts: TodayBriefFacts };

const isConversation = (id: string) => id.startsWith("conversation:");

/** A reviewer is a model too: what can be reckoned is checked once more. */
function isAcceptable(
  { title, summary = "", policy, factKeys, sourceIds }: TodayBriefAnalysisCard,
  { input, facts: { facts } }: Context,
): boolean {
  const cited = facts.filter(({ key }) => factKeys.includes(key));
  const evidence = cited.flatMap((fact) => fact.evidence);
  const known = [
    ...cited.map(({ text }) => text),
    ...evidence.map(({ quote }) => quote),
    ...todayBriefSourceTexts(input, sourceIds),
  ].join("\n");
  const items = (policy?.sections ?? []).map(({ label = "", text }) => ({ label, text }));
  const texts = todayBriefCardTexts({ insight: summary, blocks: [{ type: "facts", items }] });
  const text = [title, summary, ...texts].join("\n");

  const amounts = todayBriefNumberValues(known);
  if ([...todayBriefNumberValues(text)].some((amount) => !amounts.has(amount))) return false;
  if (hasUnbackedScopeClaim(text, known, input.sourceCoverage ?? [])) return false;
  if (!sourceIds.every(isConversation)) return true;
  const quotes = evidence.flatMap(({ sourceId, quote }) =>
    briefSentences(quote).map((sentence) => ({ sourceId, quote: sentence.trim() })),
  );
  return hasConversationGroundedQuote({ sourceIds, grounding: { evidence: quotes } }, input);
}

/** The cards of a composed document that may be shown and kept. */
export const acceptedTodayBriefCards = (
  { analysis }: Pick<TodayBriefPlaygroundDocument, "analysis">,
  context: Context,
): readonly string[] => analysis.cards.filter((card) => isAcceptable(card, context)).map(({ id }) => id);
