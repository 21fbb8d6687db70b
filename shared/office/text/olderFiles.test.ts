import { readFile } from "node:fs/promises";
import path from "node:path";
import { zipOf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { utils, write } from "@e965/xlsx";
import { expect, test } from "vitest";
import { documentText } from "./documentText.ts";

const LETTER = `Müller GmbH 公司

Öztürk pays 80 €

| Item | 租金 |
| --- | --- |
| Rent | 80 |

Regards`;

test("a .doc is read with its letterhead, tables and notes, and without what was deleted from it", async () => {
  const bytes = await readFile(path.join(import.meta.dirname, "testing/letter.doc"));
  expect(await documentText(bytes, ".doc")).toBe(`${LETTER}\n\nFootnotes:\nWithout heating\n\nIBAN DE02`);
});

test("rich text is read as people see it, whatever it is called", async () => {
  const rtf = String.raw`{\rtf1\ansi\ansicpg1252\uc1{\fonttbl{\f0\fnil Arial;}{\f1\fnil\fcharset134 SimSun;}}
{\*\generator Word;}{\info{\title Secret}}{\header M\'fcller GmbH \f1\'b9\'ab\'cb\'be\par}{\footer IBAN DE02\par}
\'d6zt\u252?rk pays {\deleted 90 }{\v hidden}80 \u8364\'80{\footnote Without \{heating\}}\par
\trowd\intbl Item\cell{\f1\'d7\'e2\'bd\'f0}\cell\row\trowd\intbl Rent\cell 80\cell\row\pard
{\pict\bin3 }}}}{\field{\*\fldinst HYPERLINK "https://example.com"}{\fldrslt Regards}}}`;
  const text = `${LETTER.replace("80 €", "80 €[^footnote-1]")}\n\n[^footnote-1]: Without {heating}\n\nIBAN DE02`;
  for (const extension of [".rtf", ".doc"])
    expect(await documentText(Buffer.from(rtf, "latin1"), extension)).toBe(text);
});

test("whatever is called .xls gives the cells as they are shown", async () => {
  const sheet = utils.aoa_to_sheet([
    ["Kunde", "Betrag", "Konto"],
    ["Öztürk", 1234.5, "6222021234567890123"],
  ]);
  Object.assign(sheet["B2"], { z: "#,##0.00" });
  const workbook = { SheetNames: ["Sheet1"], Sheets: { Sheet1: sheet } };
  const page = `<html><meta charset=utf-8><table><tr><td>Kunde<td>Betrag<td>Konto</tr><tr><td>Öztürk<td>1,234.50<td>6222021234567890123</table>`;
  const files: Record<string, Uint8Array> = {
    "Excel 97": write(workbook, { type: "buffer", bookType: "biff8" }),
    "Excel 2003's markup": Buffer.from(write(workbook, { type: "string", bookType: "xlml" })),
    OpenDocument: write(workbook, { type: "buffer", bookType: "ods" }),
    "newer than its name": write(workbook, { type: "buffer", bookType: "xlsx" }),
    "a bank's page": Buffer.from(page),
    "a list": Buffer.from("Kunde\tBetrag\tKonto\nÖztürk\t1,234.50\t6222021234567890123\n"),
  };
  const texts: Record<string, string> = {};
  for (const [name, bytes] of Object.entries(files))
    texts[name] = await documentText(bytes, name === "OpenDocument" ? ".ods" : ".xls");
  const text =
    "## Sheet: Sheet1\nA1: Kunde | B1: Betrag | C1: Konto\nA2: Öztürk | B2: 1,234.50 | C2: 6222021234567890123\n";
  expect(texts).toEqual(Object.fromEntries(Object.keys(files).map((name) => [name, text])));
});

test("OpenDocument texts and slides are read as their pages show them", async () => {
  const read = async (extension: string, body: string, header = "") =>
    documentText(
      await zipOf({
        "content.xml": `<office:body>${body}</office:body>`,
        "styles.xml": `<style:header>${header}</style:header>`,
      }),
      extension,
    );
  const cell = (text: string, look = "") =>
    `<table:table-cell${look}><text:p>${text}</text:p></table:table-cell>`;
  const rows = [
    [cell("Rent", ' table:number-columns-spanned="2"'), "<table:covered-table-cell/>", cell("租金")],
    [cell("1"), cell("2"), cell("3")],
  ];
  const letter = `<text:tracked-changes><text:p>90</text:p></text:tracked-changes><text:h>Offer</text:h>
    <text:p>80<text:s/>&lt;€&gt;<text:line-break/>net<text:note><text:note-citation>1</text:note-citation><text:note-body><text:p>cold</text:p></text:note-body></text:note></text:p>
    <table:table>${rows.map((cells) => `<table:table-row>${cells.join("")}</table:table-row>`).join("")}</table:table>`;
  const text = await read(".odt", letter, "<text:p>Müller GmbH</text:p>");
  expect(text.replace(/\s*\n\s*/g, "\n")).toBe(
    "Müller GmbH\n## Offer\n80 <€>\nnet (1:\ncold\n)\nRent |  | 租金\n1 | 2 | 3",
  );
  const page = (words: string) => `<draw:page draw:name="a"><text:p>${words}</text:p></draw:page>`;
  expect(await read(".odp", page("One") + page("Two"))).toBe("## Slide 1\n\nOne\n\n## Slide 2\n\nTwo");
  await expect(documentText(await zipOf({ "content.xml": "locked" }), ".odt")).rejects.toThrow();
});
