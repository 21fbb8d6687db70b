import { parseJsonRenderSpec, type StaticViewSpec } from "@corvane/client-sdk/structuredViews/catalog.ts";
import {
  TODAY_BRIEF_PAGE_ID,
  type TodayBriefContentCard,
} from "@corvane/client-sdk/todayHome/brief/content.ts";
import {
  createTodayBriefPlaygroundDocument,
  type TodayBriefDocumentRequest,
  type TodayBriefPlaygroundDocument,
} from "@corvane/client-sdk/todayHome/brief/document.ts";
import type { TodayBriefFact } from "@corvane/client-sdk/todayHome/brief/facts.ts";
import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";
import { todayBriefPlaygroundCardSpec } from "@corvane/client-sdk/todayHome/brief/layout/cardSpec.ts";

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

/** One card of a page as a page of its own. */
export function documentOfCard(
  page: StaticViewSpec,
  card: TodayBriefContentCard,
  request: TodayBriefDocumentRequest,
): TodayBriefPlaygroundDocument {
  const { elements } = todayBriefPlaygroundCardSpec(page, card.id);
  const root = { type: "Page", props: { background: "gradient" }, children: [card.id] } as const;
  const spec = { root: TODAY_BRIEF_PAGE_ID, elements: { ...elements, [TODAY_BRIEF_PAGE_ID]: root } };
  return createTodayBriefPlaygroundDocument({ version: 1, content: [card], spec }, request);
}

/** The document without the cards whose facts have been withdrawn since; nothing when none is left. */
export function withoutWithdrawnCards(
  { playground: { content, spec } }: TodayBriefPlaygroundDocument,
  request: TodayBriefDocumentRequest,
): TodayBriefPlaygroundDocument | undefined {
  const known = new Set(request.facts.facts.map(({ key }) => key));
  const kept = content.filter(({ factKeys }) => factKeys.every((key) => known.has(key)));
  if (kept.length === 0) return undefined;
  if (kept.length === content.length)
    return createTodayBriefPlaygroundDocument({ version: 1, content, spec }, request);
  return joinBriefCards(
    kept.map((card) => documentOfCard(spec, card, request)),
    request,
  );
}

/** One document with the cards of all. Elements whose ids clash are renamed. */
export function joinBriefCards(
  documents: readonly TodayBriefPlaygroundDocument[],
  request: TodayBriefDocumentRequest,
): TodayBriefPlaygroundDocument {
  const [only, ...others] = documents;
  if (only && others.length === 0) return createTodayBriefPlaygroundDocument(only.playground, request);
  const elements = new Map<string, StaticViewSpec["elements"][string]>();
  const content: TodayBriefContentCard[] = [];
  for (const { playground } of documents) {
    for (const card of playground.content) {
      const cut = todayBriefPlaygroundCardSpec(playground.spec, card.id);
      const ids = new Map<string, string>();
      const taken = new Set([...elements.keys(), TODAY_BRIEF_PAGE_ID]);
      // The card itself comes first.
      for (const id of Object.keys(cut.elements)) {
        let free = id;
        while (taken.has(free)) free = `joined-${free}`;
        taken.add(free);
        ids.set(id, free);
      }
      const idOf = (id: string) => ids.get(id) ?? id;
      for (const [id, { children, ...element }] of Object.entries(cut.elements))
        elements.set(idOf(id), { ...element, ...(children && { children: children.map(idOf) }) });
      content.push({ ...card, id: idOf(card.id) });
    }
  }
  elements.set(TODAY_BRIEF_PAGE_ID, {
    type: "Page",
    props: { background: "gradient" },
    children: content.map(({ id }) => id),
  });
  const spec = parseJsonRenderSpec({ root: TODAY_BRIEF_PAGE_ID, elements: Object.fromEntries(elements) });
  return createTodayBriefPlaygroundDocument({ version: 1, content, spec }, request);
}
