import { expect, test } from "vitest";
import { copiedMarkdown, copiedText, markdownToHtml } from "./markdownHtml.ts";

const chart = {
  type: "bar",
  title: "Sales",
  columns: [{ id: "month" }, { id: "sum", label: "Sum" }],
  rows: [["May", 3]],
  source: { recordCount: 1, excludedRecords: 0 },
  encoding: { x: "month", y: "sum" },
};

const viewOf = (elements: object) =>
  `\`\`\`cvn-ui\n${JSON.stringify({
    version: 1,
    type: "json-render",
    id: "ui-1",
    title: "Invoices",
    fallbackText: "An overview of the open invoices",
    spec: { root: "all", elements },
  })}\n\`\`\``;

const view = viewOf({
  all: { type: "Grid", props: { columns: 2 }, children: ["sums", "list"] },
  sums: { type: "MetricStrip", props: { items: [{ label: "Open", value: 21.5, suffix: " EUR" }] } },
  list: { type: "Table", props: { columns: ["From", "Sum"], rows: [["A_B_ | C", 21.5]] } },
});
const comparison = viewOf({
  all: {
    type: "ComparisonRows",
    props: { columns: null, items: [{ label: "Rent", values: ["900", "950"] }] },
  },
});

test.each([
  ["a\nb  \nc\n\n`d\ne`", "<p>a<br />\nb<br />\nc</p>\n<p><code>d e</code></p>"],
  [
    "- a\nb\n  - c\n\n```\nd\ne\n```",
    "<li>a<br />\nb\n<ul>\n<li>c</li>\n</ul>\n</li>\n</ul>\n<pre><code>d\ne\n",
  ],
  ["| a |\n|---|\n| b<br>c `<br>` |", "<td>b<br />c <code>&lt;br&gt;</code></td>"],
  ["[x](/home/me/x.txt) ![y](y.png) [z](https://z.example)", '<p>x y <a href="https://z.example">z</a></p>'],
  [`\`\`\`cvn-visualization\n${JSON.stringify(chart)}\n\`\`\``, "<td>May</td>\n<td>3</td>"],
  [view, "<li>Open: 21.5 EUR</li>"],
  [view, "<td>A_B_ | C</td>\n<td>21.5</td>"],
  [`${view}\nBoth are due.`, "<p>Both are due.</p>"],
  [comparison, "<td>Rent</td>\n<td>900</td>\n<td>950</td>"],
  [viewOf({ all: { type: "Panel", props: { label: "Today", title: "Paid" } } }), "<p>Paid: Today</p>"],
  [
    "打开 https://a.example/docs?x=(1).，然后**点击**（www.b.example/苹果）。",
    '<p>打开 <a href="https://a.example/docs?x=(1)">https://a.example/docs?x=(1)</a>.，然后<strong>点击</strong>' +
      '（<a href="http://www.b.example/%E8%8B%B9%E6%9E%9C">www.b.example/苹果</a>）。</p>',
  ],
  ["<b>a</b>", "&lt;b&gt;a&lt;/b&gt;"],
])("%j leaves the application whole", (markdown, html) => {
  expect(markdownToHtml(markdown)).toContain(html);
});

test("all rows of a long table are copied", () => {
  const rows = Array.from({ length: 3000 }, (_, index) => `| ${index} | *x* |\n`).join("");
  expect(copiedMarkdown(`| n | m |\n|---|---|\n${rows}`).match(/<tr>/g)).toHaveLength(3001);
});

test("a text program gets what a view says, and everything else as it was written", () => {
  const text = "    a\n\n```js\nf();\n```";
  expect(copiedText(text)).toBe(text);
  expect(copiedText(`${comparison}\nBoth are due.`)).toMatch(
    /^\*\*Invoices[^{]*\| Rent \| 900 \| 950 \|[^{]*due\.$/,
  );
});
