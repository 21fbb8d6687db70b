import { expect, test } from "vitest";
import { markdownInlineLinkEnds } from "./inlineLinks.ts";

test.each([
  ["[a](b)x", 6],
  ["[a](<b c>)", -10],
  ["[a](b c)", 0],
  ["[a]()", 0],
  ['[a](b "t")', 10],
  ["[a](b  't\")", 11],
  ['[a](b "t" )', 0],
  ["[a](b(c))", 8],
  ["[a](<b>c)", 9],
  ["[a](b", 0],
])("%s ends at %i", (text, end) => expect(markdownInlineLinkEnds(text)[2]).toBe(end));
