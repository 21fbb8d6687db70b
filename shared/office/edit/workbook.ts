/*
 * Replaces one passage in a workbook, where old either names cells with their contents or is free
 * words. All sheets are searched first, and each that fits leaves a closure, so a passage found
 * too often is turned down before any part changes. The writing goes through SheetEdit objects
 * that share one WorkbookParts, whose changed parts are the result. Stale results are dropped and
 * refresh runs after that, because it reads the sheets as they were left. Free words that stand in
 * no cell are handed to editTexts instead.
 */
import { CellReader } from "@corvane/client-sdk/documents/spreadsheet/cells.ts";
import { cellText } from "../text/documentText.ts";
import { openParts } from "../text/parts.ts";
import { readWorkbook, sheetsOf, type TextCell, type TextRow } from "../text/workbook.ts";
import { cellLines, isAsAbove, type CellLine } from "./cellLines.ts";
import { editTexts } from "./documentTexts.ts";
import { foldText } from "./foldText.ts";
import { followTexts } from "./links.ts";
import { UnsupportedEdit, type EditedParts, type Passage } from "./passage.ts";
import { addSheet, takeNewSheets } from "./newSheet.ts";
import { SheetEdit } from "./sheetEdit.ts";
import { dropStaleResults } from "./staleResults.ts";
import { WorkbookParts } from "./workbookParts.ts";

/** Changes cells of a workbook, which agents name as they read them, or words in its cells, boxes and charts. */

const MAIN = "xl/workbook.xml";
/**
 * The name is matched lazily so that a trailing " (hidden)" stays out of it. The line's end is
 * matched, too, so that cutting the match leaves only the cells.
 */
const SHEET_LINE = /^\s*## Sheet: ([^\n]*?)(?: \(hidden\))?[^\S\n]*(?:\n|$)/;

const PIVOT = /^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/;

const BROKEN = /<(?:\w+:)?c\s[^<>]*?\br="([A-Z]+\d+)"[^<>]*>\s*<(?:\w+:)?f(?:\s[^<>]*)?>[^<]*#REF!/g;

const plain = (text: string) => foldText(text).text.trim();

/** Agents leave out formulas and what a number hides, and often write other quotation marks. */
function holds(cell: TextCell | undefined, given: string): boolean {
  if (isAsAbove(given)) return true;
  // A missing cell counts as empty text, so a passage may state that a place is empty.
  const texts = cell ? [cellText(cell), cell.text, cell.exact, cell.formula] : [""];
  return texts.some((text) => text !== undefined && plain(text) === plain(given));
}

const holdsLines = (rows: ReadonlyMap<number, TextRow>, lines: readonly CellLine[]): boolean =>
  lines.every(({ row, cells }) =>
    cells.entries().every(([column, text]) => {
      const cell = rows.get(row)?.cells.find((each) => each.column === column);
      return holds(cell, text);
    }),
  );

/** The cells in which the words stand, as they are to be. Of a number, all of it must be given. */
function* changedTexts(rows: Iterable<TextRow>, { old, new: text }: Passage) {
  const wanted = foldText(old).text;
  for (const { number: row, cells } of rows)
    for (const { column, text: shown, formula } of cells) {
      if (formula) continue;
      const { text: folded, starts, ends } = foldText(shown);
      // Text without a letter is changed only as a whole: "12" doesn't touch a cell that shows
      // "125", but "tea" is found within "green tea".
      if (!/\p{L}/u.test(shown) && folded !== wanted) continue;
      // Matches are sought in the folded text and cut from the shown one by way of starts and
      // ends. With "red" to "blue", "red, red" gives "blue" and from 3, then "blue, blue" and from
      // 8. A from of 0 means that nothing was found.
      let [changed, from] = ["", 0];
      for (let at = folded.indexOf(wanted); at >= 0; at = folded.indexOf(wanted, at + wanted.length)) {
        changed += shown.slice(from, starts[at]) + text;
        from = ends[at + wanted.length - 1] ?? shown.length;
      }
      if (from > 0) yield { row, column, text: changed + shown.slice(from), old: shown };
    }
}

