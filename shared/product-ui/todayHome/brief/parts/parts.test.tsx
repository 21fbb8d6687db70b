/*
 * Follows a brief card from its labelled texts to what a reader sees. The first test goes the
 * whole way: sections become parts, parts get a look, and the rendered page is read back. The
 * others stop earlier, at the signature of a look or the presentation chosen for figures, or
 * render a given layout and count how often the summary appears.
 */
import type { TodayBriefAnalysisCard } from "@corvane/client-sdk/todayHome/brief/document.ts";
import { expect, test } from "vitest";
import { show } from "../../../../../src/renderer/testing/page.tsx";
import { BriefParts } from "./BriefParts.tsx";
import { partsOfBriefCard } from "./partsOfCard.ts";
import { renderLayout } from "./renderLayout.tsx";
import { briefLayoutSignature, briefMetricPresentation, presentBriefCards } from "./presentation.ts";

const LONG = "An explanation that needs more room than a single row of a list has.";

/**
 * No section gets a visualRole or metrics, so the form of label and text alone decides the part.
 */
const cardOf = (...points: readonly (readonly [string, string])[]): TodayBriefAnalysisCard => ({
  id: "a",
  title: "Offer",
  summary: "Why it matters.",
  factKeys: ["a"],
  sourceIds: [],
  policy: { sections: points.map(([label, text]) => ({ label, text })) },
});

test.each([
  [
    "steps",
    "list",
    "1Compare2Reply",
    [
      ["1.", "Compare"],
      ["2.", "Reply"],
    ],
  ],
  ["dates", "timeline", "10:30Call the plant", [["10:30", "Call the plant"]]],
  ["states", "status", "In progressTwo offers are here", [["in_progress", "Two offers are here"]]],
  [
    "figures",
    "comparison",
    "Here18 filesMissing3 files",
    [
      ["Here", "18 files"],
      ["Missing", "3 files"],
    ],
  ],
  ["texts", "prose", `Why${LONG}`, [["Why", LONG]]],
] as const)("the %s of a card are told by their form", async (_, kind, text, points) => {
  // A lone card has no neighbour to differ from, so it gets the first look, with the first
  // component of each family.
  const [spec] = presentBriefCards([partsOfBriefCard(cardOf(...points))]);
  await show(spec && <BriefParts {...spec} />);
  expect(document.querySelector("[data-kind]")?.getAttribute("data-kind")).toBe(kind);
  const shown = document.body.textContent.replace(/\s+/g, " ");
  expect(shown).toContain(text);
  expect(shown).toContain("Why it matters.");
});

test("neighbours look different as far as their parts allow", () => {
  const card = partsOfBriefCard(cardOf(["Place", "Oslo"], ["Owner", "Ann"]));
  // Place and Owner are short facts, so the card becomes facets. The first copy takes ValueRows,
  // and the second moves on to InlineRows.
  const [one, other] = presentBriefCards([card, card]).map(briefLayoutSignature);
  expect(one).not.toEqual(other);
});

test.each([
  ["range", [10, 35, 60], "range"],
  ["range", [10, 70, 60], "metrics"],
  ["comparison", [10, 70], "bars"],
  ["comparison", [10], "metrics"],
])("figures of the kind %s with %j are shown as %s", (kind, values, presentation) => {
  const rows = values.map((value) => ({ value, unit: "%" }));
  expect(briefMetricPresentation({ kind, rows })).toBe(presentation);
  // Units become "0", "1" and so on. Figures without a common unit can share neither a scale nor
  // bars.
  const mixed = rows.map((row, index) => ({ ...row, unit: String(index) }));
  if (rows.length > 1) expect(briefMetricPresentation({ kind, rows: mixed })).toBe("metrics");
});

test.each([
  ["has a text for it", { type: "Text", props: { text: "Why it matters." } }],
  ["puts it in a callout", { type: "Alert", props: { title: "Note", text: "Why it matters." } }],
  ["leaves it to the card", { type: "Badge", props: { text: "New" } }],
] as const)("a layout that %s shows the summary once", async (_, child) => {
  const elements = { a: { type: "Card", props: { title: "Offer" }, children: ["b"] }, b: child } as const;
  await show(renderLayout(elements, "a", "Why it matters."));
  // Splitting at a text that occurs exactly once gives two pieces.
  expect(document.body.textContent.split("Why it matters.")).toHaveLength(2);
});
