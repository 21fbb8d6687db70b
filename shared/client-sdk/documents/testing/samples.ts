/*
 * Builds office files and PDFs in memory as test input. The workbook and the document go through
 * real writer libraries, while the other archives are put together from hand-written XML parts, so
 * that a test controls every byte of a part. Those archives all end in the same zip writer, and
 * their bytes can then be patched to disagree with what was written. The PDF is plain text whose
 * objects refer to each other by fixed numbers.
 */
import { Document, Packer, Paragraph, Table, TableCell, TableRow } from "docx";
import ExcelJS from "exceljs";
import { writeZip } from "../../zip/writer.ts";

/** Office files as other programs write them. */

export async function sampleWorkbook(): Promise<Uint8Array> {
  const workbook = new ExcelJS.Workbook();
  // This sheet comes first, so a reader that simply takes the first sheet gets a hidden one.
  workbook.addWorksheet("secret", { state: "veryHidden" });
  const sheet = workbook.addWorksheet("销售", { views: [{ state: "frozen", ySplit: 1 }] });
  // These become rows 1 to 5, which the formulas rely on: C3+C4 is 4890 + 3205 = 8095, stored as
  // the result. The formula beside it has no stored result, so a reader meets both cases.
  sheet.addRows([
    ["第三季度销售"],
    ["Region", "Q2", "Q3", "On target"],
    ["华东", 4120, 4890, true],
    ["<b>North</b>", 3310, 3205, false],
    ["Total", { formula: "B3+B4" }, { formula: "C3+C4", result: 8095 }],
  ]);
  sheet.mergeCells("A1:D1");
  sheet.getColumn(1).width = 20;
  // Both colours are indexes into the workbook's theme, not RGB values, so a reader has to look
  // them up.
  sheet.getCell("A1").style = {
    font: { bold: true, size: 14, color: { theme: 0 } },
    fill: { type: "pattern", pattern: "solid", fgColor: { theme: 4 } },
    alignment: { horizontal: "center" },
    border: { bottom: { style: "double" } },
  };
  // The bar and the line break would split a cell in a text table that doesn't escape them, and
  // null leaves a gap between two filled cells.
  workbook.addWorksheet("Notes", { state: "hidden" }).addRow(["a|b\nc", null, "Draft"]);
  return new Uint8Array(await workbook.xlsx.writeBuffer());
}

export function sampleDocument(): Promise<Uint8Array> {
  const row = (...texts: string[]) =>
    new TableRow({ children: texts.map((text) => new TableCell({ children: [new Paragraph(text)] })) });
  // Covers text that XML must escape, an empty paragraph, a table and a forced page break.
  const children = [
    new Paragraph({ text: "季度报告", heading: "Heading1" }),
    new Paragraph("Sales grew in Q3 <by 13%> & costs fell."),
    new Paragraph(""),
    new Table({ columnWidths: [3000, 3000], rows: [row("Region", "Q3"), row("华东", "4890")] }),
    new Paragraph({ text: "Outlook", pageBreakBefore: true }),
  ];
  return Packer.toBuffer(new Document({ sections: [{ children }] }));
}

/**
 * The keys are the paths within the archive, so no path can occur twice.
 */
export const zipOf = (parts: Readonly<Record<string, string | Uint8Array>>): Promise<Uint8Array> =>
  writeZip(Object.entries(parts).map(([name, content]) => ({ name, content })));

/** A workbook of hand-written sheets, for what no program would write. */
export const workbookOf = (sheets: readonly string[], parts: Readonly<Record<string, string>> = {}) =>
  zipOf({
    "xl/workbook.xml": sheets.map((_, index) => `<sheet name="S${index}" r:id="r${index}"/>`).join(""),
    "xl/_rels/workbook.xml.rels": sheets
      .map(
        (_, index) =>
          `<Relationship Id="r${index}" Type="x/worksheet" Target="/xl/worksheets/sheet${index}.xml"/>`,
      )
      .join(""),
    ...Object.fromEntries(sheets.map((xml, index) => [`xl/worksheets/sheet${index}.xml`, xml])),
    ...parts,
  });

/** Overwrites a 16-bit field of the archive's last directory header. */
export function patchLastEntry(archive: Uint8Array, offset: number, value: number): Uint8Array {
  // The copy leaves the given archive as it was. The offset counts from the header's signature:
  // 10, for example, is the compression method in the zip format.
  const copy = Buffer.from(archive);
  copy.writeUInt16LE(value, copy.lastIndexOf("PK\x01\x02") + offset);
  return copy;
}

/**
 * The fixed parts come last and replace given ones of the same name, whereas in `workbookOf` the
 * given parts win.
 */
export const presentationOf = (
  slide: string,
  parts: Readonly<Record<string, string>> = {},
): Promise<Uint8Array> =>
  zipOf({
    ...parts,
    "ppt/presentation.xml": '<p:sldIdLst><p:sldId id="256" r:id="r1"/></p:sldIdLst>',
    "ppt/_rels/presentation.xml.rels":
      '<Relationships><Relationship Id="r1" Target="slides/slide1.xml"/></Relationships>',
    "ppt/slides/slide1.xml": slide,
  });

/** Chinese text is in a font that the file names and doesn't hold, as many programs write it. */
export function samplePdf(text: string, pages = 1): string {
  // Objects 1 to 4 are the catalog, page list, resources and text, so three pages become objects
  // 5, 6 and 7. All of them show the same text.
  const numbers = Array.from({ length: pages }, (_, index) => index + 5);
  // A single Chinese character switches the whole text to the Chinese font and to hex strings.
  const isChinese = /\p{Script=Han}/u.test(text);
  // The encoding UniGB-UCS2-H takes two bytes per character, high byte first, hence the swap: "华"
  // (U+534E) becomes <534e>. Other text is written as it is, so a caller must escape lone
  // parentheses and backslashes.
  const lettersOf = (line: string) =>
    isChinese ? `<${Buffer.from(line, "utf16le").swap16().toString("hex")}>` : `(${line})`;
  const lines = text.split("\n").map((line) => `${lettersOf(line)} Tj`);
  // `Td` moves relative to the start of the line before, so the lines stand at heights 100, 85, 70
  // and so on.
  const stream = `BT /F1 12 Tf 20 100 Td ${lines.join(" 0 -15 Td ")} ET`;
  const font = isChinese
    ? `/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType0
      /BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>>>]`
    : "/Type1/BaseFont/Helvetica";
  // The stream's length in characters equals its length in bytes as long as the text is ASCII or
  // becomes hex.
  return `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[${numbers.map((number) => `${number} 0 R`).join(" ")}]/Count ${pages}>> endobj
3 0 obj <</Font<</F1<</Type/Font/Subtype${font}>>>>>> endobj
4 0 obj <</Length ${stream.length}>> stream
${stream}
endstream endobj
${numbers
  .map(
    (number) =>
      `${number} 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R/Resources 3 0 R>> endobj`,
  )
  .join("\n")}
trailer <</Root 1 0 R>>`;
}
