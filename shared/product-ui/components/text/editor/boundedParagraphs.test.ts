/*
 * Parses paragraphs far beyond the bounds, and checks which nodes the tree holds at the end of
 * each and whether a heading behind it is still found.
 */
import { GFM, parser as commonmark } from "@lezer/markdown";
import { expect, test } from "vitest";
import { boundedParagraphs } from "./boundedParagraphs.ts";

const parser = commonmark.configure([GFM, boundedParagraphs]);

function namesIn(text: string, from: number): ReadonlySet<string> {
  const names = new Set<string>();
  parser.parse(text).iterate({ from, enter: ({ name }) => void names.add(name) });
  return names;
}

// Without bounds, the second takes minutes.
test.each([
  ["many lines stay links to their end", "see [a](b.md) and\n".repeat(2000), "Link", true],
  ["one line goes without colours", "[a](".repeat(100_000), "Link", false],
  ["a table stays one", `| a | b |\n|-|-|\n${"| c | d |\n".repeat(2000)}`, "TableRow", true],
])("in a long paragraph, %s", (_what, paragraph, name, isFound) => {
  // Two whole lines of the first sample, 18 characters each, fit in these 40, so its link is found
  // at the end.
  expect(namesIn(paragraph, paragraph.length - 40).has(name)).toBe(isFound);
  // What follows is read as ever.
  expect(namesIn(`${paragraph}\n\n# Next`, paragraph.length).has("ATXHeading1")).toBe(true);
});
