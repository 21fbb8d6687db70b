/*
 * Decides card by card what of a composed document may be shown. Each card is measured against the
 * quotes and source texts it rests on: a bad title or an ungrounded claim drops it, while a bad
 * summary, point, line or button is only cut out. A card that passes untouched keeps its own
 * layout; one that lost something, or whose layout shows a figure of its own, is rebuilt with a
 * plain one. The survivors are joined into one document again.
 */
import type { StaticViewSpec } from "../../../structuredViews/catalog.ts";
import { isRecord, present } from "../../../validation/values.ts";
import type { TodayBriefContentCard } from "../content.ts";
import {
  createTodayBriefPlaygroundDocument,
  type TodayBriefAnalysisCard,
  type TodayBriefPlaygroundDocument,
} from "../document.ts";
import type { TodayBriefFacts } from "../facts.ts";
import { textsIn } from "../layout/catalog.ts";
import { documentOfCard, joinBriefCards } from "../layout/joinCards.ts";
import { readableBriefSpec } from "../layout/readable.ts";
import type { TodayBriefMaterials } from "../materials.ts";
import { todayBriefEvidenceText } from "../sources.ts";
import { todayBriefSourceTexts } from "../sourceTexts.ts";
import { briefSentences, hasConversationGroundedQuote, hasUnbackedScopeClaim } from "../validation/claims.ts";
import { createForeignAmountTest } from "../validation/numbers.ts";
import { todayBriefCardTexts } from "./cards.ts";

type Context = { readonly input: TodayBriefMaterials; readonly facts: TodayBriefFacts };

const isConversation = (id: string) => id.startsWith("conversation:");

const evidenceOf = ({ factKeys }: TodayBriefAnalysisCard, { facts: { facts } }: Context) =>
  facts.filter(({ key }) => factKeys.includes(key)).flatMap(({ evidence }) => evidence);

/** What a card rests on, word for word. How a fact puts it is a model's wording, and proves no amount. */
function quotedText(card: TodayBriefAnalysisCard, context: Context): string {
  const texts = new Map(todayBriefEvidenceText(context.input));
  // The full text of each source counts beside the quotes, so an amount is backed even when it
  // stands outside the quoted sentence. A source without text adds an empty line.
  return [
    ...evidenceOf(card, context).map(({ quote }) => quote),
    ...card.sourceIds.map((id) => texts.get(id) ?? ""),
  ].join("\n");
}

function textOf({ title, summary = "", policy }: TodayBriefAnalysisCard): string {
  const items = (policy?.sections ?? []).map(({ label = "", text }) => ({ label, text }));
  const labels = items.map(({ label }) => label);
  // As blocks are always given here, todayBriefCardTexts ignores the insight, which is why the
  // summary is joined in separately.
  const texts = todayBriefCardTexts({ insight: summary, blocks: [{ type: "facts", items }] });
  return [title, summary, ...labels, ...texts].join("\n");
}

/** A reviewer is a model too: what can be reckoned is checked once more. */
function isAcceptable(card: TodayBriefAnalysisCard, context: Context): boolean {
  const { factKeys, sourceIds } = card;
  const { input, facts } = context;
  const evidence = evidenceOf(card, context);
  // The facts' own wording is let in here, unlike in quotedText, because this text backs claims of
  // scope and not amounts.
  const known = [
    ...facts.facts.filter(({ key }) => factKeys.includes(key)).map(({ text }) => text),
    ...evidence.map(({ quote }) => quote),
    ...todayBriefSourceTexts(input, sourceIds),
  ].join("\n");
  if (hasUnbackedScopeClaim(textOf(card), known, input.sourceCoverage ?? [])) return false;
  // One source that is no conversation is enough to pass. A card without sources goes on to the
  // quote test, as every is true for an empty list.
  if (!sourceIds.every(isConversation)) return true;
  const quotes = evidence.flatMap(({ sourceId, quote }) =>
    briefSentences(quote).map((sentence) => ({ sourceId, quote: sentence.trim() })),
  );
  return hasConversationGroundedQuote({ sourceIds, grounding: { evidence: quotes } }, input);
}

