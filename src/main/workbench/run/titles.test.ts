/*
 * Pins down how generated titles are cleaned and shortened, and when attachment names keep one
 * from being adopted.
 */
import { expect, test } from "vitest";
import { normalizedWorkbenchSessionTitle, shouldAdoptGeneratedWorkbenchTitle } from "./titles.ts";

// In the last case the cut at 80 leaves 78 letters, a comma and a space, which give way to the
// ellipsis.
test.each([
  ["“ Weekly\nreport ”", "Weekly report"],
  ["😀".repeat(80), "😀".repeat(80)],
  [`${"a".repeat(78)}, and more`, `${"a".repeat(78)}…`],
])("the generated title %j becomes %j", (generated, title) => {
  expect(normalizedWorkbenchSessionTitle(generated)).toBe(title);
});

test.each([
  ["Check the Report", ["report.pdf", "a.txt"], true],
  ["Check a file", ["report.pdf", "a.txt"], false],
  ["Anything", ["a.txt"], true],
])("“%s” for %j is adopted: %s", (title, names, isAdopted) => {
  expect(
    shouldAdoptGeneratedWorkbenchTitle(
      title,
      names.map((name) => ({ name })),
    ),
  ).toBe(isAdopted);
});
