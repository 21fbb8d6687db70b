/*
 * Runs small layouts through strict repair, the fallback, the readable page, the styling and the
 * action row. The helpers build specs around one card, and each test breaks or varies a single
 * aspect. Strict repair is expected to throw an error that names a stage, where the fallback still
 * gives a page with the card's texts. Several expectations fix the order of children or elements,
 * so reordering output fails here.
 */
import { expect, test } from "vitest";
import type { StaticViewSpec } from "../../../structuredViews/catalog.ts";
import type { TodayBriefContentCard } from "../content.ts";
import { withBriefActions } from "./actions.ts";
import { normalizeTodayBriefCatalogLayout } from "./cardStyles.ts";
import { readableBriefSpec } from "./readable.ts";
import { normalizeTodayBriefLayout } from "./strictRepair.ts";
import { normalizeTodayBriefFallbackLayout } from "./tolerantRepair.ts";

/**
 * The second point is missing from the layouts of the repair tests, so finding its text in a
 * result proves that it was put back.
 */
const card: TodayBriefContentCard = {
  id: "offer",
  title: "The offer is due",
  summary: "Norden waits for “yes” or “no”.",
  points: [{ label: "Until", text: "Friday, 12:00" }, { text: "It costs 40 %." }],
  factKeys: ["offer"],
  nextStep: { label: "Compare", prompt: "Compare the offers." },
};
const other: TodayBriefContentCard = { id: "atlas", title: "Atlas is late", points: [], factKeys: ["atlas"] };

type Elements = Record<string, unknown>;

const page = (elements: Elements, children = ["offer"]) => ({
  root: "page",
  elements: { page: { type: "Page", props: {}, children }, ...elements },
});
/**
 * Extra properties are spread after the title, so a test can also replace it.
 */
const shown = (children: readonly string[] = [], props: object = {}) => ({
  type: "Card",
  props: { title: card.title, ...props },
  children,
});
const text = (value: string) => ({ type: "Text", props: { text: value } });

const typesIn = ({ elements }: StaticViewSpec) => Object.values(elements).map(({ type }) => type);

test("a card gets back what the model has dropped, and loses what it has repeated", () => {
  // The title's text repeats the card's own title and goes. The until text matches its point
  // despite a full-width letter and a double space, so only the other point is restored. The first
  // button takes the label of the card's next step, and the second, now a repeat, goes. An empty
  // state is accepted here, unlike the filled one in the refusals below.
  const spec = normalizeTodayBriefLayout(
    {
      spec: {
        ...page({
          offer: shown(["title", "summary", "until", "send", "again"], { eyebrow: null }),
          title: text(card.title),
          summary: text(card.summary ?? ""),
          until: text("Ｆriday,  12:00"),
          send: { type: "Button", props: { label: "Send it now" } },
          again: { type: "Button", props: { label: "Compare" } },
        }),
        state: {},
      },
    },
    [card],
  );
  expect(spec.elements["offer"]).toEqual({
    type: "Card",
    props: { title: card.title },
    children: ["summary", "until", "send", "brief-restored-1"],
  });
  expect(spec.elements["send"]?.props).toEqual({ label: "Compare" });
  expect(spec.elements["brief-restored-1"]?.props).toEqual({ text: "It costs 40 %." });
});

test("a single card stands for its page, whatever it is called", () => {
  // The layout has no page at all: its root is the card, which gets its content id back and a new
  // page above it.
  const spec = normalizeTodayBriefLayout({ root: "root", elements: { root: shown() } }, [card]);
  expect([spec.root, spec.elements["brief-root"]?.children]).toEqual(["brief-root", ["offer"]]);
});