const STRINGS = "xl/sharedStrings.xml";

/** The place of a cell's text in the list that all sheets share. Some programs write other quotation marks. */
const SHARED_TEXT =
  /\st\s*=\s*["']s["'][^<>]*>(?:\s*<(?:\w+:)?f\b(?:[^<>]*\/>|[^<>]*>[^<>]*<\/(?:\w+:)?f\s*>))?\s*<(?:\w+:)?v(?:\s[^<>]*)?>\s*(\d+)/g;

/** Whoever gets the file could still read in it what was taken out. */
function dropUnusedStrings(parts: WorkbookParts): void {
  const used = new Set<number>();
  for (const { type, target } of parts.related(MAIN))
    if (/sheet$/i.test(type))
      for (const [, index] of parts.read(target).matchAll(SHARED_TEXT)) used.add(Number(index));
  // Cells refer to a text by its position in the list, so an unused one is emptied, not removed.
  // If 0 and 2 are used of three texts, the second becomes empty and 2 still points to the third.
  let at = 0;
  parts.change(STRINGS, (xml) =>
    xml.replace(/<((?:\w+:)?)si(?:\s[^<>]*)?(?:\/>|>[^]*?<\/(?:\w+:)?si\s*>)/g, (string, prefix: string) =>
      used.has(at++) ? string : `<${prefix}si><${prefix}t/></${prefix}si>`,
    ),
  );
}

/** What depends on the cells is calculated anew, here and in other programs. */
export function refresh(parts: WorkbookParts): void {
  for (const { type, target } of parts.related(MAIN)) if (/sheet$/i.test(type)) followTexts(parts, target);
  dropUnusedStrings(parts);
  // It lists the cells with formulas, and Excel makes it anew.
  if (parts.names.includes("xl/calcChain.xml")) {
    parts.changed.set("xl/calcChain.xml", "");
    for (const name of ["[Content_Types].xml", "xl/_rels/workbook.xml.rels"])
      parts.change(name, (xml) =>
        xml.replace(/<(?:\w+:)?(?:Override|Relationship)\s[^<>]*calcChain[^<>]*\/>/g, ""),
      );
  }
  parts.change(MAIN, (xml) => {
    if (/<(?:\w+:)?calcPr[\s/>]/.test(xml))
      return xml
        .replace(/(<(?:\w+:)?calcPr[^<>]*?) fullCalcOnLoad="[^"]*"/, "$1")
        .replace(/<(?:\w+:)?calcPr/, '$& fullCalcOnLoad="1"');
    // The schema wants calcPr behind the sheets, external references and defined names, so the
    // last closing tag of these is sought. The lookahead passes over one that another still
    // follows.
    const end =
      /<\/(\w+:)?(?:definedNames|externalReferences|sheets)>(?![^]*<\/(?:\w+:)?(?:definedNames|externalReferences)>)/;
    return xml.replace(end, (tag, prefix = "") => `${tag}<${prefix}calcPr fullCalcOnLoad="1"/>`);
  });
  parts.changeEach(PIVOT, (xml) =>
    xml
      .replace(/ refreshOnLoad="[^"]*"/, "")
      .replace(/<(?:\w+:)?pivotCacheDefinition/, '$& refreshOnLoad="1"'),
  );
  // Charts keep a copy of their numbers and labels beside the references. Without it, the old
  // values can't be shown from there.
  parts.changeEach(/^xl\/charts\/[^/]+\.xml$/, (xml) =>
    xml.replace(/<((?:\w+:)?(?:num|str|multiLvlStr)Cache)>[^]*?<\/\1>/g, ""),
  );
}

export async function editWorkbook(
  bytes: Uint8Array,
  names: readonly string[],
  { old, new: text, all = false }: Passage,
): Promise<EditedParts> {
  const parts = new WorkbookParts(openParts(bytes), names);
  const sheets = sheetsOf(parts.read);
  const styles = parts.read("xl/styles.xml");
  const reader = new CellReader(
    { workbook: parts.read(MAIN), sharedStrings: parts.read(STRINGS), styles },
    { areDatesFixed: true },
  );
  const wantedSheet = SHEET_LINE.exec(old)?.[1];
  const { rest, added } = takeNewSheets(text, sheets);
  // Whoever only adds a sheet may leave out what stands before it.
  const kept = added.length > 0 && rest.trim() === "" ? old : rest;
  const passage = { old: old.replace(SHEET_LINE, ""), new: kept.replace(SHEET_LINE, "") };
  const lines = cellLines(passage.old);
  const newLines = lines && cellLines(passage.new);
  if (lines?.length === 0 && added.length === 0) return { count: 0, parts: new Map() };

  // Nothing is written while the sheets are searched, because the count over all of them decides
  // whether anything may be.
  const found: { readonly count: number; readonly edit: SheetEdit; readonly run: () => void }[] = [];
  for await (const { name, rows } of readWorkbook(bytes)) {
    const sheet = sheets.find((each) => each.name === name);
    if (!sheet || (wantedSheet !== undefined && name !== wantedSheet)) continue;
    const edit = new SheetEdit(parts, sheets, sheet, reader);
    if (!lines) {
      const changes = Array.from(changedTexts(rows, passage));
      if (changes.length > 0) found.push({ count: changes.length, edit, run: () => edit.write(changes) });
      continue;
    }
    const own = new Map<number, TextRow>();
    for (const row of rows) if (lines.some((line) => line.row === row.number)) own.set(row.number, row);
    if (!holdsLines(own, lines)) continue;
    const columnsIn = (row: number) => own.get(row)?.cells.map(({ column }) => column) ?? [];
    const run = () => {
      if (!newLines)
        throw new UnsupportedEdit(
          'Name the cells in new, too, as in "A3: Tea | B3: 12.5", also those of rows to add.',
        );
      edit.replaceLines(lines, newLines, columnsIn);
    };
    found.push({ count: 1, edit, run });
  }
  // Free words count by the cell, named cells by the sheet: a word in three cells of two sheets
  // gives 3, while named cells that fit on both sheets give 2.
  const count = found.reduce((sum, each) => sum + each.count, 0);
  if (count === 0 && !lines) return editTexts(parts.read, names, { old, new: text, all });
  if (count === 0 || (count > 1 && !all)) return { count, parts: new Map() };
  for (const { run } of found) run();
  // A new sheet joins the list before its cells are written, so the steps after this loop see it
  // like the others.
  for (const sheet of added) {
    const own = { ...addSheet(parts, sheet), state: undefined };
    sheets.push(own);
    const edit = new SheetEdit(parts, sheets, own, reader);
    edit.write(
      sheet.lines.flatMap(({ row, cells }) =>
        Array.from(cells, ([column, written]) => ({ row, column, text: written })),
      ),
    );
    edit.remarks.push(`The sheet ${sheet.name} is new.`);
    found.push({ count: 0, edit, run: () => undefined });
  }
  const changed = found.flatMap(({ edit }) => edit.changed);
  if (changed.length === 0) throw new UnsupportedEdit("These cells hold that already: nothing is changed.");
  dropStaleResults(parts, sheets, changed);
  refresh(parts);
  const remarks = found.flatMap(({ edit }) => edit.remarks);
  // Only a sheet with more such formulas than it came with is reported, but then with all of them:
  // if one has become three, all three are named.
  const broken = sheets.flatMap(({ name, part }) => {
    const [before, now] = [parts.original(part), parts.read(part)].map((xml) =>
      Array.from(xml.matchAll(BROKEN)),
    ) as [RegExpExecArray[], RegExpExecArray[]];
    return now.length > before.length ? now.map(([, cell]) => `${cell} of ${name}`) : [];
  });
  if (broken.length > 0)
    remarks.push(`Formulas that named what is deleted have to be mended: ${broken.slice(0, 20).join(", ")}.`);
  if (names.some((name) => PIVOT.test(name)))
    remarks.push("Pivot tables are counted anew once a program opens the file.");
  return { count, parts: parts.changed, remark: remarks.join(" ") };
}
