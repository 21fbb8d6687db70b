import { expect, test } from "vitest";
import { highlightSegments } from "./highlight.ts";

test.each([
  ["cab", "a ab", "c[ab]"],
  ["Net 45 (days)", "net (days", "[Net] 45 [(days])"],
  ["供应商付款", "付款  供应商", "[供应商][付款]"],
  ["A manu-\nfacturer", "manufacturer", "A [manu-\nfacturer]"],
  ["plain", "  ", "plain"],
])("%j, searched for %j, is marked as %j", (text, query, marked) => {
  const shown = highlightSegments(text, query).map((piece) =>
    piece.matched ? `[${piece.text}]` : piece.text,
  );
  expect(shown.join("")).toBe(marked);
});
