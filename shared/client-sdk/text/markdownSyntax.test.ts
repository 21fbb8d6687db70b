/*
 * Checks which signs survive parsing as plain characters and which still work as Markdown. The
 * first two tables run through markdownToHtml and look at the drawn result. The others call
 * parseMarkdown and inspect its tree, since "answer", "file" and "note" read the same signs
 * differently. Small recursive helpers flatten that tree into words, node types or link targets.
 */
import type { Nodes } from "mdast";
import { expect, test } from "vitest";
import { markdownToHtml } from "../structuredViews/markdownHtml.ts";
import { plainAsFile } from "./fileMarkdown.ts";
import { ownNumber } from "./markdownSyntax.ts";
import { parseMarkdown } from "./markdownText.ts";

/**
 * A break node and a line end inside a text value both come out as "\n", so equal words don't
 * prove where the breaks are. Blocks are joined with nothing between them.
 */
const wordsOf = (node: Nodes): string => {
  if (node.type === "break") return "\n";
  return "children" in node ? node.children.map(wordsOf).join("") : "value" in node ? node.value : "";
};

const drawn = (html: string) =>
  html
    .replace(/<br \/>\n/g, "\n")
    .replace(/<[^>]*>/g, "")
    .trim();

test.each([
  "120*80*60 cm, 长*宽*高 or (a+b)*(c+d)*(e+f)",
  "open 9~12 and 14~18, or 9~~12 and 14~~18",
  "x**2 + y**2 = (a+b)**2 + 2**(c+d)",
  "f(*args, **kwargs), g(*args, **kwargs), h(**a,**b)",
  "*.txt and src/*.ts, src/**/*.ts and lib/**/*.js",
  "__init__.py and __main__.py, ^_^ or ^_^",
  "see note (*), (**) and (***)",
  "\\\\server\\_sales\\x, C:\\data\\*.csv and D:\\_old\\",
  "\\(x + y\\) and \\[ x \\]",
  "138****5678 or 139****4321",
  "Ann Lee\nMill Road 3\n12345 Springfield",
  "+ 3 pieces\n+ 4 pieces",
  "2026. 12. 30. 회의\n30. 12. 2026 Termin",
  "Total\n=====\n12",
  "[注意]: 请先备份数据库\n[^2]: see above",
])("%j keeps every sign", (text) => {
  expect(drawn(markdownToHtml(text))).toBe(text);
});

// Only a number that leaves the sequence gets a value: after 3 comes 7, not 4, so it is written
// out; 8 follows 7 and needs none; the second 8 does. The 3 itself is the list's start.
test.each([
  ["**合计：**500元, **Total:**500", "<strong>合计：</strong>500元, <strong>Total:</strong>500"],
  ["其中**华东**增长**30%**。", "其中<strong>华东</strong>增长<strong>30%</strong>。"],
  ["~~旧方案~~新方案 *a*", "<del>旧方案</del>新方案 <em>a</em>"],
  ["\\*a\\* b\\_c", "*a* b_c"],
  ["1\\. a", "1. a"],
  ["[a][1]\n\n[1]: https://a.example", '<a href="https://a.example">a</a>'],
  [
    "3. a\n7. b\n8. c\n8. d",
    '<ol start="3">\n<li>a</li>\n<li value="7">b</li>\n<li>c</li>\n<li value="8">d</li>\n</ol>',
  ],
  ["1. a\n1. b", "<ol>\n<li>a</li>\n<li>b</li>\n</ol>"],
])("%j is still Markdown", (text, html) => {
  expect(markdownToHtml(text)).toContain(html);
});

test("files whose names have blanks are linked as models write them", () => {
  const linksIn = (node: Nodes): string[] =>
    node.type === "link" ? [node.url] : "children" in node ? node.children.flatMap(linksIn) : [];
  const text = [
    "See **[Q3 report](Q3 report #2 (new).docx)** and [b](out/Müller 1.pdf), not `[c](d e.md)`,",
    "[1](see page 3 there), [x](javascript:b c.md) or [a](b.md).",
  ].join(" ");
  expect(linksIn(parseMarkdown(text))).toEqual(["Q3 report #2 (new).docx", "out/Müller 1.pdf", "b.md"]);
  // Only answers get the transform for targets with blanks, so in a file just the target without
  // one is a link.
  expect(linksIn(parseMarkdown(text, "file"))).toEqual(["b.md"]);
});

test("a file reads as in other programs", () => {
  const types = (node: Nodes): string[] => [
    node.type,
    ...("children" in node ? node.children.flatMap(types) : []),
  ];
  const text = "Title\n===\n\n__a__ b\n\n+ c";
  expect(types(parseMarkdown(text, "file"))).toEqual(
    "root heading text paragraph strong text text list listItem paragraph text".split(" "),
  );
});

test("notes and files keep their line ends and numbers", () => {
  const text = "Mon: Ann\nTue: Bob\\\n120*80*60 cm *wide*";
  // toMatchObject compares only the properties given here, so the content of the emphasis isn't
  // checked, but the number and order of the nodes are.
  const end = [{ type: "break" }, { value: "120*80*60 cm " }, { type: "emphasis" }];
  const note = [{ value: "Mon: Ann" }, { type: "break" }, { value: "Tue: Bob" }, ...end];
  for (const kind of ["note", "file"] as const)
    expect(parseMarkdown(text, kind).children).toMatchObject([{ children: note }]);
});

test("the lines of a paragraph that a program has wrapped are one in a file", () => {
  const wrapped =
    "This paragraph is wrapped by the program that wrote it, as in many projects\nwhose files are read in a window of eighty columns, and its last line may be\nshort.";
  expect(wordsOf(parseMarkdown(`${wrapped}\nAnn`, "file"))).toBe(`${wrapped}\nAnn`);
  // The comparison above can't tell a break from a plain line end. Counting can: the two wrapped
  // line ends stay inside the text, and only the one behind the short last line, before "Ann", is
  // a break.
  expect(JSON.stringify(parseMarkdown(`${wrapped}\nAnn`, "file")).match(/"break"/g)).toHaveLength(1);
});

test.each([
  "8. 5. Trip\n10. 5. Party",
  "+ 50 EUR paid",
  "Schüler*innen und Lehrer*innen, 单价*数量*折扣",
  "see \\\\nas\\_scans or C:\\Old\\_scans",
])("a note keeps every sign of %j", (text) => {
  expect(wordsOf(parseMarkdown(text, "note"))).toBe(text);
  // Whatever plainAsFile does to the text has to vanish again when the result is read as a note.
  expect(wordsOf(parseMarkdown(plainAsFile(text), "note"))).toBe(text);
});

test("the items of a file keep their numbers", () => {
  const [list] = parseMarkdown("24. Dec\n31. Dec\n2. Jan", "file").children;
  // The first item has none before it to differ from, so it has no number of its own. 31 isn't 25
  // and 2 isn't 32, so both keep theirs.
  expect(list?.type === "list" && list.children.map(ownNumber)).toEqual([undefined, 31, 2]);
});
