/*
 * Cuts one card out of a page by walking from its id down through the children.
 */
import { parseJsonRenderSpec, type StaticViewSpec } from "../../../structuredViews/catalog.ts";
import { ownValue } from "../../../validation/values.ts";

/** One card of a page with all that stands in it. */
export function todayBriefPlaygroundCardSpec({ elements }: StaticViewSpec, cardId: string): StaticViewSpec {
  const taken = new Map<string, StaticViewSpec["elements"][string]>();
  const waiting = [cardId];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    const element = ownValue(elements, id);
    // An id reached twice means a cycle or a shared child. Refusing it keeps the result a tree and
    // makes sure that the walk ends.
    if (!element || taken.has(id)) throw new Error("INVALID_SPEC");
    taken.set(id, element);
    waiting.push(...(element.children ?? []));
  }
  return parseJsonRenderSpec({ root: cardId, elements: Object.fromEntries(taken) });
}
