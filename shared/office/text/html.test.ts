import { expect, test } from "vitest";
import { htmlToText } from "./html.ts";

test.each([
  ['<p title="a > b">Caf&eacute;&nbsp;&copy; 1 < 2', "Café © 1 < 2"],
  ["<head><title>x</title></head><body>a<script>b()</script></body><!-- <p>c --><p>d", "a\n\nd"],
  ["<h2><div>A <b>b</b></div></h2><h3></h3>text", "## A b\n\ntext"],
  ["<ul><li>a<ul><li>b</ul><li>c</ul><ol start=3><li>d<li><p>e</p></ol>", "- a\n  - b\n- c\n\n3. d\n\n4. e"],
  ["<ul><li><h3>A</h3>text</ul>", "### A\n\ntext"],
  ["<table><tr><th>Name<th>Age</tr> <tr><td><p>Ann</p><td></table>", "Name | Age\nAnn |"],
  ["<table><tr><td><h1>A</h1><p>text</p></td><td>menu</td></tr></table>", "# A\n\ntext\n\nmenu"],
  ["<pre># none\n  x\n</pre>", "```\n# none\n  x\n```"],
  ['<a href="/x">A</a>', "A"],
])("%s is read as a reader sees it", (html, text) => {
  expect(htmlToText(html)).toBe(text);
});

test("elements that are never closed end neither the text nor the stack", () => {
  expect(htmlToText("<p>a<font>".repeat(400))).toBe(Array(400).fill("a").join("\n\n"));
  expect(htmlToText(`a${"<div>".repeat(20_000)}b`)).toMatch(/^a/);
});
