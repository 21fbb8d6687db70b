/*
 * Splits the sheets that a workbook lacks out of a passage, and gives the workbook an empty
 * worksheet for a new one. takeNewSheets divides the text at its headings and hands back the known
 * sheets' text apart from the new sheets. addSheet copies the last sheet's entries through
 * repeatLast and stores the new part. It takes only column widths from the lines: whoever calls it
 * writes the cells into the part that it returns.
 */
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { cellLines, type CellLine } from "./cellLines.ts";
import { UnsupportedEdit } from "./passage.ts";
import type { SheetPart } from "./sheetEdit.ts";
import type { WorkbookParts } from "./workbookParts.ts";

export interface NewSheet {
  readonly name: string;
  readonly lines: readonly CellLine[];
}

const SHEET = /^[^\S\n]*## Sheet: ([^\n]*?)[^\S\n]*$/m;

/** Takes the sheets that aren't there yet out of a passage. */
export function takeNewSheets(passage: string, sheets: readonly SheetPart[]) {
  // SHEET has one group, so split gives the text before the first heading, and then a name and its
  // text by turns. A second group would upset the steps of two below.
  const [first = "", ...others] = passage.split(SHEET);
  const known = [first];
  const added: NewSheet[] = [];
  for (let at = 0; at < others.length; at += 2) {
    const [name = "", text = ""] = others.slice(at, at + 2);
    const shown = name.replace(/ \(hidden\)$/, "");
    if (sheets.some((each) => each.name.toLowerCase() === shown.toLowerCase())) {
      // The text still begins with its line break, so the heading stands on a line of its own
      // again when the pieces are joined.
      known.push(`## Sheet: ${name}${text}`);
      continue;
    }
    const lines = cellLines(text);
    if (!lines?.length)
      throw new UnsupportedEdit(`Name the cells of the new sheet ${name}, as in "A1: Month | B1: Sum".`);
    // Excel refuses a file with another name.
    if (!/^(?!')[^\\/?*[\]:]{1,31}(?<!')$/.test(name))
      throw new UnsupportedEdit(`A sheet's name has at most 31 signs, and none of \\ / ? * [ ] : in it.`);
    added.push({ name, lines });
  }
  return { rest: known.join(""), added };
}

const MAIN = "xl/workbook.xml";
const TYPES = "[Content_Types].xml";
const RELATIONS = "xl/_rels/workbook.xml.rels";
const MAX_WIDTH = 60;

/** Repeats the last such element with other values. */
export function repeatLast(xml: string, element: RegExp, values: Readonly<Record<string, string>>): string {
  // The expression needs its g flag, as matchAll throws without it.
  const last = Array.from(xml.matchAll(element)).at(-1);
  if (!last) throw new UnsupportedEdit("Nothing can be added to this file.");
  // A copy of a hidden sheet's entry would be hidden, too.
  let added = last[0].replace(/ state="[^"]*"/, "");
  // The names are pieces of an expression: "\\w+:id" finds the id under whatever prefix the file
  // uses. An attribute that the copied element lacks is not added.
  for (const [name, value] of Object.entries(values))
    added = added.replace(new RegExp(`( ${name}=")[^"]*`), (_, start: string) => start + escapeHtml(value));
  const end = last.index + last[0].length;
  return xml.slice(0, end) + added + xml.slice(end);
}

/** Adds an empty sheet behind the others, with room for what comes into it. */
export function addSheet(parts: WorkbookParts, { name, lines }: NewSheet): SheetPart {
  // Parts that were added but not saved count as well, so two new sheets get different files.
  // After sheet1.xml and sheet3.xml comes sheet4.xml, and its id is rId4Added.
  const numbers = parts.names
    .concat([...parts.changed.keys()])
    .flatMap((each) => /sheet(\d+)\.xml$/.exec(each)?.[1] ?? []);
  const file = `sheet${Math.max(0, ...numbers.map(Number)) + 1}.xml`;
  const part = `xl/worksheets/${file}`;
  const sheetIds = Array.from(parts.read(MAIN).matchAll(/ sheetId="(\d+)"/g), ([, id]) => Number(id));
  const id = `rId${file.replace(/\D/g, "")}Added`;
  const sheet = /<(?:\w+:)?sheet\s[^<>]*\/>/g;
  // The id leads from this entry to the relationship, and its target to the part. All three
  // entries have to agree with the stored part, or Excel finds the file damaged.
  parts.change(MAIN, (xml) =>
    repeatLast(xml, sheet, { name, sheetId: String(Math.max(0, ...sheetIds) + 1), "\\w+:id": id }),
  );
  parts.change(RELATIONS, (xml) =>
    repeatLast(xml, /<(?:\w+:)?Relationship\s[^<>]*\/worksheet"[^<>]*\/>/g, { Id: id, Target: `/${part}` }),
  );
  parts.change(TYPES, (xml) =>
    repeatLast(xml, /<(?:\w+:)?Override\s[^<>]*worksheet\+xml"[^<>]*\/>/g, { PartName: `/${part}` }),
  );
  const widths = new Map<number, number>();
  // A formula in brackets doesn't widen its column: "Total (=B1+B2)" counts 5 signs and 2 more,
  // which stays at the least width of 9. A text of 20 signs gives 22.
  for (const [column, text] of lines.flatMap(({ cells }) => [...cells]))
    widths.set(
      column,
      Math.min(MAX_WIDTH, Math.max(widths.get(column) ?? 9, text.replace(/ \(=.*/, "").length + 2)),
    );
  const columns = Array.from(widths)
    .toSorted(([one], [other]) => one - other)
    .map(([column, width]) => `<col min="${column}" max="${column}" width="${width}" customWidth="1"/>`);
  // Taken from the workbook, so that the new sheet speaks the same variant of the format.
  const space = /xmlns(?::\w+)?="([^"]*\/spreadsheetml\/[^"]*)"/.exec(parts.read(MAIN))?.[1] ?? "";
  parts.changed.set(
    part,
    `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<worksheet xmlns="${space}">${columns.length > 0 ? `<cols>${columns.join("")}</cols>` : ""}<sheetData/></worksheet>`,
  );
  return { name, part };
}
