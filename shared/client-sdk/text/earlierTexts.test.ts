/*
 * Tests which earlier texts still fit into a prompt, how missing ones are told, and how people
 * read the lines.
 */
import { expect, test } from "vitest";
import { earlierLine, earlierLines, earlierMessageLines, readableEarlierLines } from "./earlierTexts.ts";

test("what was said before comes whole; where the oldest must go, many go at once, and their number is told", () => {
  const said = Array.from({ length: 300 }, (_, index) => ({
    from: "Ann",
    text: `${index}:${"a".repeat(990)}`,
  }));
  expect(earlierLines(said.slice(0, 100))).toHaveLength(100);
  // The 121st text exceeds 120,000 characters, so the first 31 go at once. That leaves room up to
  // the 151st: 130, 140 and 150 begin alike, and only 160 begins later.
  const beginnings = [130, 140, 150, 160].map((count) => earlierLines(said.slice(0, count)));
  expect(new Set(beginnings.map(([first]) => first)).size).toBe(2);
  expect(earlierLines(said).at(-1)).toMatch(
    /^\(The latest \d+ of 300 messages; the rest is missing here\.\)$/,
  );
  const [long] = earlierLines([{ from: "Ann", text: "a\n".repeat(100_000) }]);
  expect(long).toMatch(/ of 100,000 lines; the rest is missing here"\}$/);
});

test("people read who has said what, not the form that agents get", () => {
  // The last two lines begin like a sender's line but are no whole JSON, so they must come back
  // unchanged.
  const lines = [earlierLine("Ann", 'A "big"\nstand'), '{"from": 1', '{"from":'];
  expect(readableEarlierLines(`Go on\n${lines.join("\n")}`)).toBe(
    'Go on\nAnn: A "big"\nstand\n{"from": 1\n{"from":',
  );
});

test("of a long talk, what a member has typed stays known, and many short messages don't fill the prompt", () => {
  const talk = Array.from({ length: 3000 }, () => [
    { role: "USER", text: "好的，继续" },
    { role: "ASSISTANT", text: "答".repeat(400) },
  ]).flat();
  // All 3,000 typed texts have just 15,000 characters, but their lines have 32 each, 96,000 in
  // all. The upper bound fails if only the texts are counted.
  const typed = earlierMessageLines(talk).filter((line) => line.startsWith('{"from":"member"'));
  expect(typed.length).toBeGreaterThan(400);
  expect(typed.join("\n").length).toBeLessThan(60_000);
});
