/*
 * Pins down how strictly a card's styles and markup are read: the order of the result, the failure
 * code for each kind of breach, and which references and attributes are refused.
 */
import { expect, test } from "vitest";
import {
  CREATIVE_LIMITS,
  decodeCreativeEntities,
  parseCardCreativeStyles,
  parseCreativeAttributes,
  parseCreativeStyles,
} from "./creative.ts";

/**
 * These keys are neither class names nor known declarations, so the rows that expect STYLE_LIMIT
 * also show that the count is checked before the names.
 */
const many = (count: number, value: unknown) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`A${index}`, value]));

test("styles come back in one order, whatever order they were written in", () => {
  const styles = parseCreativeStyles({
    b: { narrow: { gap: "8px", display: "grid" } },
    a: { base: { color: "muted" } },
  });
  // Compared as JSON because `toEqual` ignores the order of keys, which is the point here.
  expect(JSON.stringify(styles)).toBe(
    '{"a":{"base":{"color":"muted"}},"b":{"narrow":{"display":"grid","gap":"8px"}}}',
  );
  expect(parseCreativeStyles(undefined)).toEqual({});
});

test.each([
  ["STYLE_FIELDS", []],
  ["STYLE_FIELDS", { a: { wide: {} } }],
  ["STYLE_CLASS", { "a b": {} }],
  ["STYLE_LIMIT", many(CREATIVE_LIMITS.classes + 1, {})],
  ["STYLE_LIMIT", { a: { base: many(CREATIVE_LIMITS.declarationsPerLayer + 1, "x") } }],
  ["STYLE_DECLARATION", { a: { base: { position: "fixed" } } }],
  ["STYLE_DECLARATION", { a: { base: { background: "url(https://a.example)" } } }],
])("a style table fails with %s (case %#)", (code, styles) => {
  // Goes through the wrapper for cards, so each row also checks that the code survives the rethrow
  // and that the card's index is added.
  expect(() => parseCardCreativeStyles(styles, 2)).toThrow(
    expect.objectContaining({ code, stage: "layout", details: { field: "code", cardIndex: 2 } }),
  );
});

test("markup's references and attributes are read strictly", () => {
  // Decoding happens once: "&amp;lt;" ends as "&lt;", not as "<". The "&" before a space begins no
  // reference and stays.
  expect(decodeCreativeEntities("&#x41;&#66; &amp;lt; a & b;")).toBe("AB &lt; a & b;");
  // In order: zero, a surrogate, a number beyond the last code point, an unknown name, and a
  // control character.
  for (const text of ["&#0;", "&#xD800;", "&#x110000;", "&nbsp;", "&#10;"])
    expect(() => decodeCreativeEntities(text)).toThrow(
      expect.objectContaining({ cause: { code: "CODE_ENTITY" } }),
    );
  expect([...parseCreativeAttributes(` class = 'a "b"' data-x="&lt;"\n`)]).toEqual([
    ["class", 'a "b"'],
    ["data-x", "<"],
  ]);
  expect(parseCreativeAttributes(" ").size).toBe(0);
  for (const text of [`a="1"b="2"`, `a="1" a="2"`, `A="1"`, `a=1`, `a="1" checked`])
    expect(() => parseCreativeAttributes(text)).toThrow(
      expect.objectContaining({ cause: { code: "CODE_ATTRIBUTES" } }),
    );
});
