/*
 * Runs the link extractor over short Markdown samples and compares the targets it yields, in
 * order. A second test times it on long repetitive texts.
 */
import { expect, test } from "vitest";
import { extractPersonalWikiMarkdownLinks } from "./links.ts";

/**
 * The extractor is a generator, so nothing is read until the spread draws every target out of it.
 */
const found = (text: string) => [...extractPersonalWikiMarkdownLinks(text)];

test.each([
  ["[[Plan]] [[Plan|the plan]] [[Plan#Goals]] [[ Plan ]]", ["Plan", "Plan", "Plan", "Plan"]],
  ["[[Plan\\|the plan]] [[Why?]] [[Dr. Smith]]", ["Plan", "Why?", "Dr. Smith"]],
  ["[[]] [[|alias]] [[#heading]] [[a]b]] [[c]]", ["c"]],
  ["[[a [[b]]", ["a [[b"]],
  ["[[open [x](a.md)", ["a.md"]],
  ["[x](a.md) ![i](pics/p.png) [x](b.md \"Title\") [x](c.md 'T')", ["a.md", "pics/p.png", "b.md", "c.md"]],
  ['[x]( a.md) [x](a.md ) [x]() [x](a.md "Title" )', []],
  ["x](a.md)", []],
  ["[x](a(b).md) [y](c((d)e).md 'T') [z](a(b [w](f.md)", ["a(b).md", "c((d)e).md", "f.md"]],
  [
    "![Plan \\[2\\]](<assets/image-1.png>) [n](<My note (1).md>) [😀](😀.md)",
    ["<assets/image-1.png>", "<My note (1).md>", "😀.md"],
  ],
])("%s", (text, links) => expect(found(text)).toEqual(links));

test("hostile documents are read in one pass", () => {
  const size = 100_000;
  // Repeated, the parts leave brackets, destinations or titles unfinished, so a search that ran to
  // the text's end anew for each opening would show in the time.
  const texts = ["[[", "](", "[](a", '[](a "', "[](<", "[[a]", "[](a ", "[](a](", "[](a()"].map((part) =>
    part.repeat(size),
  );
  const started = performance.now();
  // The last text closes its open links with 100,000 blanks, a run that the title check must cross
  // before it knows that no quote follows.
  for (const text of [...texts, `${"[](a".repeat(size)}${" ".repeat(size)}`]) found(text);
  // Quadratic work would take minutes.
  expect(performance.now() - started).toBeLessThan(10_000);
});
