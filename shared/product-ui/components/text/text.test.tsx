import { renderToStaticMarkup } from "react-dom/server";
import { afterEach, expect, test, vi } from "vitest";
import { highlightSearchMatches } from "./highlightSearchMatches.tsx";
import { isLineClampOverflowing } from "./lineClamp.ts";
import { Markdown } from "./Markdown.tsx";
import { mergeAdjacentParagraphs } from "./mergeAdjacentParagraphs.ts";

afterEach(() => vi.unstubAllGlobals());

test.each([
  ["ab", "xABy ab", "x<mark>AB</mark>y <mark>ab</mark>"],
  ["aa", "aaa", "<mark>aa</mark>a"],
  ["b", "İbc", "İ<mark>b</mark>c"],
  ["", "abc", "abc"],
  ["plan q3", "The Q3 plan (a.b)", "The <mark>Q3</mark> <mark>plan</mark> (a.b)"],
  ["(a.b", "x(a.b)", "x<mark>(a.b</mark>)"],
])("%j is highlighted in %j", (query, text, markup) => {
  expect(renderToStaticMarkup(highlightSearchMatches({ locale: "en-US", query, text }))).toBe(markup);
});

test("merged paragraphs keep their blank lines, and a list ends the run", () => {
  const markup = renderToStaticMarkup(
    <Markdown text={"a\n\nb\n\n\nc\n\n- x\n\nd"} remarkPlugins={[mergeAdjacentParagraphs]} />,
  );
  expect(markup.match(/<p>.*?<\/p>/gs)).toEqual(["<p>a\n\nb\n\n\nc</p>", "<p>d</p>"]);
});

test("a table of many rows shows the first ones and says how many are left", () => {
  const table = `| n |\n|---|\n${Array.from({ length: 20_007 }, (_, index) => `| ${index} |\n`).join("")}`;
  const markup = renderToStaticMarkup(<Markdown text={table} />);
  expect(markup.match(/<td>/g)).toHaveLength(200);
  expect(markup).toContain("19,807");
});

test("Markdown runs no markup and no script URL", () => {
  const markup = renderToStaticMarkup(
    <Markdown text="<img src=x onerror=alert(1)> [a](javascript:alert(1))" />,
  );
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
  Object.defineProperties(element, {
    clientWidth: { value: 200 },
    clientHeight: { value: 60 },
    scrollHeight: { get: () => (element.style.maxHeight === "none" ? needed : 60) },
  });
  expect([isLineClampOverflowing(element), element.getAttribute("style")]).toEqual([overflows, style]);
});
