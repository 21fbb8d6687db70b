/*
 * Builds a page straight from the cards' content, without any layout from a model. Each card
 * becomes a small element tree of summary, points and button under a Card element that has the
 * card's own id. The trees go through normalizeTodayBriefCatalogLayout, are merged under one Page
 * and end in parseJsonRenderSpec. The merge puts all elements into one map, so generated ids have
 * to be unique across the cards and not just within one.
 */
import { parseJsonRenderSpec, type StaticViewSpec } from "../../../structuredViews/catalog.ts";
import { TODAY_BRIEF_PAGE_ID, type TodayBriefContentCard } from "../content.ts";
import { normalizeTodayBriefCatalogLayout, type BoundElement } from "./cardStyles.ts";

/** A plain page that shows the whole content of the cards, for when there is no other layout. */
export function readableBriefSpec(cards: readonly TodayBriefContentCard[]): StaticViewSpec {
  const cardIds = cards.map(({ id }) => id);
  // Counts on across cards: one with a summary, two points and a button takes 0 to 4 (text, two
  // panels, stack, button), and the next card starts at 5.
  let next = 0;
  function newId(): string {
    const id = `brief-node-${next}`;
    next += 1;
    // A number whose id belongs to a card is skipped, as the merge would otherwise let one element
    // replace the other.
    return cardIds.includes(id) ? newId() : id;
  }

  const rows = cards.map((card) => {
    const { id, title, eyebrow, summary, points, nextStep } = card;
    const elements = new Map<string, BoundElement>();
    const add = (element: BoundElement, elementId = newId()) => {
      elements.set(elementId, element);
      return elementId;
    };
    const children: string[] = [];
    if (summary) children.push(add({ type: "Text", props: { text: summary } }));
    if (points.length > 0) {
      const panels = points.map(({ label, text }) =>
        add({
          type: "Panel",
          props: { ...(label && { title: label }), description: text, variant: label ? "rail" : "plain" },
        }),
      );
      children.push(add({ type: "Stack", props: { gap: "medium" }, children: panels }));
    }
    if (nextStep) children.push(add({ type: "Button", props: { label: nextStep.label } }));
    const hasPoints = points.length > 0;
    const props = {
      title,
      ...(eyebrow && { eyebrow }),
      variant: hasPoints ? "soft" : "outline",
      layout: hasPoints ? "stack" : "split",
      tone: "teal",
      width: "reading",
    };
    add({ type: "Card", props, children }, id);
    return { id, spec: { root: id, elements: Object.fromEntries(elements) } };
  });

  const styled = normalizeTodayBriefCatalogLayout({ version: 1, cards: rows });
  const page = { type: "Page", props: { background: "gradient" }, children: cardIds };
  return parseJsonRenderSpec({
    root: TODAY_BRIEF_PAGE_ID,
    elements: Object.fromEntries([
      [TODAY_BRIEF_PAGE_ID, page],
      ...styled.cards.flatMap(({ spec }) => Object.entries(spec.elements)),
    ]),
  });
}
