import {
  countsOn,
  filledFormula,
  isFixed,
  isOfItsRow,
  listFormula,
  movedRow,
  rowRanges,
  withMovedLocks,
  withMovedRows,
  type RowChange,
} from "@corvane/client-sdk/documents/spreadsheet/formulas/references.ts";
import {
  cellReference,
  columnName,
  parseCellReference,
  type CellPosition,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { attributesOf, decodeXmlEntities } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { SheetRows, withOwnFormulas, type SheetCell } from "./sheet.ts";
import { WORKSHEET, type WorkbookParts } from "./workbookParts.ts";

/** Where rows are added or deleted, whatever names cells goes on naming the same ones. */

const FORMULA =
  /(<(?:\w+:)?(?:f|formula[12]?|definedName|sqref|calculatedColumnFormula|totalsRowFormula)(?:\s[^<>]*)?>)([^<]+)(?=<)/g;
const RANGE = /(<(?:\w+:)?(\w+)\s(?:[^<>]*?\s)?(?:ref|sqref)=")([^"]+)/g;
/** What lies over some cells doesn't go on over those below. */
const ENDS_THERE = /^(?:mergeCell|hyperlink|f|location|comment|threadedComment)$/;

const formulasMoved = (xml: string, ownSheet: string, change: RowChange, doesGrow = true): string =>
  xml.replace(
    FORMULA,
    (_, tag: string, formula: string) =>
      tag + escapeHtml(withMovedRows(decodeXmlEntities(formula), ownSheet, change, doesGrow)),
  );

const rangesMoved = (xml: string, change: RowChange): string =>
  xml.replace(RANGE, (_, start: string, element: string, ranges: string) => {
    const moved = ranges
      .split(" ")
      .map((range) => withMovedRows(range, change.sheet, change, !ENDS_THERE.test(element)));
    const kept = moved.filter((range) => range !== "#REF!");
    return start + (kept.length > 0 ? kept : ["#REF!"]).join(" ");
  });

const OF_DELETED =
  /<((?:\w+:)?(?:mergeCell|hyperlink|comment|threadedComment|conditionalFormatting|dataValidation|ignoredError))\s(?:[^<>]*?\s)?(?:ref|sqref)="#REF!"[^<>]*?(?:\/>|>[^]*?<\/\1>)/g;
const SINGLE_MERGE = /<(?:\w+:)?mergeCell\s[^<>]*ref="([A-Z]+\d+)(?::\1)?"[^<>]*\/>/g;
const LIST = /<((?:\w+:)?(?:mergeCells|hyperlinks|dataValidations|ignoredErrors))(?:\s[^<>]*)?>\s*<\/\1>/g;

/** Excel calls a file damaged that says something of cells which aren't there. */
const withoutDeleted = (xml: string): string =>
  xml.replace(OF_DELETED, "").replace(SINGLE_MERGE, "").replace(LIST, "");

