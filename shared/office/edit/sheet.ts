/*
 * Takes a worksheet's XML apart into rows, changes them and joins them again. SheetRows keeps what
 * surrounds the rows as text, and a row as its start tag and the XML of its cells, which are
 * parsed when somebody asks for them. The rows must stay in the order of their numbers, since
 * #indexOf searches by halves. Inserting and deleting here moves rows and cell names, but doesn't
 * adjust the formulas that refer to them.
 */
import {
  cellReference,
  parseCellReference,
  type CellPosition,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { filledFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/references.ts";
import { attributesOf, decodeXmlEntities, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";

/** The rows of a worksheet's XML. Those that nobody touches keep theirs. */

export interface SheetCell {
  /**
   * Counts from 1, also where the file leaves out the cell's name.
   */
  readonly column: number;
  readonly attributes: ReadonlyMap<string, string>;
  /**
   * The whole cell. It has a name here even if the file gives it none, so it can be written back
   * beside others.
   */
  readonly xml: string;
  /** Between its tags. */
  readonly content: string;
}

interface SheetRow {
  /**
   * The same number stands in `open` and in the names of the cells. #renumber changes them
   * together.
   */
  number: number;
  /** Its start tag, without the sign that closes it. */
  open: string;
  /** Its cells. */
  content: string;
}

const rowTags = new XmlScanner("row");
const columnTags = new XmlScanner("col");
const cellTags = new XmlScanner("c");

function* elementsOf(scanner: XmlScanner, xml: string) {
  for (let from = 0, tag; (tag = scanner.nextTag(xml, from)); from = tag.end) {
    if (tag.kind === "end") continue;
    // An element without an end tag ends the search, and nothing is given for it.
    const end = tag.kind === "empty" ? tag : scanner.nextTag(xml, tag.end);
    if (!end) return;
    const content = tag.kind === "empty" ? "" : xml.slice(tag.end, end.start);
    yield {
      start: tag.start,
      open: xml.slice(tag.start, tag.end).replace(/\s*\/?>$/, ""),
      content,
      end: end.end,
    };
    // The loop goes on from here, behind the end tag, and so doesn't look into the content again.
    tag = end;
  }
}

const SHARED_FORMULA =
  /(<(?:\w+:)?c\s[^<>]*?\br="([A-Z]+\d+)"[^<>]*>\s*<((?:\w+:)?f))\b([^<>]*\bt="shared"[^<>]*?)(?:\/>|>([^<]*)<\/\3>)/g;

/** Each cell with a formula of its own, as one that is filled from another counts from there. */
export function withOwnFormulas(xml: string): string {
  if (!xml.includes('"shared"')) return xml;
  const shares = new Map<string | undefined, { readonly text: string; readonly name: string }>();
  return xml.replace(
    SHARED_FORMULA,
    (whole, start: string, name: string, tag: string, attributes: string, text?: string) => {
      // Cells of one group share this id. The first one carries the formula, and later ones often
      // have the id alone, so the cells must be met in the file's order. If B2 has A2*2 for its
      // group, B3 gets A3*2. A cell whose group hasn't been met stays as it is.
      const id = attributesOf({ attributes }).get("si");
      if (text) shares.set(id, { text: decodeXmlEntities(text), name });
      const share = shares.get(id);
      const [from, to] = [parseCellReference(share?.name), parseCellReference(name)];
      if (!share || !from || !to) return whole;
      // The start ends at the tag's name, so the shared attributes fall away and a plain formula
      // remains.
      return `${start}>${escapeHtml(filledFormula(share.text, from, to))}</${tag}>`;
    },
  );
}

export class SheetRows {
  /** Of all tags, where the file has one. */
  readonly prefix: string;
  readonly #before: string;
  readonly #after: string;
  #rows: SheetRow[] = [];
  #columns: readonly ReadonlyMap<string, string>[] | undefined;
  /** The corners of what it has got. */
  #written: readonly [CellPosition, CellPosition] | undefined;

  constructor(source: string) {
    const xml = withOwnFormulas(source);
    // An empty sheet may have one closed tag instead of a pair. The end tag is then put before the
    // rest, so that toString can write a start tag in either case.
    const [whole = "", prefix = "", empty] = /<(\w+:)?sheetData(?:\s*(\/)>|\s*>)/.exec(xml) ?? [];
    this.prefix = prefix;
    const start = xml.indexOf(whole);
    const end = empty ? start + whole.length : xml.indexOf(`</${prefix}sheetData`, start);
    this.#before = xml.slice(0, start);
    this.#after = empty ? `</${prefix}sheetData>${xml.slice(end)}` : xml.slice(end);
    let number = 0;
    for (const { open, content } of elementsOf(rowTags, empty ? "" : xml.slice(start + whole.length, end))) {
      // The number may be left out in the file, and then follows the row before: 1, none and 5 are
      // rows 1, 2 and 5.
      number = Number(attributesOf({ attributes: open }).get("r")) || number + 1;
      // #renumber can only replace a number that is there.
      const named = /\sr="/.test(open) ? open : `${open} r="${number}"`;
      this.#rows.push({ number, open: named, content });
    }
  }

  toString(): string {
    const rows = this.#rows.map(({ open, content }) => `${open}>${content}</${this.prefix}row>`);
    return `${this.#grown(this.#before)}<${this.prefix}sheetData>${rows.join("")}${this.#after}`;
  }

  /** Many programs, and the libraries of scripts, read no further than where a sheet says that it ends. */
  #grown(before: string): string {
    const written = this.#written;
    // Without a written cell the stated range stays as it was, even if rows were moved.
    if (!written) return before;
    return before.replace(/(<(?:\w+:)?dimension\s[^<>]*?ref=")([^"]+)/, (_, start: string, range: string) => {
      const [first, last = first] = range.split(":").map(parseCellReference);
      // The new range covers the stated one and the written cells: B2:D9 with a text in F12
      // becomes B2:F12. A range of a single cell counts as both of its corners.
      const all = [...written, ...(first && last ? [first, last] : [])];
      const corner = (choose: (...all: number[]) => number) =>
        cellReference({
          row: choose(...all.map(({ row }) => row)),
          column: choose(...all.map(({ column }) => column)),
        });
      return `${start}${corner(Math.min)}:${corner(Math.max)}`;
    });
  }

  /** Where a row stands, or would. */
  #indexOf(number: number): number {
    // Finds the first row whose number isn't smaller. With rows 2, 5 and 9, row 5 is at 1, and row
    // 6 would go in at 2.
    let [from, to] = [0, this.#rows.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if ((this.#rows[middle]?.number ?? 0) < number) from = middle + 1;
      else to = middle;
    }
    return from;
  }

  #row(number: number): SheetRow | undefined {
    const row = this.#rows[this.#indexOf(number)];
    return row?.number === number ? row : undefined;
  }

  cells(number: number): SheetCell[] {
    const { content: row = "" } = this.#row(number) ?? {};
    let column = 0;
    return Array.from(elementsOf(cellTags, row), ({ start, end, open, content }) => {
      const attributes = attributesOf({ attributes: open });
      // A cell without a name stands right of the one before it, or in column 1.
      column = parseCellReference(attributes.get("r"))?.column ?? column + 1;
      const xml = row.slice(start, end);
      const name = ` r="${cellReference({ row: number, column })}"`;
      return {
        column,
        attributes,
        content,
        xml: attributes.has("r") ? xml : xml.replace(/^<(?:\w+:)?c/, (tag) => tag + name),
      };
    });
  }

  cell(number: number, column: number): SheetCell | undefined {
    return this.cells(number).find((cell) => cell.column === column);
  }

  /** How a cell looks that isn't stored. */
  styleAt(number: number, column: number): number {
    const row = attributesOf({ attributes: this.#row(number)?.open ?? "" });
    // A row's style counts only if the row says so, and then goes before the column's. With
    // neither, the style is 0.
    if (row.get("customFormat")) return Number(row.get("s")) || 0;
    // Read once and kept, since the columns stand before the rows, in a part that doesn't change.
    this.#columns ??= Array.from(columnTags.all(this.#before), attributesOf);
    const own = this.#columns.find(
      (each) => column >= Number(each.get("min")) && column <= Number(each.get("max")),
    );
    return Number(own?.get("style")) || 0;
  }

  setCell(number: number, column: number, xml: string): void {
    this.setCells(number, new Map([[column, xml]]));
  }

  /** By their columns. */
  setCells(number: number, changed: ReadonlyMap<number, string>): void {
    // Without this, an empty change would add an empty row.
    if (changed.size === 0) return;
    // The changed cells come last and so replace stored ones of the same column. Sorting puts new
    // columns into their place, as cells have to stand from left to right.
    const cells = new Map([
      ...this.cells(number).map((cell) => [cell.column, cell.xml] as const),
      ...changed,
    ]);
    const texts = Array.from(cells)
      .toSorted(([one], [other]) => one - other)
      .map(([, xml]) => xml);
    // These corners lose every comparison, so the first write sets both columns.
    const [first, last] = this.#written ?? [
      { row: number, column: Infinity },
      { row: number, column: 0 },
    ];
    this.#written = [
      { row: Math.min(first.row, number), column: Math.min(first.column, ...changed.keys()) },
      { row: Math.max(last.row, number), column: Math.max(last.column, ...changed.keys()) },
    ];
    const row = this.#row(number) ?? this.#addRow(number, `<${this.prefix}row r="${number}"`);
    row.content = texts.join("");
    // It only helps to read the file faster, and may no longer hold.
    row.open = row.open.replace(/ spans="[^"]*"/, "");
  }

  /**
   * The number must be free: insertRows moves the rows below before it calls this, and setCells
   * calls it only if the row isn't found.
   */
  #addRow(number: number, open: string): SheetRow {
    const row = { number, open, content: "" };
    this.#rows.splice(this.#indexOf(number), 0, row);
    return row;
  }

  #renumber(row: SheetRow, number: number): void {
    row.number = number;
    row.open = row.open.replace(/(\sr=")\d+/, `$1${number}`);
    // Only the digits change, so C7 becomes C9. Formulas aren't touched.
    row.content = row.content.replace(/(<(?:\w+:)?c\s(?:[^<>]*?\s)?r="[A-Z]+)\d+/g, `$1${number}`);
  }

  /** Adds empty rows that look like another one, whose number counts as it was before. */
  insertRows(after: number, count: number, like: number): void {
    // Both are read before the rows move, because `like` is an old number. insertRows(4, 2, 5)
    // turns row 5 into 7, and the new rows 5 and 6 look like it.
    const [template, cells] = [this.#row(like), this.cells(like)];
    for (const row of this.#rows) if (row.number > after) this.#renumber(row, row.number + count);
    // A hidden model must not hide the new rows. If the model isn't stored, the rows below still
    // move, but no new ones are written.
    const open = template?.open.replace(/ (?:spans|hidden|collapsed)="[^"]*"/g, "");
    for (let number = after + 1; open && number <= after + count; number += 1) {
      const row = this.#addRow(number, open.replace(/(\sr=")\d+/, `$1${number}`));
      row.content = cells
        .map(({ column, attributes }) => {
          // Only the style is taken over, not the value or the formula. Cells without a style
          // aren't written at all.
          const style = attributes.get("s");
          const name = cellReference({ row: number, column });
          return style === undefined ? "" : `<${this.prefix}c r="${name}" s="${style}"/>`;
        })
        .join("");
    }
  }

  deleteRows(after: number, count: number): void {
    // With after 4 and count 2, rows 5 and 6 go and 7 becomes 5. The filter must run first, or
    // moved rows would fall into the gap and be lost.
    this.#rows = this.#rows.filter(({ number }) => number <= after || number > after + count);
    for (const row of this.#rows) if (row.number > after) this.#renumber(row, row.number - count);
  }
}
