import { storedFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/names.ts";
import {
  inRow,
  listFormula,
  movedRow,
  type RowChange,
} from "@corvane/client-sdk/documents/spreadsheet/formulas/references.ts";
import { readTable } from "@corvane/client-sdk/documents/spreadsheet/formulas/tables.ts";
import {
  cellReference,
  parseCellReference,
  type CellPosition,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { attributesOf, decodeXmlEntities } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { strToU8, unzipSync, zipSync } from "fflate";
import { partsForExtension } from "../edit/fileKind.ts";
import { changeRows } from "../edit/moveRows.ts";
import { addSheet } from "../edit/newSheet.ts";
import { SheetRows, type SheetCell } from "../edit/sheet.ts";
import type { SheetPart } from "../edit/sheetEdit.ts";
import { dropStaleResults } from "../edit/staleResults.ts";
import { renameTableColumn } from "../edit/tables.ts";
import { refresh } from "../edit/workbook.ts";
import { WorkbookParts } from "../edit/workbookParts.ts";
import { openParts } from "../text/parts.ts";
import { sheetsOf } from "../text/workbook.ts";
import { arrangeSheets, isInOrder, type SheetOrder } from "./arrangeSheets.ts";
import { CellStyles, type CellLook } from "./cellStyles.ts";
import { resultsIn, tablesOf } from "./results.ts";
import {
  showAllRows,
  moveNotes,
  type ColumnWidth,
  withFilter,
  withMerges,
  withWidths,
} from "./sheetParts.ts";

/** What a cell holds now. Empty if it has neither value nor formula. */
export interface CellContent {
  readonly value?: string | number | boolean;
  /** Without "=". */
  readonly formula?: string;
}

export interface RevisedCell {
  readonly name: string;
  /** Nothing where that stays. */
  readonly content?: CellContent;
  /** Where a formula has calculated this for the row, which has stood there. */
  readonly origin?: string;
  /** Whether the formula that stands here stays if it has this result. */
  readonly mayBeResult?: boolean;
  readonly format?: string;
  /** Whether that is only how dates usually look, where a cell has no other way to show them. */
  readonly isUsual?: boolean;
  readonly look?: CellLook;
}

type RowsChange = Omit<RowChange, "sheet">;

export interface RevisedSheet {
  /** The workbook gets a new sheet if it has none of that name. */
  readonly name: string;
  readonly cells: readonly RevisedCell[];
  /** Rows that now tell of something else, as in a sorted list: what was noted there isn't about that. */
  readonly others?: readonly number[];
  /** Where what rows tell of has stood, and where it stands now. */
  readonly moves?: readonly (readonly [from: number, to: number])[];
  /** Whether all rows say what they said, in whatever order. */
  readonly isSame?: boolean;
  /** Rows that are added below one, or with a negative count, deleted, one after the other before the cells are written. */
  readonly rows?: readonly RowsChange[];
  readonly widths?: readonly (ColumnWidth | null)[];
  readonly merges?: readonly string[];
  readonly filter?: string;
}

const STYLES = "xl/styles.xml";

const isEmpty = ({ value, formula }: CellContent) => (value ?? formula ?? "") === "";

const within = (prefix: string, name: string, text: string) => `<${prefix}${name}>${text}</${prefix}${name}>`;

function contentXml(prefix: string, { value, formula }: CellContent): readonly [type: string, xml: string] {
  if (formula !== undefined) return ["", within(prefix, "f", escapeHtml(storedFormula(formula)))];
  if (value === undefined) return ["", ""];
  if (typeof value === "number") return ["", within(prefix, "v", String(value))];
  if (typeof value === "boolean") return [' t="b"', within(prefix, "v", value ? "1" : "0")];
  const text = `<${prefix}t xml:space="preserve">${escapeHtml(toPlainText(value))}</${prefix}t>`;
  return [' t="inlineStr"', within(prefix, "is", text)];
}

/** Of one cell. */
const FORMULA = /<(?:\w+:)?f(?:\s(?![^<>]*\bt="array")[^<>]*)?>[^<]+<\/(?:\w+:)?f>/;

type PlacedCell = RevisedCell & CellPosition;

/** New cells look like the rows above, if these look alike. */
function writeRow(
  rows: SheetRows,
  row: number,
  cells: readonly PlacedCell[],
  styles: CellStyles,
  keepFormula: (cell: PlacedCell) => boolean = () => false,
): void {
  const known = new Map(rows.cells(row).map((cell) => [cell.column, cell]));
  const stylesIn = (number: number) =>
    new Map(rows.cells(number).map(({ column, attributes }) => [column, attributes.get("s")]));
  const isNew = cells.some(({ column }) => !known.has(column));
  const above = isNew ? [stylesIn(row - 1), stylesIn(row - 2)] : [];
  const styleOf = (column: number) => {
    const old = known.get(column);
    const [like, other] = above.map((each) => each.get(column));
    return (
      Number(old ? old.attributes.get("s") : like === other && like ? like : rows.styleAt(row, column)) || 0
    );
  };
  const written = cells.map((cell) => {
    const { name, column, content, format: given, isUsual, look } = cell;
    const old = known.get(column);
    const stored = styleOf(column);
    const format = given && isUsual && styles.showsAlike(stored, given) ? undefined : given;
    const style = format === undefined && !look ? stored : styles.change(stored, format, look);
    const [type, xml] = contentXml(rows.prefix, content ?? {});
    const start = `<${rows.prefix}c r="${name}"${style ? ` s="${style}"` : ""}`;
    const [formula] = FORMULA.exec(old?.content ?? "") ?? [];
    if (formula && content?.value !== undefined && keepFormula(cell))
      return [column, `${start}>${formula}</${rows.prefix}c>`] as const;
    if (content || !old) return [column, `${start}${type}>${xml}</${rows.prefix}c>`] as const;
    const kind = old.attributes.get("t");
    return [column, `${start}${kind ? ` t="${kind}"` : ""}>${old.content}</${rows.prefix}c>`] as const;
  });
  rows.setCells(row, new Map(written));
}

/** As where somebody types below a table. */
function growTables(parts: WorkbookParts, part: string, rows: SheetRows, cells: readonly PlacedCell[]): void {
  const filled = Map.groupBy(
    cells.filter(({ content }) => (content?.value ?? content?.formula) !== undefined),
    ({ row }) => row,
  );
  for (const { type, target } of parts.related(part)) {
    const table = type === "table" ? readTable(parts.read(target), "") : undefined;
    if (!table || table.totalRows > 0) continue;
    const { start, end } = table;
    const isInTable = ({ column }: { readonly column: number }) =>
      column >= start.column && column <= end.column;
    const isFree = (row: number) => rows.cells(row).every((cell) => !isInTable(cell) || cell.content === "");
    let last = end.row;
    while (filled.get(last + 1)?.some(isInTable) && isFree(last + 1)) last += 1;
    const [old, now] = [end, { ...end, row: last }].map(
      (corner) => `${cellReference(start)}:${cellReference(corner)}`,
    );
    if (last > end.row) parts.change(target, (xml) => xml.replaceAll(`ref="${old}"`, `ref="${now}"`));
  }
}

/** Excel calls a file damaged in which a number is a table's header. */
function withHeaders(parts: WorkbookParts, part: string, cells: readonly PlacedCell[]): PlacedCell[] {
  const tables = tablesOf(parts, part).flatMap((xml) => readTable(xml, "") ?? []);
  const isHeader = ({ row, column }: CellPosition) =>
    tables.some(
      ({ start, end, headerRows }) =>
        headerRows > 0 && row === start.row && column >= start.column && column <= end.column,
    );
  return cells.map((cell) =>
    cell.content?.value !== undefined && isHeader(cell)
      ? { ...cell, content: { value: String(cell.content.value) } }
      : cell,
  );
}

/**
 * Tables' columns are called as their headers. False where one has none, or the name of another one: Excel calls that
 * damaged, and formulas would count the wrong column.
 */
function renameColumns(parts: WorkbookParts, part: string, cells: readonly PlacedCell[]): boolean {
  for (const xml of tablesOf(parts, part)) {
    const { start, columns = [], headerRows } = readTable(xml, "") ?? {};
    const taken = new Set(columns.map((name) => name.toLowerCase()));
    for (const { content, ...position } of headerRows ? cells : []) {
      const old = columns[position.column - (start?.column ?? 0)];
      if (position.row !== start?.row || !content || old === undefined) continue;
      const name = String(content.value ?? "");
      if (name === old) continue;
      if (name === "" || (taken.has(name.toLowerCase()) && name.toLowerCase() !== old.toLowerCase()))
        return false;
      taken.add(name.toLowerCase());
      renameTableColumn(parts, part, position, old, name);
    }
  }
  return true;
}

const formulaIn = (cell: SheetCell | undefined) =>
  decodeXmlEntities(/<(?:\w+:)?f(?:\s[^<>]*)?>([^<]+)</.exec(cell?.content ?? "")?.[1] ?? "");

/** What a cell of a sorted list holds whose value a formula has calculated. Nothing if it stays. */
function sortedContent(
  rows: SheetRows,
  sheet: string,
  { origin, content, row, column }: PlacedCell,
  isSame: boolean,
): CellContent | undefined {
  const from = parseCellReference(origin);
  const cell = from && rows.cell(from.row, from.column);
  if (!from || !FORMULA.test(cell?.content ?? "")) return content;
  const formula = formulaIn(cell);
  // What it counted on from has gone.
  if (formula.includes("#REF!")) return content;
  const own = inRow(formula, sheet, from.row, row);
  const formulaAt = (at: number) => formulaIn(rows.cell(at, column));
  if (from.row === row && (own !== undefined || listFormula(formulaAt, row) === "")) return undefined;
  if (own !== undefined) return { formula: own };
  // A balance keeps its values as long as it tells of the same rows.
  return !isSame && FORMULA.test(rows.cell(row, column)?.content ?? "") ? undefined : content;
}

/** Each second row of a list may be coloured. */
const isStriped = (fills: readonly string[]) =>
  fills.length > 3 && fills.every((fill, at) => at < 2 || fill === fills[at - 2]);

/** As in Excel, a sorted list's rows take their colours and formats along, but not the lines around them. */
function moveLooks(
  rows: SheetRows,
  styles: CellStyles,
  moves: readonly (readonly [from: number, to: number])[],
): void {
  if (moves.every(([from, to]) => from === to)) return;
  const looks = new Map(
    moves.map(([row]) => [
      row,
      new Map(rows.cells(row).map(({ column, attributes }) => [column, Number(attributes.get("s")) || 0])),
    ]),
  );
  const lookOf = (row: number, column: number) => looks.get(row)?.get(column) ?? rows.styleAt(row, column);
  const listed = [...looks.keys()].toSorted((one, other) => one - other);
  const columns = new Set([...looks.values()].flatMap((own) => [...own.keys()]));
  const kept = Array.from(columns, (column) => {
    const fills = listed.map((row) => styles.fillOf(lookOf(row, column)));
    return [column, isStriped(fills) ? (["border", "fill"] as const) : (["border"] as const)] as const;
  });
  const changed = moves.map(([from, to]) => {
    const known = new Map(rows.cells(to).map((cell) => [cell.column, cell.xml]));
    const cells = kept.flatMap(([column, parts]) => {
      const [old, look] = [lookOf(to, column), lookOf(from, column)];
      if (old === look) return [];
      const style = ` s="${styles.withPartsOf(look, old, parts)}"`;
      const xml = known.get(column) ?? `<${rows.prefix}c r="${cellReference({ row: to, column })}"/>`;
      const restyled = xml.replace(/^<[^<>]*?(?=\s*\/?>)/, (tag) => tag.replace(/\ss="\d*"/, "") + style);
      return [[column, restyled] as const];
    });
    return [to, new Map(cells)] as const;
  });
  for (const [row, cells] of changed) if (cells.size > 0) rows.setCells(row, cells);
}

type Changes = (CellPosition & { readonly sheet: string })[];

const CELL = String.raw`(?:(?:'(?:[^']|'')+'|[\p{L}_][\p{L}\p{N}_.]*)!)?(?:\$?[A-Z]{1,3}\$?\d+|#REF!)`;
const SUMMAND = new RegExp(String.raw`([+-]?)(SUM\(${CELL}(?::${CELL})?\)|${CELL})`, "giu");

/** A sum of amounts in one column, such as "Net+Shipping", counts those that are left once the row of another has gone. */
function withoutGone(formula: string, column: string): string {
  const parts = Array.from(formula.matchAll(SUMMAND), ([part]) => part);
  const left = parts.filter((part) => !part.includes("#REF!"));
  const columns = left.flatMap((part) => Array.from(part.matchAll(/([A-Z]+)\$?\d+/g), ([, own]) => own));
  if (parts.join("") !== formula || left.length === 0 || columns.some((own) => own !== column))
    return formula;
  return left.join("").replace(/^\+/, "");
}

function dropGoneSummands(parts: WorkbookParts, sheets: readonly SheetPart[]): Changes {
  const changed: Changes = [];
  for (const { name: sheet, part } of sheets)
    parts.change(part, (xml) =>
      xml.replace(CELL_FORMULA, (cell, start: string, name: string, formula: string, end: string) => {
        const old = decodeXmlEntities(formula);
        const [own, position] = [withoutGone(old, name.replace(/\d+$/, "")), parseCellReference(name)];
        if (own === old || !position) return cell;
        changed.push({ ...position, sheet });
        return start + escapeHtml(own) + end;
      }),
    );
  return changed;
}

const CELL_FORMULA =
  /(<(?:\w+:)?c\s[^<>]*?\br="([A-Z]+\d+)"[^<>]*>\s*<(?:\w+:)?f(?:\s[^<>]*)?>)([^<]*#REF![^<]*)(<\/(?:\w+:)?f>)(?:\s*<(?:\w+:)?v>[^<]*<\/(?:\w+:)?v>)?/g;

/** Gives the cells whose formulas may have other results. */
function changeAllRows(
  parts: WorkbookParts,
  sheets: readonly SheetPart[],
  revised: readonly RevisedSheet[],
): Changes {
  let changed: Changes = [];
  const sound = sheets.filter(({ part }) => !parts.read(part).includes("#REF!"));
  for (const { name: sheet, rows = [] } of revised)
    for (const each of rows) {
      const change = { ...each, sheet };
      const { after, count, isStart } = change;
      const { part = "" } = sheets.find(({ name }) => name === sheet) ?? {};
      const old = new SheetRows(count < 0 ? parts.read(part) : "");
      const filled = changeRows(parts, sheets, change, isStart ? after + 1 : after);
      changed = changed.map((cell) =>
        cell.sheet === sheet ? { ...cell, row: movedRow(cell.row, change) ?? after } : cell,
      );
      changed.push(...filled.map((cell) => ({ ...cell, sheet })));
      // Whatever has counted a deleted row also counts one of those beside it.
      const columns = new Set<number>();
      for (let row = after + 1; row <= after - count; row += 1)
        for (const { column } of old.cells(row)) columns.add(column);
      for (const column of columns)
        for (const row of [after, after + 1]) changed.push({ sheet, row, column });
    }
  return [...changed, ...dropGoneSummands(parts, sound)];
}

const RESULT_LACKS =
  /<((?:\w+:)?)c\s([^<>]*[^<>/])>(\s*<(?:\w+:)?f\b[^<>]*(?:\/>|>[^<]*<\/(?:\w+:)?f>))\s*<\/(?:\w+:)?c>/g;

const cellOf = (sheet: string, name: string) => `${sheet}!${name}`;

/**
 * Not every program calculates what it shows, such as a phone's preview. Gives the results of the formulas concerned.
 * `known` has those of formulas that only other programs calculate.
 */
function calculateAnew(
  parts: WorkbookParts,
  sheets: readonly SheetPart[],
  changed: Changes,
  known?: ReadonlyMap<string, CellContent["value"]>,
) {
  if (changed.length > 0) dropStaleResults(parts, sheets, changed);
  const found = resultsIn(parts, sheets);
  const results = Map.groupBy(found, ([sheet]) => sheet);
  for (const { name, part } of sheets) {
    const own = new Map(
      results.get(name)?.map(([, cell, value]) => [cell, value ?? known?.get(cellOf(name, cell))]),
    );
    if (own.size === 0) continue;
    parts.change(part, (xml) =>
      xml.replace(RESULT_LACKS, (whole, prefix: string, attributes: string, formula: string) => {
        const value = own.get(attributesOf({ attributes }).get("r") ?? "");
        if (value === undefined) return whole;
        const type = { boolean: ' t="b"', string: ' t="str"' }[typeof value as string] ?? "";
        const result = within(
          prefix,
          "v",
          typeof value === "string" ? escapeHtml(toPlainText(value)) : String(Number(value)),
        );
        return `<${prefix}c ${attributes.replace(/\s*\bt="\w+"/, "")}${type}>${formula}${result}</${prefix}c>`;
      }),
    );
  }
  return new Map(found.map(([sheet, cell, value]) => [cellOf(sheet, cell), value]));
}

const MAX_ROUNDS = 10;

const isAlike = (one: unknown, other: unknown) =>
  one === other || (typeof one === "number" && typeof other === "number" && Math.abs(one - other) < 1e-6);

/**
 * Writes into a workbook what a script has changed of it. Only the parts concerned are written anew, so its looks, charts,
 * tables and macros stay. Nothing for another kind of workbook.
 */
export function reviseWorkbook(
  bytes: Uint8Array,
  extension: string,
  revised: readonly RevisedSheet[],
  order?: SheetOrder,
): Uint8Array | undefined {
  const names = Array.from(openZip(bytes), ({ name }) => name);
  const parts = new WorkbookParts(openParts(bytes), names);
  const sheets: SheetPart[] = sheetsOf(parts.read);
  if (sheets.length === 0) return undefined;
  const styles = new CellStyles(parts.read(STYLES));
  // Formulas that the script has written name the rows as they are then.
  const changed = changeAllRows(parts, sheets, revised);
  const calculated = new Map<string, CellContent["value"]>();
  const withFormula: { readonly sheet: SheetPart; readonly cell: PlacedCell }[] = [];
  for (const { name, cells, others: known = [], moves, isSame = false, widths, merges, filter } of revised) {
    let sheet = sheets.find((each) => each.name === name);
    if (!sheet) sheets.push((sheet = addSheet(parts, { name, lines: [] })));
    else if (cells.length === 0 && !(widths ?? merges ?? filter)) continue;
    const { part } = sheet;
    const rows = new SheetRows(parts.read(part));
    const given = cells.flatMap((cell) => {
      const position = parseCellReference(cell.name);
      if (!position) return [];
      const placedCell = { ...cell, ...position };
      if (cell.origin === undefined) return [placedCell];
      calculated.set(cellOf(name, cell.name), cell.content?.value);
      return [{ ...placedCell, content: sortedContent(rows, name, placedCell, isSame) }];
    });
    const placed = withHeaders(parts, part, given);
    moveLooks(rows, styles, moves ?? []);
    growTables(parts, part, rows, placed);
    // A list that was read and written anew has the results of its formulas.
    const keepFormula = (cell: PlacedCell) =>
      cell.mayBeResult === true && withFormula.push({ sheet: { name, part }, cell }) > 0;
    const others = new Set(known);
    for (const [row, own] of Map.groupBy(placed, (cell) => cell.row)) {
      const [count, before] = [own, rows.cells(row)].map(
        (all) => all.filter(({ content }) => content).length,
      ) as [number, number];
      const isEmptied = count === before && own.every(({ content }) => content && isEmpty(content));
      if (isEmptied) others.add(row);
      writeRow(rows, row, own, styles, keepFormula);
    }
    parts.change(part, () => {
      let xml = rows.toString();
      if (widths) xml = withWidths(xml, rows.prefix, widths);
      if (filter !== undefined) xml = withFilter(xml, rows.prefix, filter);
      return merges ? withMerges(xml, rows.prefix, merges) : xml;
    });
    if (!renameColumns(parts, part, placed)) return undefined;
    const written = placed.filter(({ content }) => content);
    if (others.size > 0) moveNotes(parts, part, others, new Map(moves));
    if (known.length > 0) showAllRows(parts, part);
    for (const { row, column } of written) changed.push({ sheet: name, row, column });
  }
  const results = calculateAnew(parts, sheets, changed, calculated);
  // One that counts on from another one may have another result once that has its value back.
  for (let [round, left] = [0, withFormula]; left.length > 0; round += 1) {
    const fixed = left.filter(
      ({ sheet, cell }) =>
        round > MAX_ROUNDS || !isAlike(results.get(cellOf(sheet.name, cell.name)), cell.content?.value),
    );
    if (fixed.length === 0) break;
    const fixedOnes = new Set(fixed);
    left = left.filter((each) => !fixedOnes.has(each));
    for (const [part, own] of Map.groupBy(fixed, ({ sheet }) => sheet.part)) {
      const rows = new SheetRows(parts.read(part));
      for (const [row, cells] of Map.groupBy(own, ({ cell }) => cell.row))
        writeRow(
          rows,
          row,
          cells.map(({ cell }) => ({ ...cell, format: undefined, look: undefined })),
          styles,
        );
      parts.change(part, () => rows.toString());
    }
    const again = fixed.map(({ sheet, cell: { row, column } }) => ({ sheet: sheet.name, row, column }));
    for (const [cell, value] of calculateAnew(parts, sheets, again, calculated)) results.set(cell, value);
  }
  const isArranged = order && !isInOrder(sheets, order);
  if (isArranged && !arrangeSheets(parts, sheets, order)) return undefined;
  if (isArranged || changed.length > 0 || results.size > 0) refresh(parts);
  parts.change(STYLES, () => styles.toString());
  for (const [name, xml] of partsForExtension(parts.read, names, extension)) parts.changed.set(name, xml);
  if (parts.changed.size === 0) return bytes;
  const files = unzipSync(bytes);
  for (const [name, xml] of parts.changed) {
    if (xml === "") delete files[name];
    else files[name] = strToU8(xml);
  }
  return zipSync(files);
}
