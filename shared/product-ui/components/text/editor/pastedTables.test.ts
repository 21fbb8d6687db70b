import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { EditorState } from "@codemirror/state";
import { expect, test } from "vitest";
import { withPastedTables } from "./pastedTables.ts";

const SHIFTS = "\tMon\tTue\r\nAnn\t\t2\r\nBob\t3\t\r\n";
const TABLE = "|  | Mon | Tue |\n| --- | --- | --- |\n| Ann |  | 2 |\n| Bob | 3 |  |\n\n";

test.each([
  ["", SHIFTS, TABLE],
  ["# Shifts\n", SHIFTS, `\n${TABLE}`],
  ["Shifts:", `${SHIFTS}\r\nsee above`, `\n\n${TABLE}see above`],
  ["", `Shifts\n${SHIFTS}`, `Shifts\n\n${TABLE}`],
  ["", 'a|b\t"1 ""x""\n2"\nc\td', '| a\\|b | 1 "x"<br>2 |\n| --- | --- |\n| c | d |\n\n'],
  ["```\n", SHIFTS, SHIFTS],
  ["", "•\tCall Ann\r\n•\tPay\r\n", "•\tCall Ann\r\n•\tPay\r\n"],
  ["", `To do\n1.\tCall\n2.\tPay\n\n${SHIFTS}`, `To do\n1.\tCall\n2.\tPay\n\n${TABLE}`],
  ["", "\tif a:\n\t\treturn\r\n", "\tif a:\n\t\treturn\r\n"],
  ["", "\ta = 1\t# one\n\tb = 2\t# two\n", "\ta = 1\t# one\n\tb = 2\t# two\n"],
  ["", `\`\`\`\n${SHIFTS}\`\`\``, `\`\`\`\n${SHIFTS}\`\`\``],
])("after %j, %j is pasted as %j", (doc, text, pasted) => {
  const extensions = markdown({ base: markdownLanguage });
  const state = EditorState.create({ doc, selection: { anchor: doc.length }, extensions });
  expect(withPastedTables(text, state)).toBe(pasted);
});
