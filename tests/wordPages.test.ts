/*
 * Prints a Word file to PDF through the document print broker and compares the text of its pages
 * with what Word's rules call for. The docx library builds most of the file, and withRest adds a
 * text box and a form as raw XML. The broker has to be running before print is called, because it
 * puts its endpoint and token into the environment object that print reads. At the end, two
 * altered files must be refused as a whole instead of being printed with something left out.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import {
  Document,
  Footer,
  FootnoteReferenceRun,
  Header,
  type ILevelsOptions,
  Packer,
  PageBreak,
  PageNumber,
  Paragraph,
  SimpleField,
  Table,
  TableCell,
  TableRow,
  TextRun,
  type ISectionOptions,
  type ParagraphChild,
} from "docx";
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, onTestFinished, test, vi } from "vitest";
import { openDesktopShell } from "../platform/desktop-shell/index.ts";
import { startDocumentPrintBroker } from "../src/host/documents/documentPrintBroker.ts";

/**
 * Strings become plain runs, while other children, such as footnote references and page breaks,
 * are passed on as they are.
 */
const paragraph = (...children: readonly (ParagraphChild | string)[]) =>
  new Paragraph({
    children: children.map((child) => (typeof child === "string" ? new TextRun(child) : child)),
  });
const cell = (text: string, rowSpan = 1) => new TableCell({ rowSpan, children: [paragraph(text)] });

/**
 * With titlePage set, the first header and footer belong to page one and the default ones to the
 * pages after it. The 77 is only the stored result of the NUMPAGES field: the expected "of 3"
 * shows that the pages are really counted.
 */
const letter: ISectionOptions = {
  properties: { titlePage: true },
  headers: {
    first: new Header({ children: [paragraph("Miller & Sons")] }),
    default: new Header({ children: [paragraph("Our offer")] }),
  },
  footers: {
    first: new Footer({ children: [paragraph("IBAN DE02")] }),
    default: new Footer({
      children: [
        paragraph(
          new TextRun({ children: ["Page ", PageNumber.CURRENT, " of "] }),
          new SimpleField("NUMPAGES", "77"),
        ),
      ],
    }),
  },
  children: [
    paragraph("Dear Ann,", new FootnoteReferenceRun(1)),
    new Table({
      columnWidths: [3_000, 3_000, 3_000],
      rows: [
        new TableRow({ tableHeader: true, children: [cell("Part"), cell("Item"), cell("Price")] }),
        ...Array.from({ length: 80 }, (_, at) => {
          // A group's cell spans eight rows, so only rows 0, 8, 16 and so on have it: row 8 starts
          // "Group 2". The seven rows below it have two cells, as their first column is already
          // taken.
          const group = at % 8 === 0 ? [cell(`Group ${at / 8 + 1}`, 8)] : [];
          return new TableRow({ children: [...group, cell(`Line ${at + 1}.`), cell("5.00")] });
        }),
      ],
    }),
    paragraph("Sum", new FootnoteReferenceRun(2), new PageBreak(), "Regards"),
    new Paragraph({ text: "Terms", numbering: { reference: "clauses", level: 0 } }),
    new Paragraph({ text: "Prices", numbering: { reference: "clauses", level: 1 } }),
  ],
};

/**
 * %1 stands for the level's own number, so the first clause reads "§ 1 Terms".
 */
const clauses: ILevelsOptions[] = [
  { level: 0, format: "decimal", text: "§ %1" },
  // Word's own bullet, which has its place in a font that few computers have.
  { level: 1, format: "bullet", text: "\uF0B7", style: { run: { font: "Symbol" } } },
];

/** A form's entries. */
const FORM = `<w:tbl><w:tblGrid><w:gridCol w:w="4000"/></w:tblGrid><w:tr><w:tc><w:sdt><w:sdtContent><w:p><w:r><w:t>Ann Miller</w:t></w:r>
<w:moveTo><w:r><w:t>, Hull</w:t></w:r></w:moveTo><w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:checkBox><w:checked/></w:checkBox></w:ffData></w:fldChar></w:r>
<w:r><w:fldChar w:fldCharType="end"/></w:r></w:p></w:sdtContent></w:sdt></w:tc></w:tr></w:tbl>`;

