import { answerAsFile, copiedMarkdown } from "@corvane/client-sdk/structuredViews/markdownHtml.ts";
import { literalAsFile, plainAsFile } from "@corvane/client-sdk/text/fileMarkdown.ts";
import { literalHtml } from "@corvane/client-sdk/text/literalHtml.ts";
import { markdownLines } from "@corvane/client-sdk/text/markdownText.ts";
import { textBetween } from "@corvane/client-sdk/text/textBetween.ts";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { ReadingView } from "../../personalWiki/reading/ReadingView.tsx";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { LiteralText, PlainText } from "./LiteralText.tsx";

const answer = (text: string) => renderToStaticMarkup(<AgentMarkdown text={text} />);
const file = (text: string) => renderToStaticMarkup(<AgentMarkdown kind="file" text={text} />);
const note = (text: string) =>
  renderToStaticMarkup(<ReadingView label="" text={text} path="a.md" place={{ place: 0 }} />);

/** Wherever a text is drawn, copied or saved. */
const DISPLAYS: Readonly<Record<string, (text: string) => string>> = {
  literal: (text) => renderToStaticMarkup(<LiteralText text={text} />),
  plain: (text) => renderToStaticMarkup(<PlainText text={text} />),
  "copied literal": literalHtml,
  "saved literal": (text) => note(literalAsFile(text)),
  "literal among Markdown": (text) => answer(textBetween(text, "literal")),
  "saved plain": (text) => note(plainAsFile(text)),
  answer,
  "copied answer": copiedMarkdown,
  "saved answer": (text) => note(answerAsFile(text)),
  "excerpt of an answer": (text) => renderToStaticMarkup(<pre>{markdownLines(text)}</pre>),
  note,
  file,
};

const LINES = "p, div, li, pre, h1, h2, h3, td, th, blockquote";

/** The words line by line, with the numbers of lists. */
function seen(markup: string): string[] {
  const page = document.createElement("div");
  page.innerHTML = markup;
  for (const list of page.querySelectorAll("ol")) {
    let number = Number(list.getAttribute("start") ?? 1) - 1;
    for (const item of list.children) {
      number = Number(item.getAttribute("value") ?? number + 1);
      item.prepend(`${number}. `);
    }
  }
  for (const end of page.querySelectorAll("br")) end.replaceWith("\n");
  for (const block of page.querySelectorAll(LINES)) {
    block.before("\n");
    block.after("\n");
  }
  return linesOf(page.textContent);
}

const linesOf = (text: string) =>
  text
    .replace(/[^\S\n]+/g, " ")
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

test.each([
  "24. Dezember: zu\n31. Dezember: zu\n2. Januar: offen",
  "8. 5. Trip\n10. 5. Party\n01. Mai\n2026. 12. 30. 회의",
  "a) Milch\nb) Brot\n(1) eins\n§ 5 Abs. 2\n1.1 Ziel",
  "> 18 years: 10 €\n< 18 years: 5 €",
  "Discount from\n> 100 €\n>= 5 pieces",
  "100\n- 20\n+ 5\n= 85",
  "+ fast\n+ cheap\n- loud",
  "3 * 4 * 5, 120*80*60 cm, 2**3 and 4**5, 5 €*) and 6 €*)",
  "Schüler*innen und Lehrer*innen, 单价*数量*折扣, 138****5678",
  "~10 people, 9~12 and 14~18, ～10～20",
  "Dear <first name>, a < b and c > d, Tom & Jerry <3",
  "C:\\_old\\*.txt, \\\\nas\\_scans\\new, D:\\Photos\\.thumbs",
  "$5 and $10, x_1 and y_2, my_file_name, #5, #tag, @Ann, C++ and C#",
  "[1] Miller 2020\n[2] Meier 2021\n[ ] open\n[Note]: save first",
  "Name: ____________\nDate: __________",
  "Kind regards\nAnn Lee\n-- \nAcme Ltd.\n+49 30 123-456",
  "Roses are red,\nViolets are blue\n– Ann",
  "10:30 Bus\n11:45 Train\nMo | Tu | We",
  "一、目标\n（1）方法\n5月12日～5月14日",
])("%j is the same on every display", (text) => {
  for (const [name, draw] of Object.entries(DISPLAYS))
    expect([name, ...seen(draw(text))]).toEqual([name, ...linesOf(text)]);
});

test.each([
  ["**Date:** 5 May\n**Place:** Berlin", ["Date: 5 May", "Place: Berlin"]],
  ["**注意：**请先备份，**100%**完成", ["注意：请先备份，100%完成"]],
  ["**S**pecific, **M**easurable", ["Specific, Measurable"]],
  ["- > 90 %: good\n- < 70 %: bad", ["> 90 %: good", "< 70 %: bad"]],
  ["5 m<sup>2</sup>, 10<sup>6</sup>, CO<sub>2</sub>, `<sup>2</sup>`", ["5 m², 10⁶, CO₂, <sup>2</sup>"]],
  ["| a | b |\n|---|---|\n| `ps | grep x` | c |", ["a", "b", "ps | grep x", "c"]],
  ["Text\n## Title\n1. a\n   - b\n3. c", ["Text", "Title", "1. a", "b", "3. c"]],
])("%j is Markdown wherever models' texts are read", (text, lines) => {
  for (const draw of [answer, copiedMarkdown, note, file]) expect(seen(draw(text))).toEqual(lines);
});

test.each([
  "\tJan\tFeb\nMiller\t1\t\nMeier\t\t2*3*4",
  "Order:\nName\tNote\nA|B\t*new*\n\nThanks, R&D",
  "*a* _b_ ~~c~~ `d` **e** [f](https://a.example) <b>g</b> &amp; \\*h",
  "# comment\nrm -rf *\n\n- one\n\n> Ann wrote\n> this",
  "Title\n---\n1. a\n2. b\n\n    c\n- [ ] d",
  "| a | b |\n|---|---|\n| 1 | |\n```sh\n# x\n```",
])("%j reads among Markdown as in a comment", (text) => {
  const wordsOf = (markup: string) => seen(markup).join(" ");
  const comment = renderToStaticMarkup(<LiteralText text={text} />);
  expect(wordsOf(answer(`**Approve**\n\n${textBetween(text, "literal")}`))).toBe(
    `Approve ${wordsOf(comment)}`,
  );
});

test("a reply below a quotation is no part of it, and dashes below several lines make no heading", () => {
  for (const draw of [answer, note, file]) {
    expect(draw("> 5 people\n> came")).toContain("<blockquote>");
    expect(draw("Milk\nBread\n---\nNails")).toMatch(/Bread<\/p>\s*<hr\/>\s*<p>Nails/);
  }
  // A program may have wrapped a file's lines.
  for (const [draw, isPart] of [
    [answer, false],
    [note, false],
    [file, true],
  ] as const)
    expect(/reply\s*<\/p>\s*<\/blockquote>/.test(draw("> Ann wrote:\n> 5 people\nMy reply"))).toBe(isPart);
  for (const draw of [note, file]) expect(draw("Title\n---\nText")).toContain("<h2>Title</h2>");
});
