/*
 * Feeds a splitter with text cut at various places and checks that the lines, and the rest without
 * an end, don't depend on the cuts.
 */
import { expect, test } from "vitest";
import { LineSplitter } from "./jsonLines.ts";

function linesOf(...pieces: string[]): { lines: string[]; rest: string } {
  const splitter = new LineSplitter();
  const lines: string[] = [];
  for (const piece of pieces) {
    splitter.append(piece);
    for (let line = splitter.next(); line !== undefined; line = splitter.next()) lines.push(line);
  }
  return { lines, rest: splitter.rest };
}

test("lines come out whole wherever the text was cut", () => {
  const text = "one\r\n\ntwo 二\nthree";
  const whole = { lines: ["one", "", "two 二"], rest: "three" };
  expect(linesOf(text)).toEqual(whole);
  // Here "\r" and "\n" arrive apart, so the "\r" can only be dropped once the line is joined.
  expect(linesOf(...Array.from(text))).toEqual(whole);
});

test("lines that nobody has taken yet stay before those that arrive later", () => {
  const splitter = new LineSplitter();
  splitter.append("one\ntwo\nthr");
  expect(splitter.next()).toBe("one");
  // "two\nthr" is still untaken here and must stay in front of the new piece.
  splitter.append("ee\n");
  expect([splitter.next(), splitter.next(), splitter.next()]).toEqual(["two", "three", undefined]);
});
