/*
 * Takes pages apart into single-card documents and puts such documents together as one page.
 * Dropping withdrawn cards uses both: the cards that remain are cut out one by one and then
 * joined. Whichever way is taken, the result is created anew against the request that was passed
 * in.
 */
import { parseJsonRenderSpec, type StaticViewSpec } from "../../../structuredViews/catalog.ts";
import { TODAY_BRIEF_PAGE_ID, type TodayBriefContentCard } from "../content.ts";
import {
  createTodayBriefPlaygroundDocument,
  type TodayBriefDocumentRequest,
  type TodayBriefPlaygroundDocument,
} from "../document.ts";
import { todayBriefPlaygroundCardSpec } from "./cardSpec.ts";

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
  // One missing fact is enough to drop a card, while a card without fact keys stays.
  const kept = content.filter(({ factKeys }) => factKeys.every((key) => known.has(key)));
  if (kept.length === 0) return undefined;
  // With no card dropped, the page keeps its spec, including its own root, instead of being
  // rebuilt by a join.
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
      // The page's id is reserved because the page is set last and would overwrite a card's
      // element of that name.
      const taken = new Set([...elements.keys(), TODAY_BRIEF_PAGE_ID]);
      // The card itself comes first.
      for (const id of Object.keys(cut.elements)) {
        let free = id;
        // If a is taken, the next one becomes joined-a, and a third joined-joined-a. New names are
        // reserved too, so a later element that was already called joined-a moves on as well.
        while (taken.has(free)) free = `joined-${free}`;
        taken.add(free);
        ids.set(id, free);
      }
      const idOf = (id: string) => ids.get(id) ?? id;
      // Names for the whole card are settled before this loop, since a parent lists children that
      // come after it.
      for (const [id, { children, ...element }] of Object.entries(cut.elements))
        elements.set(idOf(id), { ...element, ...(children && { children: children.map(idOf) }) });
      // The content takes the new id too, or it would no longer match the card's element in the
      // spec.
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
