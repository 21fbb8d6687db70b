import { expect, test } from "vitest";
import { withoutMarkdown } from "./markdownExcerpt.ts";

test.each([
  ["**Alder** is cheaper, *Birch* is `faster`", "Alder is cheaper, Birch is faster"],
  ["# Offers\n- [Alder](https://example.com)", "Offers\nAlder"],
  ["2 * 3 * 4, a*b*c", "2 * 3 * 4, a*b*c"],
])("an excerpt of %s shows no marks", (text, excerpt) => {
  expect(withoutMarkdown(text)).toBe(excerpt);
});
