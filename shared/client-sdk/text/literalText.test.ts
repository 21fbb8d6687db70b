/*
 * Checks how literal texts are cut into spans and blocks, and what HTML comes of them. Spans are
 * compared as strings in which each kind but plain text has a tag, while blocks are compared by
 * kind or whole. Many cases are near misses, which have to come back unchanged.
 */
import { expect, test } from "vitest";
import { literalHtml } from "./literalHtml.ts";
import { literalBlocks, literalSpans, type LiteralSpan, plainBlocks } from "./literalText.ts";

/** With `<kind>` around what is drawn. */
const drawn = (spans: readonly LiteralSpan[]): string =>
  spans
    .map((span) => {
      if (span.kind === "text") return span.text;
      const inner =
        span.kind === "strong" ? drawn(span.spans) : span.kind === "mention" ? span.name : span.text;
      return `<${span.kind}>${inner}</${span.kind}>`;
    })
    .join("");

// Plain text is written without a tag, so an equal string means that no mark was found. In "2**3"
// a digit stands before the marks, and in "g(**a, **b)" a letter follows the second pair, so that
// can't close.
test.each([
  "120*80*60 cm, 2**3 and 4**5, 2 ** 3 ** 4",
  "f(**kwargs), g(**a, **b), f(**a,**b), __init__.py",
  "138****5678 或 139****4321，张**和李**同意",
  "src/**/*.ts and lib/**/*.js, /** Adds **/",
  String.raw`\\server\sales, C:\new\*.txt`,
  "5` and 6`, don`t, ann@www.example.com",
  "open 9~12 and 14~18, ~~ 5 ~~",
])("%j has nothing to draw", (text) => expect(drawn(literalSpans(text))).toBe(text));

// A colon before the closing marks lets a digit follow them, as in "**合计：**500元"; after other
// signs, a Latin letter or digit there keeps them from closing.
test.each([
  ["**合计：**500元，请**务必**确认", "<strong>合计：</strong>500元，请<strong>务必</strong>确认"],
  ["**✅ Done:** run `npm i`", "<strong>✅ Done:</strong> run <code>npm i</code>"],
  [
    "(https://a.example/x_(y)), www.b.example.",
    "(<link>https://a.example/x_(y)</link>), <link>www.b.example</link>.",
  ],
  [
    "合同：https://a.example/x（仅内部）、„https://b.example“",
    "合同：<link>https://a.example/x</link>（仅内部）、„<link>https://b.example</link>“",
  ],
  ["**[@Ann](mention://member/1) first**", "<strong><mention>Ann</mention> first</strong>"],
])("draws the marked words of %j", (text, expected) => expect(drawn(literalSpans(text))).toBe(expected));

// Neighbouring plain lines are merged, so one block with the whole text means that no line was
// taken for anything else. "- 50" may be a negative number, a list needs two items, and a fence
// that is never closed opens no code.
test.each([
  "> 50 pieces\n\n\n  - one line",
  "- 50\n- 30",
  "3.5 kg\n4.5 kg",
  "# read it\nrows = 1\n# write it",
  "## clean up\n# rm -rf /srv/data\nls /srv/data\n\n## start\nsystemctl start nginx",
  "## 清理\nnpm ci\n# 启动\nnpm start",
  "def f():\n\tif x:\n\t\treturn 1\n\n    y = 2",
  "a\n=====\n[note]: b\n---",
  "x | y\nz",
  "```\nopen",
])("%j keeps each line", (text) => expect(literalBlocks(text)).toEqual([{ kind: "lines", text }]));

// A heading right below another line counts if that line is an item or ends a sentence and the
// title has a capital. The single items are "lines", as one item makes no list.
test.each([
  "## Today\n- call Ann\n## Tomorrow\n- write Bob",
  "## Summary\nSAP is late.\n## Next\nI need help.",
  "## 今日\n开会\n## 明天\n写报告",
])("%j keeps its headings, though no empty lines part them", (text) =>
  expect(literalBlocks(text).map(({ kind }) => kind)).toEqual(["heading", "lines", "heading", "lines"]),
);

test("numbers, boxes and indents of lists stay, and so do the columns of a spreadsheet", () => {
  const list = literalBlocks("3. a\n7) b\n  - [x] c\n- d")[0];
  expect(list?.kind === "list" && list.items.map(({ indent, marker }) => [indent, marker])).toEqual([
    [0, "3."],
    [0, "7)"],
    [2, "☑"],
    [0, "•"],
  ]);
  // The heading is accepted because a table begins right below it. The empty line before it is the
  // "lines" block, and the escaped bar in the last row parts no cells.
  expect(
    literalBlocks("\tMon\nAnn\t1\n\n## Plan\na|b\n-|-\n1|2\\|3\n```js\nx\n```").map(({ kind }) => kind),
  ).toEqual(["columns", "lines", "heading", "table", "code"]);
  const rows = [
    ["", "Mon", "Tue", "Wed"],
    ["Ann", "", "5", ""],
  ];
  // The last row's end is trimmed.
  expect(literalBlocks("\tMon\tTue\tWed\nAnn\t\t5")).toEqual([{ kind: "columns", rows }]);
  // Here the heading stays a plain line, and its text ends with the break of the empty line that
  // follows.
  expect(plainBlocks("## Plan\n\n\tMon\tTue\tWed\nAnn\t\t5")).toEqual([
    { kind: "lines", text: "## Plan\n" },
    { kind: "columns", rows },
  ]);
});

// Letters of other scripts than Latin are enough for a heading, with no capital needed: Chinese
// and Arabic have none.
test.each(["## 议程\n- 预算\n## 下周\n我们走", "## Итоги\nпродажи выросли\n\n## الخطة\nهذا النص"])(
  "headings of %j are drawn",
  (text) => expect(literalBlocks(text).filter(({ kind }) => kind === "heading")).toHaveLength(2),
);

test("other programs get the blanks, lines and cells of a literal text", () => {
  // Of four blanks at a line's start, three become no-break spaces and the last stays. The first
  // "<br>" after "d" is the typed break, the second makes the empty line visible.
  expect(literalHtml("a <b>\n    c  d\n\n\tMon\nAnn\t1")).toBe(
    "<p>a &lt;b&gt;<br>\u00a0\u00a0\u00a0 c\u00a0 d<br><br></p>" +
      "<table><tr><td></td><td>Mon</td></tr><tr><td>Ann</td><td>1</td></tr></table>",
  );
});
