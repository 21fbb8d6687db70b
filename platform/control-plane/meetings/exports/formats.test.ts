/*
 * Writes real PDFs through writeDocument and looks at what they store. The first test reads the
 * raw maps from glyphs to characters; the other two read the text back with pdfText.
 */
import { pdfText } from "@corvane/office/pdf.ts";
import { expect, test } from "vitest";
import { writeDocument } from "./writeDocument.ts";

test("a PDF stores the characters of the minutes, not radicals that look the same", async () => {
  const text = "日人一大至见长用户胶";
  const [file] = await writeDocument("pdf", "Minutes", [{ kind: "text", text }]);
  const pdf = Buffer.from(file?.base64 ?? "", "base64").toString("latin1");
  // Read as latin1, each byte is one character, so the maps can be matched as text. This works
  // only while the PDF is written uncompressed.
  const maps = pdf.match(/beginbf(?:char|range)[^]*?endbf/g)?.join("") ?? "";
  const stored = [...maps.matchAll(/<([\dA-F]{4})>$/gm)].map(([, code]) =>
    String.fromCharCode(Number(`0x${code}`)),
  );
  expect(new Set(stored)).toEqual(new Set(text.match(/./g)));
});

test("a PDF keeps every digit, quote and dash beside Latin letters", async () => {
  const text = `Q1 rose 3% in 60 days: "it's official" – it’s “final”, 第1章，12月`;
  const [file] = await writeDocument("pdf", "Minutes", [{ kind: "text", text }]);
  expect(await pdfText(Buffer.from(file?.base64 ?? "", "base64"))).toContain(text);
});

test("no line of a PDF begins with a mark that ends a sentence", async () => {
  // Paragraphs of 10 to 59 characters, each with a full stop, so that some fill a line just before
  // it.
  const text = Array.from({ length: 50 }, (_, length) => `${"字".repeat(length + 10)}。`).join("\n");
  const [file] = await writeDocument("pdf", "Minutes", [{ kind: "text", text }]);
  expect(await pdfText(Buffer.from(file?.base64 ?? "", "base64"))).not.toMatch(/^\s*。/m);
});
