/*
 * Checks that an excerpt loses the marks of Markdown but keeps signs that belong to the text, such
 * as those of "60*40*40", and the numbers of a list.
 */
import { expect, test } from "vitest";
import { withoutMarkdown } from "./markdownExcerpt.ts";

test.each([
  ["**Alder** is cheaper, *Birch* is `faster`", "Alder is cheaper, Birch is faster"],
  ["# Offers\n- [Alder](https://example.com)", "Offers\nAlder"],
  ["2 * 3 * 4, 60*40*40, __init__.py", "2 * 3 * 4, 60*40*40, __init__.py"],
  ["3. Tea\n7. Cake", "3. Tea\n7. Cake"],
  ["| a<br>b |\n| --- |", "a\nb"],
])("an excerpt of %s shows no marks", (text, excerpt) => {
  expect(withoutMarkdown(text)).toBe(excerpt);
});