/** An address in the box at the top of a letter, as Word stores it, 5 cm below the page's edge. */
const BOX = `<w:r><mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice Requires="wps">
<w:drawing><wp:anchor><wp:positionH relativeFrom="page"><wp:posOffset>900000</wp:posOffset></wp:positionH>
<wp:positionV relativeFrom="page"><wp:posOffset>1800000</wp:posOffset></wp:positionV><wp:extent cx="2880000" cy="1080000"/><wp:wrapTopAndBottom/>
<a:graphic xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><a:graphicData><wps:wsp xmlns:wps="http://schemas.microsoft.com/office/word/2010/wordprocessingShape">
<wps:spPr><a:prstGeom prst="rect"/></wps:spPr><wps:txbx><w:txbxContent><w:p><w:r><w:t>1 Quay Street</w:t></w:r></w:p></w:txbxContent></wps:txbx></wps:wsp>
</a:graphicData></a:graphic></wp:anchor></w:drawing></mc:Choice><mc:Fallback><w:pict/></mc:Fallback></mc:AlternateContent></w:r>`;

/**
 * Gives the file as unzipped parts by name, so that the test can replace one of them before they
 * are zipped again.
 */
async function withRest(file: Document): Promise<Record<string, Uint8Array>> {
  const parts = unzipSync(await Packer.toBuffer(file));
  const xml = strFromU8(parts["word/document.xml"] ?? new Uint8Array());
  // Both replacements happen once. The box goes before the first run, inside the greeting's
  // paragraph, and the form before the section's properties, which puts it after the last clause.
  // A dollar sign in either snippet could be read as a replacement pattern.
  return {
    ...parts,
    "word/document.xml": strToU8(xml.replace("<w:r>", `${BOX}<w:r>`).replace(/(?=<w:sectPr)/, FORM)),
  };
}

test("a Word file is drawn with its letterhead, notes and page numbers on the pages where they belong", async () => {
  const folder = await mkdtemp(path.join(tmpdir(), "word-pages-"));
  // These callbacks run in reverse order, so the broker registered below is stopped before its
  // folder is removed.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const shell = openDesktopShell({
    name: "Test",
    folder: path.resolve(import.meta.dirname, ".."),
    environment: { ...process.env, CORVANE_HEADLESS: "1" },
  });
  shell.application.setUserDataPath(folder);
  const environment: NodeJS.ProcessEnv = {};
  onTestFinished(await startDocumentPrintBroker(shell, environment));
  const note = (text: string) => ({ children: [paragraph(text)] });
  // The footnotes' keys are the ids that the letter's references use, 1 after the greeting and 2
  // after the sum.
  const file = new Document({
    sections: [letter],
    numbering: { config: [{ reference: "clauses", levels: clauses }] },
    footnotes: { 1: note("Or Anna"), 2: note("Without tax") },
  });
  const print = (parts: Record<string, Uint8Array>) =>
    fetch(environment["CORVANE_DOCUMENT_PRINT_ENDPOINT"] ?? "", {
      method: "POST",
      headers: { Authorization: `Bearer ${environment["CORVANE_DOCUMENT_PRINT_TOKEN"]}` },
      body: zipSync(parts),
    });
  const parts = await withRest(file);
  const response = await print(parts);
  // The text has a "## Page" heading before each page. Splitting there leaves whatever precedes
  // the first heading at the front, and slice drops it.
  const text = await runOfficeJob("text", [await response.bytes(), ".pdf"]);
  const pages = text.split(/^## Page \d+\n/m).slice(1);
  // The first unbroken run of table rows on a page shrinks to "…", so the test doesn't depend on
  // the row at which the table breaks. "Part Item Price" is expected on page two as well, because
  // a header row is repeated where its table goes on.
  expect(
    pages.map((page) =>
      page
        .replace(/(?:(?:Group \d+\s+)?Line \d+\.\s+5\.00\s+)+/, "… ")
        .replace(/\s+/g, " ")
        .trim(),
    ),
  ).toEqual([
    "Miller & Sons 1 Quay Street Dear Ann,¹ Part Item Price … 1 Or Anna IBAN DE02",
    "Our offer Part Item Price … Sum² 2 Without tax Page 2 of 3",
    "Our offer Regards § 1 Terms • Prices Ann Miller, Hull☑ Page 3 of 3",
  ]);
  // Also beside the rest of a merged cell, each stands in its own column.
  expect(text.match(/^( +Group \d+)? {9,}Line \d+\./gm)).toHaveLength(80);

  const warn = vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  // They would be missing.
  expect((await print({ ...parts, "word/charts/chart1.xml": strToU8("<c/>") })).status).toBe(500);
  // $& puts the matched run back, so the name is still there but inside an element that Word's
  // format doesn't have. The print must fail rather than lose the name.
  const unknown = strFromU8(parts["word/document.xml"] ?? new Uint8Array()).replace(
    "<w:r><w:t>Ann Miller</w:t></w:r>",
    "<w:newer>$&</w:newer>",
  );
  expect((await print({ ...parts, "word/document.xml": strToU8(unknown) })).status).toBe(500);
});
