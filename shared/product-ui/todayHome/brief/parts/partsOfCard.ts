/*
 * Turns the labelled texts of an analysis card into a small tree of typed parts, judging each
 * section by its form. Sections that are all figures merge into one metric part, and short
 * labelled facts into one facet part; otherwise each section keeps a part of its own. The tree
 * then goes through presentBriefCards, which picks the components, for cards whose stored layout
 * is plain.
 */
import type {
  TodayBriefAnalysisCard,
  TodayBriefCardSection,
} from "@corvane/client-sdk/todayHome/brief/document.ts";
import type { TodayBriefEdition } from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import { presentBriefCards, type BriefCardSpec, type BriefPart } from "./presentation.ts";
import { workStatusKind } from "./status.ts";

type Elements = Readonly<Record<string, { readonly type: string; readonly children?: readonly string[] }>>;

const PLAIN = ["Stack", "Text", "Panel", "Heading", "Button"];

/** Whether a layout only puts a card's texts one below the other. */
const isPlainLayout = (elements: Elements, id: string): boolean =>
  (elements[id]?.children ?? []).every(
    (child) => PLAIN.includes(elements[child]?.type ?? "") && isPlainLayout(elements, child),
  );

/**
 * A number with an optional unit of up to 12 characters that holds no further digits: "18 files"
 * gives 18 and "files". "10:30" fails, because a unit can't start with a colon.
 */
const FIGURE = /^([+-]?\d+(?:\.\d+)?)\s*([^\d\s.,:/-][^\d]{0,11})?$/;
/**
 * Anchored at the start only, so a label may go on after its date or time.
 */
const TIME = /^(?:20\d\d-\d\d-\d\d|\d{1,2}:\d\d|\d{1,2}月\d{1,2}日)/;
/**
 * Must match the whole label: "2", "2.", "2)" and "第2步" all give 2.
 */
const ORDINAL = /^(?:第\s*)?(\d{1,2})(?:[.、)]|\s*步)?$/;
const MAX_FACET = 48;

const figureOf = ({ label, text }: TodayBriefCardSection) => {
  // Commas between thousands go first, so "1,200 kg" reads as 1200 and "kg".
  const [, value, unit = ""] = FIGURE.exec(text.replace(/(?<=\d),(?=\d{3})/g, "")) ?? [];
  return label && value !== undefined ? { label, value: Number(value), unit } : undefined;
};

/**
 * The first match wins: status, then time, then ordinal, then the section's own role. A label that
 * is used up as a status or ordinal is emptied, so that it isn't shown twice.
 */
function partOf(section: TodayBriefCardSection): BriefPart {
  const { label = "", text, visualRole } = section;
  const made = (kind: string, props = {}) => ({ type: "TextPart", props: { kind, label, text, ...props } });
  const statusKind = workStatusKind(label);
  if (statusKind) return made("status", { label: "", status: label, statusKind });
  if (TIME.test(label)) return made("timeline");
  const ordinal = ORDINAL.exec(label)?.[1];
  if (ordinal !== undefined) return made("list", { label: "", ordinal: Number(ordinal) });
  return made(visualRole === "step" ? "checklist" : (visualRole ?? "prose"));
}

/** What the texts of a card are, as far as their form tells: figures, steps, dates, or short facts. */
export function partsOfBriefCard({ summary, policy }: TodayBriefAnalysisCard): BriefCardSpec {
  const sections = policy?.sections ?? [];
  // Metrics that a section brings along win over a figure read from its text.
  const figures = sections.flatMap((section) => section.metrics ?? figureOf(section) ?? []);
  const isFacets =
    sections.length > 1 &&
    sections.every(({ label, text, visualRole }) => label && text.length <= MAX_FACET && !visualRole) &&
    sections.every((section) => partOf(section).props["kind"] === "prose");
  let parts = sections.map(partOf);
  // With "18 files" beside "late" there is one figure for two sections, so no metric part is made
  // and the facet test decides.
  if (figures.length > 0 && figures.length === sections.length)
    parts = [{ type: "MetricPart", props: { kind: "comparison", rows: figures } }];
  else if (isFacets) {
    const rows = sections.map(({ label, text }) => ({ label, display: text }));
    parts = [{ type: "FacetPart", props: { kind: "facets", rows } }];
  }
  // The length check matters, since every() is true for an empty array.
  const isList = parts.length > 0 && parts.every(({ props }) => props["kind"] === "list");
  const ids = parts.map((_, index) => `part-${index}`);
  const group = {
    type: "Group",
    props: { kind: isList ? "list" : "stack", count: ids.length },
    children: ids,
  };
  // The same conditions guard the elements below, so no child id points to an element that isn't
  // there.
  const children = [...(summary ? ["insight"] : []), ...(ids.length > 0 ? ["parts"] : [])];
  return {
    root: "card",
    elements: {
      card: { type: "BriefCard", props: {}, children },
      ...(summary && { insight: { type: "Insight", props: { text: summary } } }),
      ...(ids.length > 0 && { parts: group }),
      ...Object.fromEntries(parts.map((part, index) => [`part-${index}`, part])),
    },
  };
}

/** By card, for those whose layout has arranged nothing. */
export function plainCardParts(edition: TodayBriefEdition | undefined): ReadonlyMap<string, BriefCardSpec> {
  const { playground, analysis } = edition?.harness ?? {};
  if (!playground || !analysis) return new Map();
  const plain = analysis.cards.filter(({ id }) => isPlainLayout(playground.spec.elements, id));
  // Both steps keep the order and number of cards, which lets the index lead back to the card's
  // id.
  const shown = presentBriefCards(plain.map(partsOfBriefCard));
  return new Map(shown.map((spec, index) => [plain[index]?.id ?? "", spec]));
}
