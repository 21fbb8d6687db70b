/*
 * Renders a stored layout inside a card after pruning it. One walk over the children drops
 * buttons, repeated summaries and emptied containers, and gathers the remaining texts. Those texts
 * then decide whether the summary and the card's description still need paragraphs of their own
 * above the layout.
 */
import type { TodayBriefPlayground } from "@corvane/client-sdk/todayHome/brief/document.ts";
import { textsIn } from "@corvane/client-sdk/todayHome/brief/layout/catalog.ts";
import { comparableBriefText } from "@corvane/client-sdk/todayHome/brief/sources.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import type { ReactNode } from "react";
import { renderElement } from "../../../structuredViews/renderElement.ts";
import { withoutTopicSource } from "./presentation.ts";

type Elements = TodayBriefPlayground["spec"]["elements"];

/**
 * What a layout shows in a card, without its buttons: the card has its own, which do something. The summary comes
 * first, unless the layout has a place for it.
 */
export function renderLayout(all: Elements, cardId: string, summary = ""): readonly ReactNode[] {
  const { elements: given } = withoutTopicSource({ root: cardId, elements: all });
  const elements = new Map<string, Elements[string]>();
  const texts: string[] = [];
  const keep = (id: string): boolean => {
    const element = given[id];
    // An element whose text is exactly the summary goes, and the opening paragraph shows it
    // instead. One that merely contains it stays, and then that paragraph is left out.
    if (!element || element.type === "Button" || (summary && element.props["text"] === summary)) return false;
    const children = element.children?.filter(keep);
    // A container goes once all its children are gone; a leaf, or one that was empty from the
    // start, stays.
    if (element.children?.length !== 0 && children?.length === 0) return false;
    texts.push(...textsIn(element.props));
    elements.set(id, { ...element, ...(children && { children }) });
    return true;
  };
  const card = given[cardId];
  // Filtering also fills elements and texts, so it has to run before they are read below.
  const shown = card?.children?.filter(keep) ?? [];
  const spec = { elements: Object.fromEntries(elements) } as Parameters<typeof renderElement>[0];
  const inside = comparableBriefText(texts.join(" "));
  const openings = new Set([summary, card?.props["description"]].filter(isString));
  return [
    ...[...openings]
      .filter((text) => !inside.includes(comparableBriefText(text)))
      .map((text) => (
        <p key={text} className="whitespace-pre-wrap">
          {text}
        </p>
      )),
    ...shown.map((id) => renderElement(spec, id, {})),
  ];
}