/** New rows have the wide cells of the row that they look like. */
function withMergesLike(xml: string, like: number, { after, count }: RowChange): string {
  const added: string[] = [];
  for (const [element, first = "", last = ""] of xml.matchAll(
    /<(?:\w+:)?mergeCell\s[^<>]*ref="([A-Z]+\d+):([A-Z]+\d+)"[^<>]*\/>/g,
  )) {
    if (parseCellReference(first)?.row !== like || parseCellReference(last)?.row !== like) continue;
    for (let row = after + 1; row <= after + count; row += 1)
      added.push(element.replace(/(ref="[A-Z]+)\d+(:[A-Z]+)\d+/, `$1${row}$2${row}`));
  }
  return xml.replace(/<\/(?:\w+:)?mergeCells>/, (end) => added.join("") + end);
}

/** Cells that check boxes and lists write to, and those that boxes show. */
const LINKED =
  /(\s(?:fmlaLink|fmlaRange|fmlaTxbx|linkedCell|listFillRange|textlink|cellRange)="|<x:Fmla(?:Link|Range|Txbx)>)([^"<]+)/g;

const linksMoved = (xml: string, ownSheet: string, change: RowChange): string =>
  xml.replace(
    LINKED,
    (_, start: string, cells: string) =>
      start + escapeHtml(withMovedRows(decodeXmlEntities(cells), ownSheet, change)),
  );

const ANCHOR = /<((?:\w+:)?(?:(?:two|one)CellAnchor|anchor))\b[^]*?<\/\1>/g;

/** Charts, pictures and check boxes keep their size, and stay beside the cells where they begin. */
const drawingsMoved = (xml: string, change: RowChange): string =>
  xml.replace(ANCHOR, (anchor: string) => {
    const start = Number(/<(?:\w+:)?row>(\d+)</.exec(anchor)?.[1]);
    const moved = (movedRow(start + 1, change) ?? change.after + 1) - 1;
    return moved === start
      ? anchor
      : anchor.replace(
          /(<(?:\w+:)?row>)(\d+)(?=<)/g,
          (_, tag: string, row: string) => `${tag}${Number(row) + moved - start}`,
        );
  });

const SHAPE = /<v:shape\b[^]*?<\/v:shape>/g;

/** A comment's box that has stood in one row, in another. */
export function shapeAt(shape: string, row: number, now: number): string {
  return shape.replace(/<x:Row>\d+/, `<x:Row>${now - 1}`).replace(/(?<=<x:Anchor>)[^<]+/, (anchor) =>
    anchor
      .split(",")
      .map((part, at) => (at === 2 || at === 6 ? ` ${Number(part) + now - row}` : part))
      .join(","),
  );
}

/** The boxes in which comments are shown, and check boxes, which belong to no cell. */
const shapesMoved = (xml: string, change: RowChange): string =>
  xml.replace(SHAPE, (shape) => {
    const note = /<x:Row>(\d+)/.exec(shape)?.[1];
    const row = note ?? /<x:Anchor>(?:[^<,]*,){2}\s*(\d+)/.exec(shape)?.[1];
    const moved = movedRow(Number(row) + 1, change) ?? (note ? undefined : change.after + 1);
    if (row === undefined) return shape;
    if (moved === undefined) return "";
    return shapeAt(shape, Number(row) + 1, moved);
  });

const breaksMoved = (xml: string, change: RowChange): string =>
  xml.replace(/<(\w+:)?rowBreaks\b[^]*?<\/\1?rowBreaks>/, (breaks) =>
    breaks.replace(
      /(<(?:\w+:)?brk\s(?:[^<>]*?\s)?id=")(\d+)/g,
      (_, start: string, row: string) => `${start}${movedRow(Number(row), change) ?? change.after}`,
    ),
  );

type Sheets = readonly { readonly name: string; readonly part: string }[];

/** Has all formulas count on. With rows that are added, those count too that end above them, such as totals. */
function moveFormulas(parts: WorkbookParts, sheets: Sheets, change: RowChange): void {
  // They count from another cell, which may move by other rows.
  parts.changeEach(WORKSHEET, withOwnFormulas);
  const rowAbove = new RegExp(
    String.raw`<((?:\w+:)?row)\s(?:[^<>]*?\s)?r="${change.after}"[^<>]*?(?:/>|>[^]*?</\1>)`,
  );
  parts.changeEach(/^xl\/(?:workbook|(?:worksheets|charts|tables)\/[^/]+)\.xml$/, (xml, name) => {
    const { name: ownSheet = "" } = sheets.find(({ part }) => part === name) ?? {};
    // In the row above, a sum of all until there ends there.
    const [above = ""] = (ownSheet === change.sheet && rowAbove.exec(xml)) || [];
    const start = above ? xml.indexOf(above) : xml.length;
    const [before, after] = [xml.slice(0, start), xml.slice(start + above.length)].map((part) =>
      formulasMoved(part, ownSheet, change),
    );
    return `${before}${formulasMoved(above, ownSheet, change, false)}${after}`;
  });
}

const formulaIn = (cell: SheetCell | undefined): string =>
  decodeXmlEntities(
    /<(?:\w+:)?f(?:\s(?![^<>]*\bt="array")[^<>]*)?>([^<]+)</.exec(cell?.content ?? "")?.[1] ?? "",
  );

/**
 * A formula that each row of a list has for itself, new rows have, too. Where it counts on from the row above, as a balance
 * does, it still does where rows have come or gone. Gives the cells concerned.
 */
function fillFormulas(before: SheetRows, rows: SheetRows, change: RowChange): CellPosition[] {
  const { sheet, after, count } = change;
  const [first, last] = [after + 1, after + 1 + Math.max(count, 0)];
  const next = first - Math.min(count, 0);
  const near = [after, first, first + 1, next];
  const filled: CellPosition[] = [];
  const write = (row: number, column: number, formula: string) => {
    const style = rows.cell(row, column)?.attributes.get("s");
    const start = `<${rows.prefix}c r="${cellReference({ row, column })}"${style ? ` s="${style}"` : ""}>`;
    const content = `<${rows.prefix}f>${escapeHtml(formula)}</${rows.prefix}f>`;
    rows.setCell(row, column, `${start}${content}</${rows.prefix}c>`);
    filled.push({ row, column });
  };
  // What counts the rows above it is no more of the list, even if it has a balance of its own.
  const isTotal = before
    .cells(next)
    .some((cell) => rowRanges(formulaIn(cell)).some(([, end]) => end >= after && end < next));
  for (const column of new Set(near.flatMap((row) => before.cells(row).map((cell) => cell.column)))) {
    const formulaAt = (row: number) => formulaIn(before.cell(row, column));
    const ownAt = (row: number) => {
      const formula = listFormula(formulaAt, row);
      // An opening balance is the closing one of the row beside it. A list of links to other rows isn't one of balances.
      const isOwn = [row, row - 1, row + 1].some((each) => isOfItsRow(formula, each));
      return isOwn || (formula.includes("$") && isFixed(formula)) ? formula : "";
    };
    // Two sums below a list, of which one repeats the other, are no more of its rows.
    const [over, under] = [ownAt(after), ownAt(next)];
    const isAlike = filledFormula(over, { row: after, column }, { row: next, column }) === under;
    const goesOn = !isTotal && under !== "" && (over === "" || isOfItsRow(under, next) || isAlike);
    const isBalance = near.some((row) => countsOn(ownAt(row), sheet, row));
    // The latest entry of a balance may stand first, and count on from the one below.
    for (let row = goesOn && isBalance && ownAt(after) ? after : first; row <= last; row += 1) {
      if (row < last ? !goesOn && ownAt(after) === "" : !goesOn || !isBalance) continue;
      if (count < 0 && !formulaIn(rows.cell(row, column)).includes("#REF!")) continue;
      const above = { row: row - 1, column };
      const isFirst = count < 0 && ownAt(after) === "";
      const own = isFirst ? formulaAt(row) : goesOn ? ownAt(row) : "";
      if (isFirst && own === "") continue;
      const formula = own
        ? withMovedLocks(own, sheet, change)
        : filledFormula(formulaIn(rows.cell(above.row, column)), above, { row, column });
      write(row, column, formula);
    }
    // What a list ends with is often repeated below it, as by the next month's opening balance.
    const letters = columnName(column);
    if (over !== "" && !goesOn && formulaAt(next) === `${letters}${next - 1}`)
      write(last, column, `${letters}${last - 1}`);
  }
  return filled;
}

/**
 * Adds rows that look like the one numbered `like`, or deletes some, and has all that counts them count on. Gives the cells
 * whose formulas are new.
 */
export function changeRows(
  parts: WorkbookParts,
  sheets: Sheets,
  change: RowChange,
  like: number,
): CellPosition[] {
  const { sheet, after, count } = change;
  const own = sheets.find(({ name }) => name === sheet)?.part ?? "";
  const before = new SheetRows(parts.read(own));
  let filled: CellPosition[] = [];
  const related = parts.related(own);
  moveFormulas(parts, sheets, change);
  const partsOf = (...types: readonly string[]) =>
    related.filter(({ type }) => types.includes(type)).map(({ target }) => target);
  for (const { name, part } of sheets) {
    const linked = parts.related(part).filter(({ type }) => /^(?:ctrlProp|drawing|vmlDrawing)$/.test(type));
    for (const target of [part, ...linked.map((each) => each.target)])
      parts.change(target, (xml) => linksMoved(xml, name, change));
  }
  parts.change(own, (xml) => {
    const moved = withoutDeleted(breaksMoved(rangesMoved(drawingsMoved(xml, change), change), change));
    const rows = new SheetRows(
      count > 0 ? withMergesLike(moved, movedRow(like, change) ?? like, change) : moved,
    );
    if (count > 0) rows.insertRows(after, count, like);
    else rows.deleteRows(after, -count);
    filled = fillFormulas(before, rows, change);
    return rows.toString();
  });
  for (const name of partsOf("comments", "threadedComment", "table", "pivotTable"))
    parts.change(name, (xml) => withoutDeleted(rangesMoved(xml, change)));
  for (const name of partsOf("drawing")) parts.change(name, (xml) => drawingsMoved(xml, change));
  for (const name of partsOf("vmlDrawing")) parts.change(name, (xml) => shapesMoved(xml, change));
  parts.changeEach(/^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/, (xml) =>
    xml.replace(/<(?:\w+:)?worksheetSource\s[^<>]*>/, (source) =>
      attributesOf({ attributes: source }).get("sheet") === sheet ? rangesMoved(source, change) : source,
    ),
  );
  return filled;
}