type AmountTest = ReturnType<typeof createForeignAmountTest>;

/** Whether a layout's properties show an amount or a figure of its own. */
function showsForeign(value: unknown, amounts: AmountTest): boolean {
  if (typeof value === "number") return amounts.isNumber(value);
  if (Array.isArray(value)) return value.some((each) => showsForeign(each, amounts));
  if (!isRecord(value)) return false;
  const { value: figure, suffix, valueLabel, ...others } = value;
  // "18 / 21" is drawn as 86 per cent.
  const [, part, whole] = /^(\d+) ?\/ ?(\d+)$/.exec(String(valueLabel)) ?? [];
  // "3/4" is tested as 3 and 4, and the drawn figure must lie within 1 of 75; the percentage
  // itself need not stand in the source.
  if (typeof figure === "number" && part !== undefined && whole !== undefined)
    return (
      [part, whole].some((each) => amounts.isNumber(Number(each))) ||
      Math.abs((Number(part) / Number(whole)) * 100 - figure) > 1 ||
      showsForeign(others, amounts)
    );
  if (typeof figure === "number" && typeof suffix === "string" && suffix !== "")
    return amounts.isInText(`${figure}${suffix}`) || showsForeign(others, amounts);
  return Object.values(value).some((each) => showsForeign(each, amounts));
}

const isForeignLayout = ({ elements }: StaticViewSpec, amounts: AmountTest): boolean =>
  Object.values(elements).some(
    ({ type, props }) =>
      type !== "Grid" && (amounts.isInText(textsIn(props).join("\n")) || showsForeign(props, amounts)),
  );

/**
 * What of a composed document may be shown and kept: the cards that pass, without lines, points and buttons that name an
 * amount of their own, and with a plain layout where theirs does. Nothing when no card is left.
 */
export function acceptTodayBriefDocument(
  { playground, analysis, ...document }: TodayBriefPlaygroundDocument,
  context: Context,
): TodayBriefPlaygroundDocument | undefined {
  const request = { ...document, facts: context.facts };
  const accepted = analysis.cards.flatMap((card, index) => {
    // Cards and content are matched by index, which holds because
    // createTodayBriefPlaygroundDocument maps one from the other in order.
    const written = playground.content[index];
    const source = quotedText(card, context);
    const amounts = createForeignAmountTest(source);
    if (!written || amounts.isInExplanation(card.title) || !isAcceptable(card, context)) return [];
    const { eyebrow = "", nextStep } = written;
    const summary = amounts.isInExplanation(written.summary ?? "") ? undefined : written.summary;
    const points = written.points.filter(
      ({ label = "", text }) => !amounts.isInExplanation(`${label}\n${text}`),
    );
    // A card that came without summary and points is whole too, so the next check leaves it alone.
    const isWhole = summary === written.summary && points.length === written.points.length;
    // A title that explains nothing any more is no card.
    if (!isWhole && !summary && points.length === 0) return [];
    // Stricter than for summary and points, where a figure may follow from the source: with 246
    // and 182 given, a difference of 64 passes there but not here.
    const hasLine = !amounts.isInText(eyebrow);
    const hasStep = !nextStep || !amounts.isInText(`${nextStep.label}\n${nextStep.prompt}`);
    const own = documentOfCard(playground.spec, written, request);
    // A chart may show what the text counts.
    const figures = createForeignAmountTest(`${source}\n${textOf(card)}`);
    if (isWhole && hasLine && hasStep && !isForeignLayout(own.playground.spec, figures)) return [own];
    const kept = present({
      ...written,
      summary,
      points,
      eyebrow: hasLine ? written.eyebrow : undefined,
      nextStep: hasStep ? nextStep : undefined,
    }) as TodayBriefContentCard;
    // The old layout may still draw what was cut, so it is replaced as a whole and the document
    // rebuilt from the kept card.
    const plain = { version: 1, content: [kept], spec: readableBriefSpec([kept]) } as const;
    return [createTodayBriefPlaygroundDocument(plain, request)];
  });
  return accepted.length > 0 ? joinBriefCards(accepted, request) : undefined;
}
