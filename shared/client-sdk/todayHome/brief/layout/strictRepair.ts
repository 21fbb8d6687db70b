/*
 * Turns an untrusted layout into a page on which each card has a subtree of its own, or throws a
 * TodayBriefFailure whose stage says what was wrong. The envelope and elements are read first,
 * then one Card element is matched to each card, and then each card's subtree is walked and copied
 * into a new element map. The walk corrects titles and button labels, drops repeats and notes the
 * text it has seen, so that lost content can be appended afterwards. What no card's subtree
 * reaches is left out, apart from the props of a root Page.
 */
import { parseJsonRenderSpec, type StaticViewSpec } from "../../../structuredViews/catalog.ts";
import { hasOnlyKeys, isRecord, isString } from "../../../validation/values.ts";
import { TodayBriefFailure } from "../../briefFailure.ts";
import type { TodayBriefContentCard } from "../content.ts";
import { comparableBriefText } from "../sources.ts";
import { demoCatalog, propSchema, textsIn, type LayoutElement, type LayoutElements } from "./catalog.ts";

/**
 * Returns never, so it can stand on the right of ?? and narrow the type of what was looked up.
 */
const refuse = (stage: string): never => {
  throw new TodayBriefFailure("SCHEMA", stage);
};

/** An element as the model wrote it, without the optional properties that it left empty. */
function readElement(value: unknown): LayoutElement {
  if (!isRecord(value) || !hasOnlyKeys(value, ["type", "props", "children"]))
    return refuse("layout-component");
  const { type, props, children } = value;
  if (!demoCatalog.isAllowed(type) || !isRecord(props)) return refuse("layout-component");
  // A null is dropped where the property's schema also accepts undefined; for a required property
  // it stays in place. A name that the component doesn't have refuses the whole layout.
  const kept = Object.entries(props).filter(([name, prop]) => {
    const schema = propSchema(type, name) ?? refuse("layout-property");
    return prop !== null || !schema.safeParse(undefined).success;
  });
  // Whether the children are a list is looked at when the element is reached.
  return {
    type,
    props: Object.fromEntries(kept),
    ...(children !== undefined && { children: children as [] }),
  };
}

function unwrap(layout: unknown): { readonly root: string; readonly elements: LayoutElements } {
  // Unwraps { spec: … } only if spec is the sole key; with other keys beside it the outer object
  // is read as the layout itself.
  const inner = isRecord(layout) && hasOnlyKeys(layout, ["spec"]) ? layout["spec"] : undefined;
  const value = isRecord(inner) ? inner : layout;
  if (!isRecord(value) || !isRecord(value["elements"]) || !isString(value["root"])) return refuse("layout");
  const { root, elements, state } = value;
  // Nothing here carries state over, so only a missing, null or empty one is accepted.
  if (state !== undefined && state !== null && !(isRecord(state) && hasOnlyKeys(state, [])))
    refuse("layout-state");
  if (!hasOnlyKeys(value, ["root", "elements", "state", "explanation", "description"]))
    refuse("layout-envelope");
  const read = Object.entries(elements).map(([id, element]) => [id, readElement(element)] as const);
  return { root, elements: new Map(read) };
}

/** The element that shows each card, in the order of the cards. */
function ownersOf(
  elements: LayoutElements,
  cards: readonly TodayBriefContentCard[],
  singleCardRoot: string | undefined,
): string[] {
  const taken = new Set<string>();
  return cards.map((card) => {
    const candidates = [...elements].flatMap(([id, { type, props }]) =>
      type === "Card" && (id === card.id || props["title"] === card.title) ? [id] : [],
    );
    // The id decides before the title. Without a Card of that id, a title match counts only if it
    // is the single one: two Cards titled alike leave the owner unknown and the layout is refused.
    const owner =
      candidates.find((id) => id === card.id) ?? (candidates.length === 1 ? candidates[0] : undefined);
    // Where the root is itself the card, a second candidate anywhere in the layout makes the
    // meaning unclear, even if the id would decide it.
    const isOnly = candidates.length === 1 && owner === singleCardRoot;
    if (owner === undefined || taken.has(owner) || (singleCardRoot !== undefined && !isOnly))
      return refuse("layout-card-ownership");
    taken.add(owner);
    return owner;
  });
}

/**
 * Makes a model's layout a page of these cards: each card owns its elements and shows its title, all of its text and
 * at most its own button. Fails where it can't tell what the model meant, so that the model can be asked again.
 */
