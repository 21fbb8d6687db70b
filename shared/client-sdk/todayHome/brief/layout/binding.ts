import { parseJsonRenderSpec, type StaticViewSpec } from "../../../structuredViews/catalog.ts";
import { hasExactKeys, isRecord, isString } from "../../../validation/values.ts";
import type { TodayBriefAnalysisCard } from "../document.ts";
import type { TodayBriefFacts } from "../facts.ts";
import type { BoundCardSpec, TodayBriefCatalogLayout } from "./cardStyles.ts";

/** Layouts whose texts are references into their card's content, so that no model can change a word of it. */

export interface BriefContentReference {
  readonly $brief: string;
}

export const briefContentRef = (key: string): BriefContentReference => ({ $brief: key });

const isReference = (value: unknown): value is BriefContentReference =>
  isRecord(value) && hasExactKeys(value, ["$brief"]) && isString(value["$brief"]);

/** What a card's layout may refer to, by key: texts, and lists of figures. */
export function todayBriefCatalogContent(
  { title, eyebrow, summary, policy, factKeys }: TodayBriefAnalysisCard,
  { facts }: TodayBriefFacts,
): ReadonlyMap<string, unknown> {
  const content = new Map<string, unknown>([["title", title]]);
  if (eyebrow) content.set("eyebrow", eyebrow);
  if (summary) content.set("summary", summary);
  for (const [index, { label, text, metrics }] of (policy?.sections ?? []).entries()) {
    if (label) content.set(`section:${index}:label`, label);
    content.set(`section:${index}:text`, text);
    if (metrics && metrics.length > 0) content.set(`section:${index}:metrics`, metrics);
  }
  // A card without a text of its own is told by its facts.
  if (!summary && !policy) {
    for (const { key, text } of facts) if (factKeys.includes(key)) content.set(`fact:${key}`, text);
  }
  return content;
}

/** The texts that a layout must show. */
const isBody = (key: string) =>
  key === "summary" || key.startsWith("fact:") || /^section:\d+:text$/.test(key);

/** The layout with its texts. Fails for a key that the content doesn't have, and when body text is left out. */
export function resolveTodayBriefCatalogSpec(
  { root, elements }: BoundCardSpec,
  card: TodayBriefAnalysisCard,
  facts: TodayBriefFacts,
): StaticViewSpec {
  const content = todayBriefCatalogContent(card, facts);
  const used = new Set<string>();
  const resolve = (value: unknown): unknown => {
    if (isReference(value)) {
      if (!content.has(value.$brief)) throw new Error("INVALID_SPEC");
      used.add(value.$brief);
      return content.get(value.$brief);
    }
    if (Array.isArray(value)) return value.map(resolve);
    if (!isRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, resolve(member)]));
  };
  const resolved = Object.entries(elements).map(([id, element]) => [
    id,
    { ...element, props: resolve(element.props) },
  ]);
  if ([...content.keys()].some((key) => isBody(key) && !used.has(key))) throw new Error("INVALID_SPEC");
  return parseJsonRenderSpec({ root, elements: Object.fromEntries(resolved) });
}

/** One layout for each card, all of which bind to their content; anything else fails. */
export function parseTodayBriefCatalogLayout(
  value: unknown,
  cards: readonly TodayBriefAnalysisCard[],
  facts: TodayBriefFacts,
): TodayBriefCatalogLayout {
  const refuse = (): never => {
    throw new Error("INVALID_SPEC");
  };
  if (!isRecord(value) || !hasExactKeys(value, ["version", "cards"]) || value["version"] !== 1)
    return refuse();
  const rows = value["cards"];
  if (!Array.isArray(rows) || rows.length !== cards.length) return refuse();
  const seen = new Set<string>();
  for (const row of rows as readonly unknown[]) {
    if (!isRecord(row) || !hasExactKeys(row, ["id", "spec"])) return refuse();
    const card = cards.find(({ id }) => id === row["id"]);
    if (!card || seen.has(card.id)) return refuse();
    seen.add(card.id);
    resolveTodayBriefCatalogSpec(row["spec"] as BoundCardSpec, card, facts);
  }
  return value as unknown as TodayBriefCatalogLayout;
}
