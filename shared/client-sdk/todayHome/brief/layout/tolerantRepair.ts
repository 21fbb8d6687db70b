/*
 * Brings a flawed layout into a form that the strict normalization is likelier to accept, and then
 * hands it over. Each element is reduced to the properties that its component's schema accepts,
 * and the title and root are adjusted where a simple change lets the cards be matched. If the
 * strict pass still refuses, the page is built from the cards alone.
 */
import type { StaticViewSpec } from "../../../structuredViews/catalog.ts";
import { isRecord, isString } from "../../../validation/values.ts";
import type { TodayBriefContentCard } from "../content.ts";
import { demoCatalog, type LayoutElement, type LayoutElements } from "./catalog.ts";
import { readableBriefSpec } from "./readable.ts";
import { normalizeTodayBriefLayout } from "./strictRepair.ts";

/** Keeps what the catalog accepts; what then still doesn't fit becomes a plain group. */
function coerce({ type: given, props: givenProps, children }: Record<string, unknown>): LayoutElement {
  const type = demoCatalog.isAllowed(given) ? given : "Stack";
  const schema = demoCatalog.components[type];
  const props = isRecord(givenProps) ? givenProps : {};
  // Each property is checked by itself, so one bad value costs that property and not the element.
  // Names outside the schema are never looked at.
  const kept = Object.entries(schema.shape).flatMap(([name, prop]) => {
    const value = Object.hasOwn(props, name) ? prop.safeParse(props[name]).data : undefined;
    return value === undefined || value === null ? [] : [[name, value] as const];
  });
  // Dropping a value can leave a required property missing. The element then turns into a Stack
  // without props, and its children stay on the page.
  const whole = schema.safeParse(Object.fromEntries(kept));
  return {
    ...(whole.success
      ? { type, props: whole.data as LayoutElement["props"] }
      : { type: "Stack" as const, props: {} }),
    ...(Array.isArray(children) && { children: children.filter(isString) }),
  };
}

/** Always a page of these cards: the model's layout as far as it can be used, or else a readable one. */
export function normalizeTodayBriefFallbackLayout(
  layout: unknown,
  cards: readonly TodayBriefContentCard[],
): StaticViewSpec {
  try {
    const value = isRecord(layout) && Object.hasOwn(layout, "spec") ? layout["spec"] : layout;
    if (!isRecord(value) || !isRecord(value["elements"])) return readableBriefSpec(cards);
    const elements: LayoutElements = new Map(
      Object.entries(value["elements"]).flatMap(([id, element]) =>
        isRecord(element) ? [[id, coerce(element)] as const] : [],
      ),
    );
    const shown = [...elements].filter(([, { type }]) => type === "Card");
    const [only] = shown;
    const [card] = cards;
    // With one Card element and one card there is no doubt which belongs to which, so the title is
    // set to make the match by title succeed.
    if (only && card && shown.length === 1 && cards.length === 1)
      elements.set(only[0], { ...only[1], props: { ...only[1].props, title: card.title } });
    let root = isString(value["root"]) ? value["root"] : "";
    // A Card as root gets a Page above it: root "a" becomes "fallback-a" with "a" as its child,
    // and the prefix is repeated while the id is taken.
    if (elements.get(root)?.type === "Card") {
      const child = root;
      do root = `fallback-${root}`;
      while (elements.has(root));
      elements.set(root, { type: "Page", props: { background: "gradient" }, children: [child] });
    }
    return normalizeTodayBriefLayout({ root, elements: Object.fromEntries(elements) }, cards);
  } catch {
    return readableBriefSpec(cards);
  }
}