export function normalizeTodayBriefLayout(
  layout: unknown,
  cards: readonly TodayBriefContentCard[],
): StaticViewSpec {
  const { root, elements } = unwrap(layout);
  const top = elements.get(root) ?? refuse("layout-root");
  const [only] = cards;
  const isSingleCard =
    top.type === "Card" && cards.length === 1 && (root === only?.id || top.props["title"] === only?.title);
  if (!isSingleCard && !["Page", "Stack", "Grid"].includes(top.type)) refuse("layout-root");
  const owners = ownersOf(elements, cards, isSingleCard ? root : undefined);

  const cardIds = new Set(cards.map(({ id }) => id));
  let page = root;
  // The page needs an id that neither an element nor a card has. With "brief-root" taken, it
  // becomes "brief-root-page".
  if (isSingleCard || cardIds.has(root)) {
    page = "brief-root";
    while (elements.has(page) || cardIds.has(page)) page += "-page";
  }
  // The children come from the cards and not from the model's root, which fixes their order and
  // leaves out whatever else the root held.
  const result: LayoutElements = new Map([
    [page, { type: "Page", props: top.type === "Page" ? top.props : {}, children: [...cardIds] }],
  ]);
  // Kept across all cards, from the model's element id to the card that reached it first; this is
  // how an element used by two cards is noticed.
  const reachedBy = new Map<string, string>();
  let restored = 0;
  function newId(): string {
    let id;
    do id = `brief-restored-${(restored += 1)}`;
    while (elements.has(id) || result.has(id) || cardIds.has(id));
    return id;
  }

  function place(card: TodayBriefContentCard, owner: string): void {
    const path = new Set<string>();
    const shown: string[] = [];
    let hasButton = false;

    /** Whether the element stays. */
    function visit(id: string): boolean {
      // Has to come before the reachedBy check: an element on the current path is in both, and a
      // cycle would otherwise pass for a harmless repeat and be dropped.
      if (path.has(id)) return refuse("layout-cycle");
      const reached = reachedBy.get(id);
      if (reached !== undefined) return reached === card.id ? false : refuse("layout-shared-node");
      const element = elements.get(id) ?? refuse("layout-tree");
      const { type, children } = element;
      const isOwner = id === owner;
      if (!isOwner && (type === "Card" || type === "Page")) refuse("layout-tree");
      reachedBy.set(id, card.id);
      let { props } = element;
      if (type === "Button") {
        // Returning false removes the id from the parent's children. The first button reached is
        // kept with the card's own label; later ones go, and so do all buttons of a card without a
        // next step.
        if (!card.nextStep || hasButton) return false;
        hasButton = true;
        props = { ...props, label: card.nextStep.label };
      }
      // The Card already shows its title, so a Heading or Text that merely repeats it is dropped.
      if (!isOwner && (type === "Heading" || type === "Text") && props["text"] === card.title) return false;
      if (children !== undefined && !Array.isArray(children)) refuse("layout-children");
      path.add(id);
      const kept = children?.filter(visit);
      path.delete(id);
      // An owner that was matched by title is renamed to the card's id, which the page's children
      // point to. Another element that already has this id in the result is refused, not
      // overwritten.
      const target = isOwner ? card.id : id;
      if (result.has(target)) refuse("layout-shared-node");
      shown.push(...textsIn(props));
      result.set(target, {
        type,
        props: isOwner ? { ...props, title: card.title } : props,
        ...(kept && { children: kept }),
      });
      return true;
    }

    visit(owner);
    const text = comparableBriefText(shown.join(" "));
    const parts = [card.summary, ...card.points.map((point) => point.text)];
    // Looks for the summary and each point's text in the comparable form of all text shown, so
    // text that sits inside a longer passage counts as present. What is missing is added in the
    // card's own order, below what the model placed.
    const missing: LayoutElement[] = parts
      .filter((part) => part !== undefined && part !== "" && !text.includes(comparableBriefText(part)))
      .map((part) => ({ type: "Text", props: { text: part } }));
    if (card.nextStep && !hasButton) missing.push({ type: "Button", props: { label: card.nextStep.label } });
    const added = missing.map((element) => {
      const id = newId();
      result.set(id, element);
      return id;
    });
    // Present by now: visit(owner) either throws or stores the owner under the card's id, because
    // owners are distinct and a Card below another one is refused.
    const shownCard = result.get(card.id) as LayoutElement;
    result.set(card.id, { ...shownCard, children: [...(shownCard.children ?? []), ...added] });
  }

  for (const [index, card] of cards.entries()) place(card, owners[index] as string);
  return parseJsonRenderSpec({ root: page, elements: Object.fromEntries(result) });
}
