import { expect, test } from "vitest";
import { previewText, shortenText, textParts } from "./shorten.ts";

const lines = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index + 1)).join("\n");
const ORDERS = `All orders:\n\n| Order | Sum |\n| --- | --- |\n${lines(900, (index) => `| ${index} | 5 |`)}`;
const LIST = lines(500, (index) => `${index}. Invoice`);

test.each([
  ["a table", ORDERS, /\n\| (\d+) \| 5 \|\n\n\1 of 900 rows; all are in all\.md$/],
  ["a list", LIST, /\n(\d+)\. Invoice\n\n\1 of 500 lines; all are in all\.md$/],
  ["code", `\`\`\`\n${LIST}\n\`\`\``, /Invoice\n```\n\n\d+ of 502 lines; all are in all\.md$/],
  ["one long line", "🙂".repeat(3000), /^(?:🙂)+\n\n2,9\d\d of 6,000 characters; all are in all\.md$/u],
])("%s that doesn't fit says how much of it is there, and where all is", (_, text, expected) => {
  const reader = { locale: "en-US", place: "all.md" } as const;
  const shown = shortenText(text, 3000, reader);
  expect(shown).toMatch(expected);
  expect(shown.length).toBeLessThanOrEqual(3000);
  expect(shortenText(text, text.length, reader)).toBe(text);
});

test("people read it in their language, also where nothing has the whole", () => {
  expect(shortenText(LIST, 1000, { locale: "zh-CN" })).toMatch(/500 行中的 \d+ 行；其余内容未包含在内$/);
  expect(previewText("A title 🙂 of many words", 10)).toBe("A title…");
});

test("parts of a text put together are the text, and no number or letter is cut in two", () => {
  const rows = lines(900, (index) => `${index * 12_345},Größe`);
  expect(textParts(rows, 1000).every((part) => /^\d+,Größe\n/.test(part))).toBe(true);
  const data = [
    JSON.stringify(Array.from({ length: 900 }, (_, index) => index * 12_345)),
    "共2417元，".repeat(900),
  ];
  for (const text of data)
    expect(
      textParts(text, 1000).filter((part, at, all) => /\d$/.test(part) && /^\d/.test(all[at + 1] ?? "")),
    ).toEqual([]);
  for (const text of [rows, ...data, `a${"🙂".repeat(900)}`, ""]) {
    const parts = textParts(text, 1000);
    expect(parts.join("")).toBe(text);
    expect(parts.every((part) => part.isWellFormed() && part.length <= 1000)).toBe(true);
  }
});