// The first entry of each row is the stage that the error must carry. The names constructor and
// __proto__ are there because plain objects inherit them, so a lookup that doesn't check for own
// keys would find something.
test.each<[string, object]>([
  ["layout", { spec: page({ offer: shown() }), more: 1 }],
  ["layout-state", { ...page({ offer: shown() }), state: { a: 1 } }],
  ["layout-envelope", { ...page({ offer: shown() }), script: "" }],
  ["layout-component", page({ offer: { ...shown(), on: {} } })],
  ["layout-component", page({ offer: shown(["form"]), form: { type: "Input", props: { name: "a" } } })],
  ["layout-component", page({ offer: shown(["a"]), a: { type: "constructor", props: {} } })],
  ["layout-property", page({ offer: shown([], { onClick: "a" }) })],
  ["layout-root", { root: "__proto__", elements: { offer: shown() } }],
  ["layout-card-ownership", page({ one: shown(), two: shown() })],
  ["layout-cycle", page({ offer: shown(["a"]), a: { type: "Stack", props: {}, children: ["a"] } })],
  ["layout-tree", page({ offer: shown(["nowhere"]) })],
  ["layout-children", page({ offer: { ...shown(), children: "a" } })],
])("a layout is refused as %s (case %#), and a readable page takes its place", (stage, layout) => {
  expect(() => normalizeTodayBriefLayout(layout, [card])).toThrow(expect.objectContaining({ stage }));
  // The same refused layout goes in again, and the text looked for stands in none of the rows, so
  // it has to come from the card.
  const spec = normalizeTodayBriefFallbackLayout(layout, [card]);
  expect(spec.elements["offer"]?.props["title"]).toBe(card.title);
  expect(JSON.stringify(spec)).toContain("It costs 40 %.");
});

test("two cards can't share an element", () => {
  // Each card would be a proper tree by itself; only the two together give the text a second
  // parent.
  const both = page(
    {
      offer: shown(["a"]),
      atlas: { type: "Card", props: { title: other.title }, children: ["a"] },
      a: text("a"),
    },
    ["offer", "atlas"],
  );
  expect(() => normalizeTodayBriefLayout(both, [card, other])).toThrow(
    expect.objectContaining({ stage: "layout-shared-node" }),
  );
});

test("a readable page shows all of a card, even of one with a treacherous id", () => {
  const spec = readableBriefSpec([{ ...card, id: "constructor" }]);
  // The numbered parts come before the card that holds them, and the types expected below follow
  // the same order: the stack is brief-node-3 and its button brief-node-4.
  expect(Object.keys(spec.elements)).toEqual([
    "page",
    "brief-node-0",
    "brief-node-1",
    "brief-node-2",
    "brief-node-3",
    "brief-node-4",
    "constructor",
  ]);
  expect(typesIn(spec)).toEqual(["Page", "Text", "Panel", "Panel", "Stack", "Button", "Card"]);
});

test("cards that stand one after the other look different", () => {
  const spec = {
    root: "card",
    elements: { card: { type: "Card", props: { variant: "soft" }, children: ["a"] }, a: text("a") },
  };
  // Five surfaces in two arrangements make ten looks, so the eleventh card is the first that must
  // repeat one. The child in the spec matters: without it, split wouldn't be offered.
  const cards = Array.from({ length: 11 }, (_value, index) => ({ id: `${index}`, spec }));
  const styles = normalizeTodayBriefCatalogLayout({ version: 1, cards }).cards.map(({ spec: styled }) => {
    // The layout is written only where it differs from the card's own, so an absent one reads as
    // stack.
    const { variant, layout = "stack" } = styled.elements["card"]?.props ?? {};
    return `${String(variant)} ${String(layout)}`;
  });
  expect(styles.slice(0, 6)).toEqual([
    "soft stack",
    "glass stack",
    "outline stack",
    "gradient stack",
    "plain stack",
    "soft split",
  ]);
  // By now each look has been used once and the last was plain split, so the tie goes to the first
  // candidate, the card's own look.
  expect(styles[10]).toBe("soft stack");
});

test("a card's buttons stand in a row that takes no name away", () => {
  // The card's child already has the id that the first button would get, so the row must take a
  // longer name even though its own is free.
  const elements = { offer: shown(["brief-actions-0"]), "brief-actions-0": text("a") };
  const analysed = { ...card, nextStep: "Compare", sourceIds: [] };
  const { elements: all } = withBriefActions({ root: "offer", elements } as StaticViewSpec, analysed);
  expect(all["offer"]?.children).toEqual(["brief-actions-0", "brief-actions-"]);
  expect(all["brief-actions--0"]?.props).toEqual({ label: "Compare", variant: "primary" });
});
