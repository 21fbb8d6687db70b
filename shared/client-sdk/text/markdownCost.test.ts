/*
 * Checks which Markdown counts as too costly to parse, with pairs that differ only in structure:
 * 2000 quotes parted by blank lines are too many, but 2000 quoted lines in a row are one quote.
 * Items and table rows start the count of marks anew.
 */
import { expect, test } from "vitest";
import { isTooCostlyToParse } from "./markdownCost.ts";

test.each([
  ["nested quotes", ">".repeat(100), true],
  ["nested lists", `Intro\n\n${"- 1. ".repeat(50)}x`, true],
  ["emphasis over many lines", "*a_ b\n".repeat(2000), true],
  ["brackets", "[".repeat(4000), true],
  ["separate quotes", "> a\n\n".repeat(2000), true],
  ["quotes in a list", "- > a\n".repeat(2000), true],
  ["a long quote", "> a\n".repeat(2000), false],
  ["a long table", "| **a** | [b](c) |\n".repeat(2000), false],
  ["a long list", "> - quoted\n".concat("- **a_b**\n".repeat(2000)), false],
  ["code", `\`\`\`\n${"a_b[0] * 2\n".repeat(2000)}\`\`\``, false],
])("%s", (_name, markdown, expected) => {
  expect(isTooCostlyToParse(markdown)).toBe(expected);
});
