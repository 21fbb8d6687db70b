/*
 * Checks the text components and their helpers, mostly by rendering to static markup and comparing
 * strings, so that plugins and components are tested together. Plain helpers such as the grouping
 * of lines are called directly. The clamp test alone works on a live element, whose layout values
 * it has to fake.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { afterEach, expect, test, vi } from "vitest";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { highlightSearchMatches } from "./highlightSearchMatches.tsx";
import { isLineClampOverflowing } from "./lineClamp.ts";
import { Markdown } from "./Markdown.tsx";
import { mergeAdjacentParagraphs } from "./mergeAdjacentParagraphs.ts";
import { StructuredText } from "./StructuredText.tsx";
import { structuredTextGroups } from "./structuredTextGroups.ts";

// The clamp test replaces getComputedStyle, which must not leak into its next row.
afterEach(() => vi.unstubAllGlobals());

// Matches don't overlap, the words of a query match in either order, and brackets and dots are
// taken literally. Lowercasing "İ" can lengthen the string, so offsets from a lowercased copy
// would mark the wrong letter.
test.each([
  ["ab", "xABy ab", "x<mark>AB</mark>y <mark>ab</mark>"],
  ["aa", "aaa", "<mark>aa</mark>a"],
  ["b", "İbc", "İ<mark>b</mark>c"],
  ["", "abc", "abc"],
  ["ü", "Zu\u0308rich", "Z<mark>ü</mark>rich"],
  ["plan q3", "The Q3 plan (a.b)", "The <mark>Q3</mark> <mark>plan</mark> (a.b)"],
  ["(a.b", "x(a.b)", "x<mark>(a.b</mark>)"],
])("%j is highlighted in %j", (query, text, markup) => {
  expect(renderToStaticMarkup(highlightSearchMatches({ locale: "en-US", query, text }))).toBe(markup);
});

// "3.5 percent" is no list item, because a full stop counts as a marker only with a blank after
// it; the line becomes a title instead.
test.each([
  ["  \n ", []],
  ["only line", [{ items: ["only line"] }]],
  ["- first\nrest of it", [{ items: ["first rest of it"] }]],
  [
    "Fixes\r\n- a\r\n- b\r\n\r\n\r\n1. c\n2、d",
    [{ title: "Fixes", items: ["a", "b"] }, { items: ["c", "d"] }],
  ],
  ["3.5 percent\nfaster", [{ title: "3.5 percent", items: ["faster"] }]],
])("%j is made of groups", (text, groups) => {
  expect(structuredTextGroups(text)).toEqual(groups);
});

test("lists in plain text are shown as lists with their numbers, and other lines stay as they are", () => {
  const markup = renderToStaticMarkup(
    <StructuredText text={"Steps\n1. open\n3. close\n\nerror\n  at line 5"} />,
  );
  // Ends each item with a line break and reduces every run of tags to one bar, so the markup's
  // details don't matter.
  const text = markup
    .replace(/<\/li>/g, "\n")
    .replace(/<[^>]*>/g, "|")
    .replace(/\|+/g, "|");
  expect(text).toBe("|Steps|1.| open\n|3.| close\n|error\n  at line 5|");
});

test("merged paragraphs keep their blank lines, and a list ends the run", () => {
  const markup = renderToStaticMarkup(
    <Markdown kind="answer" text={"a\n\nb\n\n\nc\n\n- x\n\nd"} remarkPlugins={[mergeAdjacentParagraphs]} />,
  );
  expect(markup.match(/<p>.*?<\/p>/gs)).toEqual(["<p>a\n\nb\n\n\nc</p>", "<p>d</p>"]);
});

test("columns that are typed into a note with tabs are read as such", () => {
  const markup = renderToStaticMarkup(<Markdown kind="note" text={"Shifts\n\tMon\tTue\nAnn\t\t2"} />);
  expect(markup).toContain("<p>Shifts</p>");
  // The leading tab makes an empty first header, and the two tabs after "Ann" an empty cell.
  expect(markup.match(/<t[hd]>[^<]*/g)).toEqual(["<th>", "<th>Mon", "<th>Tue", "<td>Ann", "<td>", "<td>2"]);
  // These lines hold tabs too, but are already a Markdown list and table and must not be converted
  // again.
  const others = "- Mon\t9:00\n- Tue\t10:00\n\n|a\t|b\t|\n|---\t|---\t|\n|c\t|d\t|";
  const kept = renderToStaticMarkup(<Markdown kind="note" text={others} />);
  expect(kept.match(/<li>|<t[hd]>[^<]*/g)).toEqual(["<li>", "<li>", "<th>a", "<th>b", "<td>c", "<td>d"]);
});

