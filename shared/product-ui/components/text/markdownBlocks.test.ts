/*
 * Checks how a streaming Markdown text is cut into blocks and how its unfinished end is completed.
 * The first test feeds one splitter ever longer prefixes, so its state carries over from step to
 * step.
 */
import { expect, test } from "vitest";
import { completeHalfWritten, createBlockSplitter } from "./markdownBlocks.ts";

const BLOCKS = [
  "# Title\n\n",
  "1. one\n\n   ```\n   a\n\n   ```\n\n2. two\n\n",
  "````md\n```\n\nb\n```\n````\n",
  "Intro\n",
  "| a | b |\n|---|---|\n| 1 | 2 |\n\n",
  "End",
];

test("cuts a text the same way whether it streams in or arrives whole", () => {
  const text = BLOCKS.join("");
  const split = createBlockSplitter();
  for (let length = 1; length <= text.length; length += 1) {
    // A new splitter has no earlier text to resume from and scans from the start, which makes it
    // the reference.
    expect(split(text.slice(0, length))).toEqual(createBlockSplitter()(text.slice(0, length)));
  }
  expect(split(text).map(({ source }) => source)).toEqual(BLOCKS);
  expect(split("Replaced")).toMatchObject([{ source: "Replaced" }]);
});

test.each(["- item\n", "A line of prose\n", "一句话。"])(
  "no block of endless %j grows without bound",
  (piece) => {
    const text = piece.repeat(5000);
    const sources = createBlockSplitter()(text).map(({ source }) => source);
    expect(sources.join("")).toBe(text);
    // Prose is cut at the first line past 4000 characters: 251 lines of 16 give 4016.
    expect(Math.max(...sources.map(({ length }) => length))).toBeLessThan(4200);
  },
);

test.each([
  ["a **bo", "a **bo**"],
  ["a **bold*", "a **bold**"],
  ["a **", "a"],
  ["run `ls *", "run `ls *`"],
  ["2 * 3", "2 * 3"],
  ["see [docs](https://exa", "see docs"],
  ["Title\n-", "Title\n"],
  ["| a | b |\n|--", ""],
])("completes %j", (text, shown) => expect(completeHalfWritten(text)).toBe(shown));
