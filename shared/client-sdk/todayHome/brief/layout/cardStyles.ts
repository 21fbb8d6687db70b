/*
 * Evens out card layouts whose texts are still references, so repeats are recognised by key and
 * not by wording. Each layout first loses its repeated titles, then its root gets a surface and an
 * arrangement. The choice depends on the cards before it: counts of the looks used so far and the
 * previous look are carried along the list.
 */
import { isRecord, isString, type ValueRecord } from "../../../validation/values.ts";

/** An element whose texts may be references into its card's content, such as `{ $brief: "title" }`. */
export interface BoundElement {
  readonly type: string;
  readonly props: ValueRecord;
  readonly children?: readonly string[];
}

export interface BoundCardSpec {
  readonly root: string;
  readonly elements: Readonly<Record<string, BoundElement>>;
}

export interface TodayBriefCatalogLayout {
  readonly version: 1;
  readonly cards: readonly { readonly id: string; readonly spec: BoundCardSpec }[];
}

const SURFACES = ["glass", "soft", "outline", "gradient", "plain"];

const TITLES = ["Heading", "Kicker", "IconLabel", "Text"];

const without = (props: ValueRecord, name: string): ValueRecord => {
  const { [name]: _, ...rest } = props;
  return rest;
};

/** A card shows its title and its eyebrow once: what refers to them again is taken out. */
function withoutRepeatedTitles({ root, elements }: BoundCardSpec): BoundCardSpec {
  const result = new Map(Object.entries(elements));
  const eyebrow = result.get(root)?.props["eyebrow"];
  // The title counts as shown from the start, so any reference to it that the walk checks is a
  // repeat. The eyebrow counts only if the root has one; otherwise its first reference stays.
  const seen = new Set(
    eyebrow === undefined || eyebrow === null || eyebrow === "" ? ["title"] : ["title", "eyebrow"],
  );
  // Asking also marks the key as seen, so each property may be asked about just once, in the order
  // of the walk.
  const isRepeated = (value: unknown): boolean => {
    const key = isRecord(value) ? value["$brief"] : undefined;
    if (key !== "title" && key !== "eyebrow") return false;
    const isKnown = seen.has(key);
    seen.add(key);
    return isKnown;
  };

  const visited = new Set<string>();
  /** Whether the element stays. */
  function visit(id: string): boolean {
    const element = result.get(id);
    // Returning here ends cycles, and leaves ids without an element in their parent's list.
    if (!element || visited.has(id)) return true;
    visited.add(id);
    let { type, props } = element;
    let { children } = element;
    if (id === root) {
      if (isRepeated(props["description"])) props = without(props, "description");
    } else if (TITLES.includes(type) && isRepeated(props["text"])) {
      // The element goes from the map here and from its parent's children through the false
      // result, so no dangling id is left.
      result.delete(id);
      return false;
    } else if (type === "Alert" && isRepeated(props["title"])) {
      // An alert may hold more than its title, so its text and tone live on in a panel without
      // one.
      const { text, tone } = props;
      type = "Panel";
      props = { description: text, variant: "rail", ...(tone !== undefined && tone !== null && { tone }) };
      children = undefined;
    } else if (type === "Panel") {
      for (const name of ["title", "label"]) if (isRepeated(props[name])) props = without(props, name);
    }
    const kept = children?.filter(visit);
    result.set(id, { type, props, ...(kept && { children: kept }) });
    return true;
  }
  visit(root);
  return { root, elements: Object.fromEntries(result) };
}

/** Varies the surface and the arrangement of cards that stand one after the other. */
export function normalizeTodayBriefCatalogLayout({
  cards,
}: TodayBriefCatalogLayout): TodayBriefCatalogLayout {
  const counts = new Map<string, number>();
  let previous: string | undefined;
  return {
    version: 1,
    cards: cards.map((card) => {
      const { root, elements } = withoutRepeatedTitles(card.spec);
      const top = elements[root] as BoundElement;
      const { variant, layout } = top.props;
      const surface = isString(variant) ? variant : "glass";
      const arrangement = isString(layout) ? layout : "stack";
      const other = arrangement === "split" ? "stack" : "split";
      // The card's own look comes first, then its arrangement with other surfaces, then the other
      // arrangement, which needs children to arrange.
      const candidates = [arrangement, ...((top.children?.length ?? 0) > 0 ? [other] : [])].flatMap((each) =>
        [surface, ...SURFACES.filter((name) => name !== surface)].map((name) => ({
          variant: name,
          layout: each,
          key: `${name}:${each}`,
        })),
      );
      const countOf = ({ key }: { readonly key: string }) => counts.get(key) ?? 0;
      const [least] = candidates
        .filter(({ key }) => key !== previous)
        .toSorted((one, next) => countOf(one) - countOf(next));
      // An unused look can't equal the previous one, whose count is at least 1. Once all are used,
      // the least used look other than the previous one wins; the sort is stable, so ties keep the
      // candidates' order.
      const chosen = candidates.find((each) => countOf(each) === 0) ?? least ?? candidates[0];
      if (!chosen) return card;
      counts.set(chosen.key, countOf(chosen) + 1);
      previous = chosen.key;
      const props = {
        ...top.props,
        variant: chosen.variant,
        ...(chosen.layout !== arrangement && { layout: chosen.layout }),
      };
      return { id: card.id, spec: { root, elements: { ...elements, [root]: { ...top, props } } } };
    }),
  };
}