test("a table of many rows shows the first ones and says how many are left", () => {
  const table = `| n |\n|---|\n${Array.from({ length: 20_007 }, (_, index) => `| ${index} |\n`).join("")}`;
  const markup = renderToStaticMarkup(<Markdown kind="answer" text={table} />);
  // With one cell per row, 200 cells are 200 rows, which leaves 20,007 − 200 = 19,807.
  expect(markup.match(/<td>/g)).toHaveLength(200);
  expect(markup).toContain("19,807");
});

test("a table's cell has several lines, and code keeps its tags", () => {
  const markup = renderToStaticMarkup(
    <Markdown kind="answer" text={"| a |\n|---|\n| one<br>two<BR /> `<br>` |"} />,
  );
  // The tag in backticks is code and not HTML, so it stays as escaped text.
  expect(markup).toMatch(/<td>one<br\/>\n?two<br\/>\n? ?<code>&lt;br&gt;<\/code><\/td>/);
});

test.each([
  ["ann@a.example", "ann@a.example"],
  ["[**Ann@a.example**](mailto:ann@a.example?subject=x)", "<strong>Ann@a.example</strong>"],
  ["[Ann](mailto:ann%2Bb@a.example)", "Ann (ann+b@a.example)"],
])("the mail address in %j is text that can be copied", (text, shown) => {
  // The address is added in brackets only where the link's text differs from it by more than case;
  // "%2B" is decoded and the subject dropped.
  for (const View of [Markdown, AgentMarkdown])
    expect(renderToStaticMarkup(<View kind="answer" text={text} />)).toContain(`<p>${shown}</p>`);
});

test("a bare web address ends at Chinese punctuation", () => {
  const markup = renderToStaticMarkup(
    <Markdown kind="answer" text="打开 https://a.example/docs，然后点击登录。" />,
  );
  expect(markup).toMatch(/ href="https:\/\/a\.example\/docs"[^>]*>https:\/\/a\.example\/docs<\/a>，然后/);
});

test("masked numbers keep their asterisks, beside what is emphasised", () => {
  const markup = renderToStaticMarkup(
    <Markdown kind="answer" text="**Call** 138****5678, 139****4321 or *ann*: `a****b`" />,
  );
  // By CommonMark's rules, the two runs of four asterisks could pair up and turn all between them
  // bold.
  expect(markup).toContain(
    "<strong>Call</strong> 138****5678, 139****4321 or <em>ann</em>: <code>a****b</code>",
  );
});

test("Markdown runs no markup and no script URL", () => {
  const markup = renderToStaticMarkup(
    <Markdown kind="answer" text="<img src=x onerror=alert(1)> [a](javascript:alert(1))" />,
  );
  // Markup that is shown as escaped text passes, since the pattern wants a real opening bracket.
  expect(markup).not.toMatch(/<img|javascript:/);
});

test.each([
  [60, false],
  [100, true],
])("clamped text that needs %i of 60 px overflows: %s", (needed, overflows) => {
  const element = document.body.appendChild(document.createElement("p"));
  // The test DOM has no layout and knows no line clamp.
  vi.stubGlobal("getComputedStyle", () => ({ getPropertyValue: () => "3" }));
  const style = "max-height: 60px;";
  element.setAttribute("style", style);
  // The height reads 60 until the inline maximum is lifted, so 100 shows only in the measurement
  // without the clamp. The width must not be 0, which would end the check early.
  Object.defineProperties(element, {
    clientWidth: { value: 200 },
    clientHeight: { value: 60 },
    scrollHeight: { get: () => (element.style.maxHeight === "none" ? needed : 60) },
  });
  // The style is read after the call and so proves that it was put back.
  expect([isLineClampOverflowing(element), element.getAttribute("style")]).toEqual([overflows, style]);
});
