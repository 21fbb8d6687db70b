/*
 * Turns answers, plain texts, typed texts and document texts into Markdown, renders that with
 * micromark and its GFM extension, and compares the HTML. What counts is thus how another renderer
 * draws the result, not the exact Markdown written. A table cell is the exception: it is compared
 * as source.
 */
import { micromark } from "micromark";
import { gfm, gfmHtml } from "micromark-extension-gfm";
import { expect, test } from "vitest";
import { answerAsFile } from "../structuredViews/markdownHtml.ts";
import { documentAsFile, literalAsFile, plainAsCell, plainAsFile } from "./fileMarkdown.ts";

/** As other programs read it. */
const elsewhere = (markdown: string) =>
  micromark(markdown, { extensions: [gfm()], htmlExtensions: [gfmHtml()] });

const chart = {
  type: "bar",
  title: "Sales",
  columns: [
    { id: "m", label: "Month" },
    { id: "s", label: "Sold" },
  ],
  rows: [["May", 12]],
  source: { recordCount: 1, excludedRecords: 0 },
  encoding: { x: "m", y: ["s"] },
};

// In the list case, 7 doesn't follow 3, so a second list starts there, while 8 follows 7 and stays
// in it.
test.each([
  ["60*40*40, 9~12 and 14~18\n__init__.py", "<p>60*40*40, 9~12 and 14~18<br />\n__init__.py</p>"],
  ["C:\\data\\*.csv <name> + 3", "<p>C:\\data\\*.csv &lt;name&gt; + 3</p>"],
  ["**合计：**500元", "<p><strong>合计</strong>：500元</p>"],
  ["3. a\n7. b\n8. c", '<ol start="3">\n<li>a</li>\n</ol>\n<ol start="7">\n<li>b</li>\n<li>c</li>\n</ol>'],
  [
    "- [x] *a* `b*c`\n\n```py\na*b\n```",
    '<em>a</em> <code>b*c</code></li>\n</ul>\n<pre><code class="language-py">a*b\n',
  ],
  [
    `\`\`\`cvn-visualization\n${JSON.stringify(chart)}\n\`\`\``,
    "<p><strong>Sales</strong></p>\n<table>\n<thead>\n<tr>\n<th>Month</th>",
  ],
])("%j reads the same in a note", (answer, html) => {
  // Some cases give only a fragment of their HTML, so this looks for it instead of comparing the
  // whole.
  expect(elsewhere(answerAsFile(answer))).toContain(html);
});

test("a text without markup keeps its signs and lines", () => {
  const text = "1. *a*\n# b\n\n> c https://a.example/x*y_z.";
  expect(elsewhere(plainAsFile(text))).toBe(
    '<p>1. *a*<br />\n# b</p>\n<p>&gt; c <a href="https://a.example/x*y_z">https://a.example/x*y_z</a>.</p>',
  );
  // A bare pipe would end the cell and a line break its row, hence the backslash and the `<br>`.
  expect(plainAsCell("a|b*\nc")).toBe("a\\|b\\*<br>c");
});

// Markdown drops blanks at a line's start, so the two before "3. a" must come out as no-break
// spaces.
test("what somebody typed is drawn in a note as in a room", () => {
  const text = "Ann*\n  3. a\n\n**b** 2*3*4\nName\tMon\nLee\t8\n```py\na*b\n```";
  expect(elsewhere(literalAsFile(text))).toBe(
    [
      "<p>Ann*<br />\n\u00a0\u00a03. a</p>",
      "<p><strong>b</strong> 2*3*4</p>",
      "<table>\n<thead>\n<tr>\n<th>Name</th>\n<th>Mon</th>\n</tr>\n</thead>",
      "<tbody>\n<tr>\n<td>Lee</td>\n<td>8</td>\n</tr>\n</tbody>\n</table>",
      '<pre><code class="language-py">a*b\n</code></pre>',
    ].join("\n"),
  );
});

// The same "# a" is text in a plain file but a heading in the Word one, where `*c*` still keeps
// its signs.
test.each([
  ["text/plain", "# a\n2*3*4", "<p># a<br />\n2*3*4</p>"],
  ["text/markdown", "# a\n*b*", "<h1>a</h1>\n<p><em>b</em></p>"],
  ["application/vnd.ms-word", "# a\n\n<b> *c*", "<h1>a</h1>\n<p>&lt;b&gt; *c*</p>"],
  ["application/pdf", "Fees\nA    1\nB   20", "<p>Fees</p>\n<pre><code>A    1\nB   20\n</code></pre>"],
])("a note made of a document of type %s reads as that does", (mediaType, text, html) => {
  expect(elsewhere(documentAsFile(text, mediaType))).toBe(html);
});
