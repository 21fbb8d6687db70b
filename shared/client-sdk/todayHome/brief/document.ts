import type { Locale } from "@corvane/localization/locales.ts";
import { parseJsonRenderSpec, type StaticViewSpec } from "../../structuredViews/catalog.ts";
import { present } from "../../validation/values.ts";
import { normalizeTodayBriefContent, type TodayBriefContentCard } from "./content.ts";
import type { TodayBriefFacts } from "./facts.ts";
import { TodayBriefPlaygroundFailure } from "./generationFailure.ts";

/** The cards of a brief and their layout. Everything else of a document follows from it. */
export interface TodayBriefPlayground {
  readonly version: 1;
  readonly content: readonly TodayBriefContentCard[];
  readonly spec: StaticViewSpec;
}

export interface TodayBriefCardSection {
  readonly label?: string;
  readonly text: string;
  /** What part it plays: "step", "comparison" and so on. */
  readonly visualRole?: string;
  readonly metrics?: readonly { readonly label: string; readonly value: number; readonly suffix?: string }[];
}

/** A card as screens and checks look at it. */
export interface TodayBriefAnalysisCard {
  readonly id: string;
  readonly title: string;
  readonly eyebrow?: string;
  readonly summary?: string;
  readonly factKeys: readonly string[];
  /** Where the facts come from, each source once. */
  readonly sourceIds: readonly string[];
  /** The label of the next step; `prompt` is what it says to the companion. */
  readonly nextStep?: string;
  readonly prompt?: string;
  readonly actions?: readonly { readonly id: string; readonly label: string; readonly intent?: unknown }[];
  readonly policy?: { readonly sections: readonly TodayBriefCardSection[]; readonly intent?: unknown };
}

export interface TodayBriefPlaygroundDocument {
  readonly version: 2;
  readonly format: "json-render";
  readonly playground: TodayBriefPlayground;
  readonly analysis: { readonly cards: readonly TodayBriefAnalysisCard[] };
  /** Of an older form; always empty. */
  readonly cards: readonly [];
  readonly generatedAt: string;
  readonly locale: Locale;
  readonly sourceSignature: string;
}

/** What a document is made for. */
export interface TodayBriefDocumentRequest {
  readonly facts: TodayBriefFacts;
  readonly generatedAt: string;
  readonly locale: Locale;
  readonly sourceSignature: string;
}

function analyse(
  { points, nextStep, ...card }: TodayBriefContentCard,
  { facts }: TodayBriefFacts,
): TodayBriefAnalysisCard {
  const evidence = facts.filter(({ key }) => card.factKeys.includes(key)).flatMap((fact) => fact.evidence);
  return present({
    ...card,
    sourceIds: [...new Set(evidence.map(({ sourceId }) => sourceId))],
    nextStep: nextStep?.label,
    prompt: nextStep?.prompt,
    policy: points.length > 0 ? { sections: points } : undefined,
  }) as TodayBriefAnalysisCard;
}

/** A page whose children are the cards in their order, each under its own id and title. */
function showsCards({ root, elements }: StaticViewSpec, cards: readonly TodayBriefContentCard[]): boolean {
  const { type, children = [] } = elements[root] ?? {};
  return (
    type === "Page" &&
    children.length === cards.length &&
    cards.every(({ id, title }, index) => {
      const element = elements[id];
      return children[index] === id && element?.type === "Card" && element.props["title"] === title;
    })
  );
}

/** Fails for cards that the request's facts don't carry, and for a layout that shows other cards. */
export function createTodayBriefPlaygroundDocument(
  { content, spec }: TodayBriefPlayground,
  request: TodayBriefDocumentRequest,
): TodayBriefPlaygroundDocument {
  const cards = normalizeTodayBriefContent(content, request);
  const layout = parseJsonRenderSpec(spec);
  if (!showsCards(layout, cards)) throw new TodayBriefPlaygroundFailure("INVALID");
  const { generatedAt, locale, sourceSignature } = request;
  return {
    version: 2,
    format: "json-render",
    playground: { version: 1, content: cards, spec: layout },
    analysis: { cards: cards.map((card) => analyse(card, request.facts)) },
    cards: [],
    generatedAt,
    locale,
    sourceSignature,
  };
}
