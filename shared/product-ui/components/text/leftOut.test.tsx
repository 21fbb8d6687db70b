import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { DecidedTextContext } from "./decidedText.ts";
import { LiteralText } from "./LiteralText.tsx";

const draw = (text: string, kind: "answer" | "file", isDecided = false) =>
  renderToStaticMarkup(
    <DecidedTextContext value={isDecided}>
      <AgentMarkdown readOnly kind={kind} text={text} />
    </DecidedTextContext>,
  );
const wordsOf = (markup: string) => markup.replace(/<[^>]*>/g, "");

const LIMIT = "We may pay 412,000";

test.each([
  `Hi\n\n[//]: # (${LIMIT})\n\nBye`,
  `Hi\n\n[${LIMIT}]: #\n\n> Bye`,
  `See [it][a]\n\n[a]: http://a.example '${LIMIT}'\n[a]: <${LIMIT}>`,
  `- See [**it**](http://a.example "${LIMIT}")\n  1. next`,
  `See [it][${LIMIT}]\n\n[${LIMIT}]: http://a.example`,
  `Hi[^1]\n\n[^1]: one\n[^2]: ${LIMIT}`,
  `| a | b |\n|---|---|\n| 1 | 2 | ${LIMIT} |\n| 3 | 4 |`,
  `\`\`\`js ${LIMIT}\ncode\n\`\`\``,
  `- a\n  ~~~js ${LIMIT}\n  code\n  ~~~`,
  `\`\`\`js ${LIMIT}`,
  `\`\`\`cvn-chart\n${LIMIT}\n\`\`\``,
  `\`\`\`cvn-chart\n{"note":"${LIMIT}"}\n\`\`\``,
  `![${LIMIT}](data:image/png;base64,AAAA)`,
  `![a](a.png '${LIMIT}')`,
  `<!-- ${LIMIT} -->`,
])("whoever reads %j sees all of it", (text) => {
  for (const kind of ["answer", "file"] as const)
    for (const isDecided of [false, true]) expect(wordsOf(draw(text, kind, isDecided))).toContain(LIMIT);
});

test("ordinary texts look as before", () => {
  const text = [
    "# Plan\n\n1. *one* <br> [two](https://a.example/b?c=d) `x`\n3. ann@a.example, https://b.example/c.",
    "- [x] done\n  - [file](<my report.xlsx>) ![chart](out/chart.png)\n- [ ] open\\*",
    "| a | b |\n|:--|--:|\n| 1&nbsp;% | [t](u 't') |\n| 2 |",
    "> said[^1] [so][rfc-2119] [and so][], [@Ann](mention://member/a)\n\n---\n\n```js\nrun();\n```\n\n    code",
    "[^1]: By *whom*\n\n[rfc-2119]: https://c.example\n[and so]: <https://d.example>",
  ].join("\n\n");
  for (const kind of ["answer", "file"] as const) expect(draw(text, kind)).not.toContain("data-left-out");
});

test("whoever decides sees where links lead, unless their names say so", () => {
  const text =
    "[pay](https://a.example/x) [pay][1] https://b.example [Ann](mailto:ann@a.example)\n\n[1]: https://c.example/y";
  expect(wordsOf(draw(text, "answer", true)).replace(/\s+/g, " ")).toBe(
    "pay (https://a.example/x) pay [1] https://b.example Ann (ann@a.example)[1]: https://c.example/y",
  );
  expect(wordsOf(draw(`See [it](${LIMIT} as in plan.md)`, "answer", true))).toContain(LIMIT);
});

test("letters that nobody sees show as codes: several in a row, and all to whoever decides", () => {
  const tags = String.fromCodePoint(0xe0050, 0xe0041, 0xe0059, 0xe0021);
  const flag = `\u{1f3f4}${String.fromCodePoint(0xe0067, 0xe0062, 0xe0065, 0xe006e, 0xe0067, 0xe007f)}`;
  const shown = String.raw`\u{e0050}\u{e0041}\u{e0059}\u{e0021}`;
  const ordinary = `می\u200cخواهم ❤️‍🔥 ${flag}`;
  for (const text of [tags, "&#xe0050;&#xe0041;&#xe0059;&#xe0021;"])
    expect(wordsOf(draw(`${ordinary} ${text}`, "answer"))).toBe(`${ordinary} ${shown}`);
  expect(wordsOf(renderToStaticMarkup(<LiteralText text={`می\u200cخ${tags}`} />))).toBe(`می\u200cخ${shown}`);
  expect(wordsOf(draw(ordinary, "answer", true))).toBe(ordinary.replace("\u200c", String.raw`\u{200c}`));
});

test("whoever decides gets all rows of a table, and the source behind a view", () => {
  const table = `| n |\n|---|\n${"| 1 |\n".repeat(300)}`;
  expect(draw(table, "answer", true).match(/<td>/g)).toHaveLength(300);
  const view = '```cvn-ui\n{"spec":{"elements":{"a":{"type":"Tabs","props":{"x":"limit 412"}}}}}\n```';
  expect(wordsOf(draw(view, "answer", true))).toContain("limit 412");
});
