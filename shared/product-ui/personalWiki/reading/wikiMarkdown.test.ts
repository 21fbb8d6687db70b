/*
 * Checks how wiki notation becomes plain Markdown: coloured text, wiki links and embeds, and
 * definitions that lie in other blocks. The expected strings are compared whole, so escapes and
 * blank lines count too.
 */
import { expect, test } from "vitest";
import { createBlockSplitter } from "../../components/text/markdownBlocks.ts";
import { applyWikiStyleColours, readableWikiMarkdown, withDefinitions } from "./wikiMarkdown.ts";

// A colour without a tone of its own, such as teal, becomes success. Code keeps its tags.
test.each([
  ['<span style="color: red">a[b]</span>', "[a\\[b\\]](wiki-style://danger)"],
  ['<font color="#3366FF">x</font>', "[x](wiki-style://primary)"],
  [
    '<font color="#FFC000">x</font> <font color="teal">y</font>',
    "[x](wiki-style://warning) [y](wiki-style://success)",
  ],
  ['`<font color="red">x</font>`', '`<font color="red">x</font>`'],
])("colours: %s", (text, expected) => expect(applyWikiStyleColours(text)).toBe(expected));

// An embed's number lands in the title, as 300 does here, and a label followed by an ordinary
// destination stays untouched.
test.each([
  ["[[Plan 2027|the plan]]", "[the plan](wiki-link:Plan%202027)"],
  ["![[a/b (1).png|300]]", '![a/b (1).png](wiki-link:a%2Fb%20(1).png "300")'],
  ["| [[Plan\\|the plan]] [[Why?#Then]] |", "| [the plan](wiki-link:Plan) [Why?#Then](wiki-link:Why%3F) |"],
  ["`[[code]]` [[Ünï]]", "`[[code]]` [Ünï](wiki-link:%C3%9Cn%C3%AF)"],
  ["[[1]](a.md)", "[[1]](a.md)"],
  ["- ```sh\n  [[ -f a ]]\n  ```\n[[b]]", "- ```sh\n  [[ -f a ]]\n  ```\n[b](wiki-link:b)"],
  ["```npm start```\n[[b]]", "```npm start```\n[b](wiki-link:b)"],
  ["```npm start``` or [[b]] `x`", "```npm start``` or [b](wiki-link:b) `x`"],
  ["[[Setup|run `npm start`]] `[[code]]`", "[run `npm start`](wiki-link:Setup) `[[code]]`"],
])("links: %s", (text, expected) => expect(readableWikiMarkdown(text)).toBe(expected));

test("blocks that are parsed one by one know the note's named links and footnotes", () => {
  const note = [
    "See [the plan][Plan] and why[^b], `[^b]`.",
    "Later[^a], again[^b], not [this].",
    "```\n[^a]: code\n```",
    "[plan]: plan.md",
    "[^a]: First\n[^b]: Second",
  ].join("\n\n");
  // The numbers follow the first mention: [^b] is met first and gets 1, though it is defined after
  // [^a], which gets 2. The plan's definition moves to the block that uses it and leaves its own
  // block empty.
  expect(withDefinitions(createBlockSplitter()(note)).map(({ source }) => source.trim())).toEqual([
    "See [the plan][Plan] and why[1](wiki-style://note), `[^b]`.\n\n\n\n[plan]: plan.md",
    "Later[2](wiki-style://note), again[1](wiki-style://note), not [this].",
    "```\n[^a]: code\n```",
    "",
    "2\\. First\n\n1\\. Second",
  ]);
});
