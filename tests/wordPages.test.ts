import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import {
  Document,
  Footer,
  FootnoteReferenceRun,
  Header,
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
import { expect, onTestFinished, test } from "vitest";
import { openDesktopShell } from "../platform/desktop-shell/index.ts";
import { startDocumentPrintBroker } from "../src/host/documents/documentPrintBroker.ts";

const paragraph = (...children: readonly (ParagraphChild | string)[]) =>
  new Paragraph({
    children: children.map((child) => (typeof child === "string" ? new TextRun(child) : child)),
  });
const row = (text: string, tableHeader = false) =>
  new TableRow({ tableHeader, children: [new TableCell({ children: [paragraph(text)] })] });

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
      rows: [row("Item", true), ...Array.from({ length: 80 }, (_, at) => row(`Line ${at + 1}.`))],
    }),
    paragraph("Sum", new FootnoteReferenceRun(2), new PageBreak(), "Regards"),
  ],
};

test("a Word file is drawn with its letterhead, notes and page numbers on the pages where they belong", async () => {
  const folder = await mkdtemp(path.join(tmpdir(), "word-pages-"));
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
  const file = new Document({
    sections: [letter],
    footnotes: { 1: note("Or Anna"), 2: note("Without tax") },
  });
  const response = await fetch(environment["CORVANE_DOCUMENT_PRINT_ENDPOINT"] ?? "", {
    method: "POST",
    headers: { Authorization: `Bearer ${environment["CORVANE_DOCUMENT_PRINT_TOKEN"]}` },
    body: new Uint8Array(await Packer.toBuffer(file)),
  });
  const text = await runOfficeJob("text", [await response.bytes(), ".pdf"]);
  const pages = text.split(/^## Page \d+\n/m).slice(1);
  expect(
    pages.map((page) =>
      page
        .replace(/(?:Line \d+\.\s+)+/, "… ")
        .replace(/\s+/g, " ")
        .trim(),
    ),
  ).toEqual([
    "Miller & Sons Dear Ann,¹ Item … 1 Or Anna IBAN DE02",
    "Our offer Item … Sum² 2 Without tax Page 2 of 3",
    "Our offer Regards Page 3 of 3",
  ]);
  expect(text.match(/Line \d+\./g)).toHaveLength(80);
});
