/*
 * Pins down what a reader sees when a long text arrives as several messages: each keeps to the
 * limit, code blocks and tables stay whole in each, and no line is lost or repeated. The last test
 * covers the cut after a maximum number of messages, with its closing notice.
 */
import { expect, test } from "vitest";
import { splitBeginning, splitText } from "./text.ts";

test("a long script keeps its indents and its code block in every message", () => {
  const lines = Array.from(
    { length: 30 },
    (_, row) => `${row % 3 === 0 ? "" : "    "}total = total + ${row}`,
  );
  const parts = splitText(`Here it is:\n\n\`\`\`python\n${lines.join("\n")}\n\`\`\`\n\nRun it daily.`, 200);
  expect(parts.length).toBeGreaterThan(3);
  expect(parts.every((part) => part.length <= 200)).toBe(true);
  // An even number of fence marks gives an odd number of pieces, so each message closes the block
  // it opens.
  expect(parts.every((part) => part.split("```").length % 2 === 1)).toBe(true);
  const sent = parts.flatMap((part) => part.split("\n")).filter((line) => line.includes("total"));
  expect(sent).toEqual(lines);
});

test("a long table is one in every message", () => {
  const head = "| Name | Amount |\n|---|---:|";
  const rows = Array.from({ length: 30 }, (_, row) => `| Ann ${row} | ${row}.50 |`);
  const parts = splitText(`Here it is:\n\n${head}\n${rows.join("\n")}\n\nThat is all.`, 200);
  expect(parts.length).toBeGreaterThan(3);
  // Two pieces around the head mean that it occurs exactly once in each message.
  expect(parts.every((part) => part.length <= 200 && part.split(head).length === 2)).toBe(true);
  expect(parts.flatMap((part) => part.split("\n").filter((line) => line.includes("Ann")))).toEqual(rows);
});

test("a message ends within no number", () => {
  // 44 characters, so a plain cut at 50 would fall after the sixth digit; the cut moves back to
  // 44.
  const text = "营业收入".repeat(11);
  expect(splitText(`${text}12345678元`, 50)).toEqual([text, "12345678元"]);
});

test("what goes beyond the last message is left out, and that one says how much and where it is", () => {
  const rows = Array.from({ length: 90 }, (_, row) => `| Ann ${row} | ${row}.50 |`);
  const text = ["| Name | Amount |", "|---|---:|", ...rows].join("\n");
  const parts = splitBeginning(text, 400, 3, { locale: "en-US", place: "all.md" });
  expect(parts).toHaveLength(3);
  expect(parts.every((part) => part.length <= 400)).toBe(true);
  // The closing bars keep row 1 from being found inside row 11.
  const shown = rows.filter((row) => parts.some((part) => part.includes(row))).length;
  expect(shown).toBeGreaterThan(40);
  expect(parts.at(-1)).toMatch(new RegExp(`\\n${shown} of 90 rows; all are in all\\.md$`));
});
