/*
 * Turns the bytes of a ".xlsx" file into sheets of plain text: names, comments, links, boxes and
 * rows with what their cells show. filledSheets gives only names, while readWorkbook yields one
 * sheet after another and leaves its rows to a generator that works as the caller iterates. One
 * CellReader serves the whole workbook. A sheet's links map is shared with its row generator,
 * which deletes from it, so the map is final only after the rows have been read. Results absent
 * from the file are calculated for all sheets together, once, when the first sheet needs them.
 */
import { CellReader, isOn, type StoredCell } from "@corvane/client-sdk/documents/spreadsheet/cells.ts";
import {
  BOLD,
  parseSpreadsheetStyles,
  STRUCK_OUT,
} from "@corvane/client-sdk/documents/spreadsheet/styles.ts";
import type { MissingResults } from "@corvane/client-sdk/documents/spreadsheet/formulas/results.ts";
import type { Cell as Result } from "@corvane/client-sdk/documents/spreadsheet/formulas/values.ts";
import {
  columnName,
  columnNumber,
  parseCellReference,
  type CellPosition,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import type { CellRange } from "@corvane/client-sdk/documents/spreadsheet/sheet.ts";
import { officeXmlText } from "@corvane/client-sdk/documents/officeText.ts";
import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { readBlocks, struckOut } from "./blocks.ts";
import { addressesOf, openParts, relationshipsOf, showsAddress, type ReadPart } from "./parts.ts";

const MAIN = "xl/workbook.xml";
/**
 * Column XFD. A row's reading ends behind it, and hidden ranges are cut to it.
 */
const MAX_COLUMN = 16_384;

const scan = {
  cell: new XmlScanner("c"),
  column: new XmlScanner("col"),
  columns: new XmlScanner("cols"),
  comment: new XmlScanner("comment"),
  link: new XmlScanner("hyperlink"),
  merge: new XmlScanner("mergeCell"),
  row: new XmlScanner("row"),
  sheet: new XmlScanner("sheet"),
};

export interface TextCell {
  readonly column: number;
  /** What the sheet shows. */
  readonly text: string;
  /**
   * Present only where the reader gives one beside the shown text. It is enough to keep a cell
   * whose text is empty.
   */
  readonly exact?: string;
  /** With "=", and how far it has been filled. */
  readonly formula?: string;
  /** Of one that is merged with those beside it. */
  readonly lastColumn?: number;
  readonly isBold?: boolean;
}

export interface TextRow {
  /**
   * Counts from 1. Rows without content are left out, so the numbers can have gaps.
   */
  readonly number: number;
  readonly isHidden: boolean;
  /** Those with content. */
  readonly cells: readonly TextCell[];
  /** Those of rows above that reach into it. */
  readonly merged: readonly Pick<TextCell, "column" | "text">[];
}

export interface TextSheet {
  readonly name: string;
  /**
   * True for "hidden" alone, as sheets that are "veryHidden" are not yielded at all.
   */
  readonly isHidden: boolean;
  /** As "C" or "F:H". */
  readonly hiddenColumns: readonly string[];
  readonly comments: readonly { readonly cell: string; readonly text: string }[];
  /** What cells open, by their names. Once the rows are read, without the addresses that stand in the cells. */
  readonly links: ReadonlyMap<string, string>;
  /** The words in boxes and shapes that lie over the cells. */
  readonly boxes: readonly string[];
  /** To be read once. */
  readonly rows: Iterable<TextRow>;
}

/** Its result says as much. */
const A_DATE = /^=DATE\(\d+,\d+,\d+\)$/;

/**
 * A formula "A1*2" that is filled to "B9" becomes "=A1*2, filled to B9". An empty formula text
 * counts as none.
 */
function formulaOf({ formula }: StoredCell): string | undefined {
  if (!formula?.text) return undefined;
  return `=${formula.text}${formula.filledTo === undefined ? "" : `, filled to ${formula.filledTo}`}`;
}

const boxesOf = (read: ReadPart, sheetPart: string) =>
  relationshipsOf(read, sheetPart)
    .filter(({ type }) => type === "drawing")
    .flatMap(({ target }) => readBlocks(read(target)));

/**
 * Without a comments part an empty string is scanned, which gives an empty list.
 */
function commentsOf(read: ReadPart, sheetPart: string) {
  const part = relationshipsOf(read, sheetPart).find(({ type }) => type === "comments")?.target;
  return Array.from(scan.comment.all(part === undefined ? "" : read(part)), (element) => ({
    cell: attributesOf(element).get("ref") ?? "",
    text: officeXmlText(element.content).trim(),
  }));
}

/**
 * Keyed by the reference as written, so a link on "A1:B2" is one entry under that name. Links
 * whose id leads to no address, such as those within the workbook, are dropped, and of two with
 * the same reference the later one stays.
 */
function linksOf(read: ReadPart, sheetPart: string, xml: string): Map<string, string> {
  const addresses = addressesOf(read, sheetPart);
  const links = Array.from(addresses.size > 0 ? scan.link.all(xml) : [], attributesOf);
  return new Map(
    links.flatMap((link) => {
      const address = addresses.get(link.get("r:id"));
      return address ? [[link.get("ref") ?? "", address] as const] : [];
    }),
  );
}

/** By the row where they begin, the places that are merged into one. */
function mergesOf(xml: string): ReadonlyMap<number, readonly CellRange[]> {
  // "B2:D4" is filed under row 2. A reference without a colon has no end and is dropped.
  const ranges = Array.from(scan.merge.all(xml), (element) => {
    const [start, end] = (attributesOf(element).get("ref") ?? "")
      .split(":")
      .map((name) => parseCellReference(name));
    return start && end ? [{ start, end }] : [];
  });
  return Map.groupBy(ranges.flat(), ({ start }) => start.row);
}

/**
 * Joins each sheet of the workbook to its worksheet part by relationship id, in the workbook's
 * order. Sheets whose id leads to no worksheet are left out. A caller that has already read the
 * main part passes it in, which saves a second reading.
 */
export function sheetsOf(read: ReadPart, main = read(MAIN)) {
  const related = relationshipsOf(read, MAIN);
  const parts = new Map(
    related.flatMap(({ id, type, target }) => (type === "worksheet" ? [[id, target] as const] : [])),
  );
  return Array.from(scan.sheet.all(main), attributesOf).flatMap((attributes) => {
    const part = parts.get(attributes.get("r:id") ?? "");
    return part === undefined
      ? []
      : [{ part, name: attributes.get("name") ?? "", state: attributes.get("state") }];
  });
}

/**
 * The character after the name keeps longer names out: "<f>" and "<v/>" match, "<filters>" does
 * not. Cells that carry only a style have none of these elements.
 */
const VALUE_OR_DRAWING = /<(?:\w+:)?(?:v|f|is|drawing)[\s/>]/;

/** The names of a ".xlsx" file's sheets, without those in which nothing stands. */
export function filledSheets(bytes: Uint8Array): string[] {
  const read = openParts(bytes);
  return sheetsOf(read).flatMap(({ name, part }) => (VALUE_OR_DRAWING.test(read(part)) ? [name] : []));
}

/** The sheets of a ".xlsx" file that its owner can get to see, with their cells as they are shown. */
export async function* readWorkbook(bytes: Uint8Array): AsyncGenerator<TextSheet> {
  const read = openParts(bytes);
  const main = read(MAIN);
  const sheets = sheetsOf(read, main);
  const styles = read("xl/styles.xml");
  const looks = parseSpreadsheetStyles(styles, []);
  const reader = new CellReader(
    { workbook: main, sharedStrings: read("xl/sharedStrings.xml"), styles },
    { areDatesFixed: true },
  );

  // The formula code is imported only when a result is lacking. Every sheet is handed over,
  // "veryHidden" ones too, so that places in this list equal the index with which results are
  // looked up.
  async function calculate(): Promise<MissingResults> {
    const { missingResults } = await import("@corvane/client-sdk/documents/spreadsheet/formulas/results.ts");
    // Opened again, as what may be read at once is limited.
    const readAgain = openParts(bytes);
    return missingResults(
      reader,
      sheets.map(({ name, part }) => ({
        name,
        xml: readAgain(part),
        tables: relationshipsOf(readAgain, part)
          .filter(({ type }) => type === "table")
          .map(({ target }) => readAgain(target)),
      })),
    );
  }

  function* rowsOf(
    xml: string,
    links: Map<string, string>,
    resultOf: (position: CellPosition) => Result | undefined,
  ): Generator<TextRow> {
    const merges = mergesOf(xml);
    // Merged places begun in earlier rows that still reach the current one, with the text of their
    // first cell.
    let above: (Pick<TextCell, "column" | "text"> & { readonly lastRow: number })[] = [];
    let number = 0;
    for (const row of scan.row.all(xml)) {
      const rowAttributes = attributesOf(row);
      // A row without a usable number follows the one before: after row 7 comes 8.
      number = Number(rowAttributes.get("r")) || number + 1;
      const merged = merges.get(number) ?? [];
      const cells: TextCell[] = [];
      let column = 0;
      for (const element of scan.cell.all(row.content)) {
        const attributes = attributesOf(element);
        // "AB12" gives column 28. A cell without a reference stands right of the one before it, or
        // in column 1 at the start of a row.
        column = columnNumber(/^[a-z]{1,3}/i.exec(attributes.get("r") ?? "")?.[0] ?? "") || column + 1;
        if (column > MAX_COLUMN) break;
        const cell = reader.read(element, attributes);
        const formula = formulaOf(cell);
        // Looked up only for cells that lack a result; what the file has stored is used otherwise.
        const result = cell.lacksResult ? resultOf({ row: number, column }) : undefined;
        const { text: shown, exact } = reader.show(cell, result);
        const text = looks[cell.style]?.includes(STRUCK_OUT) ? struckOut(shown) : shown;
        const name = links.size > 0 ? `${columnName(column)}${number}` : "";
        // A link whose address the cell already shows would be said twice. This changes the very
        // map that was yielded with the sheet.
        if (showsAddress(text, links.get(name) ?? "")) links.delete(name);
        // "=DATE(2024,5,1)" is dropped beside its shown text, but kept where the text is empty or
        // the formula has been filled further.
        const saysMore = formula && !(text && A_DATE.test(formula));
        if (!text && !exact && !formula) continue;
        // For "B2:D4" the cell B2 gets 4. A merge within one column ends where it starts, so
        // lastColumn is left out.
        const lastColumn = merged.find(({ start }) => start.column === column)?.end.column ?? column;
        const isWide = lastColumn > column;
        cells.push({
          column,
          text,
          ...(exact && { exact }),
          ...(saysMore && { formula }),
          ...(isWide && { lastColumn }),
          ...(looks[cell.style]?.includes(BOLD) && { isBold: true }),
        });
      }
      // "B2:D4" goes along with rows 3 and 4 and is gone at row 5.
      above = above.filter(({ lastRow }) => lastRow >= number);
      if (cells.length > 0)
        yield { number, isHidden: isOn(rowAttributes.get("hidden")), cells, merged: above };
      // Comes after the yield, so that a row is not given its own merges as coming from above.
      // Those that end in this row, or whose first cell has no text, are not carried on.
      const begun = merged.flatMap(({ start, end }) => {
        const text = cells.find((cell) => cell.column === start.column)?.text;
        return text && end.row > number ? [{ column: start.column, text, lastRow: end.row }] : [];
      });
      // A new array, because the row just yielded still holds the old one.
      if (begun.length > 0) above = [...above, ...begun];
    }
  }

  // Filled at most once and shared by all sheets. The rows look into it only while they are read.
  let results: MissingResults | undefined;
  // The index is taken before hidden sheets are skipped, so it fits the full list given to
  // calculate.
  for (const [at, { name, part, state }] of sheets.entries()) {
    if (state === "veryHidden") continue;
    const xml = read(part);
    if (reader.lacksResults(xml)) results ??= await calculate();
    const links = linksOf(read, part, xml);
    // In hiddenColumns, min 3 and max 3 collapse to "C", while 6 and 8 become "F:H". A bound that
    // is missing or no number counts as 1.
    yield {
      name,
      isHidden: state === "hidden",
      hiddenColumns: Array.from(scan.column.all(scan.columns.first(xml)?.content ?? ""), attributesOf)
        .filter((column) => isOn(column.get("hidden")))
        .map((column) => [...new Set([column.get("min"), column.get("max")])])
        .map((range) => range.map((each) => columnName(Math.min(Number(each) || 1, MAX_COLUMN))).join(":")),
      comments: commentsOf(read, part),
      links,
      boxes: boxesOf(read, part),
      rows: rowsOf(xml, links, (position) => results?.(at, position)),
    };
  }
}
