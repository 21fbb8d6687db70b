/*
 * Checks the text helpers for edit anchors, word counts and numbered tool output on small inputs.
 */
import { expect, test } from "vitest";
import { countWords, ending, readPassage } from "./files.ts";

test.each([
  ["one\ntwo\n", "two"],
  ["same\nsame\nsame", "same\nsame\nsame"],
  ["do\nundo\n\n", "undo"],
  ["undo\ndo", "undo\ndo"],
  ["\n \n", undefined],
])("%j can only be continued after %j", (text, expected) => {
  expect(ending(text.split("\n"))).toBe(expected);
});

test("words count in every script", () => {
  // Five tokens up to "forget", then 牛, 奶, 2 and 升 singly, then three Korean words; the dash
  // doesn't count.
  expect(countWords("Buy 2 litres — don't forget 牛奶2升, 우유 두 병")).toBe(12);
});

test("a file's text has no trace of the tool that read it", () => {
  expect(readPassage("7\t1\tone\n8\t(aside)\n(More follows: read on from line 9.)")).toEqual({
    lines: ["1\tone", "(aside)"],
    next: 9,
  });
});
