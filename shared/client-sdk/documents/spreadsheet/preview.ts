/*
 * Turns a workbook's bytes into a single HTML page. The conversion opens the workbook, writes the
 * head and one radio button per sheet, then renders one sheet after another into a shared writer
 * and ends with the tabs. A sheet's index ties its button, style rules, section and tab together,
 * so all of them must follow the order of sheetNames. Only table rows are held to a byte limit;
 * the markup around them is written regardless, so that elements are closed. Notices go in as
 * empty hidden marks, whose texts are filled in later.
 */
import { escapeHtml } from "../../text/html.ts";
import { Utf8Writer } from "../../text/utf8Writer.ts";
import type { InflateRaw } from "../../zip/reader.ts";
import {
  COMMENTS_MARK,
  CUT_MARK,
  DRAWINGS_MARK,
  HIDDEN_ROWS_MARK,
  HIDDEN_SHEET_MARK,
  SHEETS_MARK,
} from "./notice.ts";
import { cellReference, columnName } from "./references.ts";
import type { Cell, Sheet } from "./sheet.ts";
import { openWorkbook, type Workbook } from "./workbook.ts";

/** For all sheets together: a tiny file can claim millions of cells, or repeat one huge string. */
const MAX_PAGE_BYTES = 32 * 1024 * 1024;
/** Kept for each later sheet, so that one bloated sheet doesn't empty the others. */
const RESERVED_BYTES = 256 * 1024;
/** In the rows below a sheet's last cell, which only its `dimension` claims: the page has to lay out each one. */
const MAX_PADDING_CELLS = 10_000;
/**
 * Used by the style sheet and in the table's total width, which have to agree.
 */
const ROW_HEADING_WIDTH = 44;
const MAX_COLUMN_WIDTH = 480;
/**
 * Longer values may wrap and don't widen their column.
 */
const MAX_WORD_LENGTH = 24;
/** Of bold ones, in their font's size. */
const [DIGIT_WIDTH, LETTER_WIDTH] = [0.62, 0.7];
/** Chinese, Japanese and Korean ones are as wide as the font is high. */
const WIDE_LETTERS = /[\u1100-\uFFEF]/g;
/**
 * How far a word may stretch its column: one of 112 pixels grows to 157 at most.
 */
const MAX_WIDENING = 1.4;
/**
 * Covers the 7 pixels on both sides of a cell and its border of 1, as STYLE sets them.
 */
const CELL_PADDING = 16;

const STYLE = `:root{color-scheme:light dark;--bar:light-dark(#f4f5f6,#232427);--edge:light-dark(#d4d7dc,#3d3f44);--label:light-dark(#565b64,#b4b8c0)}
*{box-sizing:border-box}
html,body{height:100%;margin:0;background:var(--bar);font-family:system-ui,"PingFang SC","Microsoft YaHei",sans-serif}
.workbook{display:flex;flex-direction:column;height:100%}
.workbook>input{position:absolute;opacity:0;pointer-events:none}
:is(.drawings-notice,.comments-notice){flex:none;margin:0;padding:8px 16px;border-bottom:1px solid var(--edge);color:var(--label);font-size:13px}
:is(.cut-notice,.hidden-sheet-notice,.hidden-rows-notice){position:sticky;left:0;width:fit-content;max-width:100vw;margin:0;padding:12px 16px;color:var(--label);font-size:13px}
.sheets-notice{flex:none;margin:0;padding:0 12px;color:var(--label);font-size:13px}
p[hidden]{display:none}
.sheets{flex:1;min-height:0}
.sheet{display:none;height:100%;overflow:auto}
table{table-layout:fixed;border-collapse:separate;border-spacing:0;background:#fff;color:#1f2328;font-size:14px}
td,th{height:28px;min-width:36px;padding:3px 7px;border-right:1px solid #e3e5e8;border-bottom:1px solid #e3e5e8;white-space:pre-wrap;overflow-wrap:anywhere;vertical-align:top}
th{position:sticky;padding-inline:0;border-color:var(--edge);background:var(--bar)!important;color:var(--label)!important;font-size:12px;font-weight:500!important;text-align:center!important;vertical-align:middle;user-select:none}
.column-heading{top:0;z-index:2}
.row-heading{left:0;z-index:1}
.corner{top:0;left:0;z-index:3}
.hidden-row>td{opacity:.55}
.row-heading-column{width:${ROW_HEADING_WIDTH}px}
.sheet-tabs{display:flex;flex:none;align-items:center;gap:4px;height:38px;padding:0 8px;overflow-x:auto;border-top:1px solid var(--edge);scrollbar-width:thin}
.sheet-tabs .hidden-tab{font-style:italic;opacity:.7}
.sheet-tabs label{flex:none;max-width:240px;padding:4px 12px;overflow:hidden;border:1px solid transparent;border-radius:6px;color:var(--label);font-size:13px;text-overflow:ellipsis;white-space:nowrap;cursor:pointer}
input:focus-visible~.sheet-tabs{outline:2px solid Highlight;outline-offset:-2px}`;

/**
 * Shows the sheet whose button is checked, without a script. The "~" finds only later siblings, so
 * the buttons must stand before the sheets and the tabs, directly in the same parent.
 */
const switchRules = (index: number) => `
#sheet-choice-${index}:checked~.sheets .sheet-${index}{display:block}
#sheet-choice-${index}:checked~.sheet-tabs [for=sheet-choice-${index}]{background:light-dark(#fff,#303236);color:light-dark(#13733f,#6ed69b);border-color:var(--edge);font-weight:600}`;

// oxlint-disable-next-line no-control-regex
const escapeAttribute = (text: string) => escapeHtml(text).replace(/[\x00-\x1f\x7f]/g, "");

/**
 * Marks the cells that a merge hides, and gives the attributes for its first cell. Both use one
 * running index, row by row from 0, which writeRows counts in step. Merges must lie within the
 * sheet's rows and columns: a column too far right would give the index of a cell in the next row.
 */
function spreadsheetMergeMarks({ merges, rowCount, columnCount }: Sheet) {
  const indexOf = (row: number, column: number) => (row - 1) * columnCount + column - 1;
  // Without merges this stays empty, and reading any index gives undefined, which counts as not
  // covered. So a large plain sheet costs no memory here.
  const covered = new Uint8Array(merges.length > 0 ? rowCount * columnCount : 0);
  const anchors = new Map<number, string>();
  const span = (name: string, count: number) => (count > 1 ? ` ${name}="${count}"` : "");
  for (const { start, end } of merges) {
    for (let row = start.row; row <= end.row; row += 1) {
      // In the merge's first row the fill starts one cell later, to spare the anchor. With 4
      // columns, B2:C3 has its anchor at 5 and covers 6, then 9 and 10.
      covered.fill(1, indexOf(row, start.column) + Number(row === start.row), indexOf(row, end.column) + 1);
    }
    const spans = span("colspan", end.column - start.column + 1) + span("rowspan", end.row - start.row + 1);
    anchors.set(
      indexOf(start.row, start.column),
      ` data-cvn-range="${cellReference(start)}:${cellReference(end)}"${spans}`,
    );
  }
  return { covered, anchors };
}

interface CellStyle {
  /**
   * Starts with its own space, or is empty, so it can be put right behind other attributes.
   */
  readonly attribute: string;
  readonly fontSize: number;
}

type StyleOf = (index: number) => CellStyle;

/** Read at their first use: a file can declare millions of formats. */
function cellStyles(styles: readonly string[]): StyleOf {
  const known = new Map<number, CellStyle>();
  return (index) => {
    let style = known.get(index);
    if (!style) {
      const css = styles[index] ?? "";
      // 14 is the font size that STYLE gives the table, so widths also fit cells without a size of
      // their own.
      const fontSize = Number(/font-size:(\d+)px/.exec(css)?.[1] ?? 14);
      known.set(index, (style = { attribute: css && ` style="${css}"`, fontSize }));
    }
    return style;
  };
}

/** As many whole rows as fit before the page is `limit` bytes long. Returns whether these are all. */
function writeRows(
  page: Utf8Writer,
  sheet: Sheet,
  letters: readonly string[],
  styleOf: StyleOf,
  limit: number,
): boolean {
  const { covered, anchors } = spreadsheetMergeMarks(sheet);
  // Stays 0 for a sheet without cells, whose rows are then all padding.
  const lastFilled = sheet.cells.keys().reduce((last, row) => Math.max(last, row), 0);
  // The wider the sheet, the fewer empty rows follow its last cell: 384 for 26 columns, 39 for
  // 256.
  const rowCount = Math.min(sheet.rowCount, lastFilled + Math.floor(MAX_PADDING_CELLS / sheet.columnCount));
  for (let row = 1, index = 0; row <= rowCount; row += 1) {
    const frozen = row <= sheet.frozenRows ? " frozen-row" : "";
    const hidden = sheet.hiddenRows.has(row) ? " hidden-row" : "";
    const height = sheet.rowHeights.get(row);
    const cells = sheet.cells.get(row);
    let html = `<tr class="sheet-row${frozen}${hidden}"${height ? ` style="height:${height}px"` : ""}><th class="row-heading${frozen}" scope="row">${row}</th>`;
    // The index must also advance past covered cells, or the marks of all later cells would shift.
    for (let column = 1; column <= sheet.columnCount; column += 1, index += 1) {
      if (covered[index]) continue;
      const cell = cells?.get(column);
      const { attribute } = styleOf(cell?.style ?? 0);
      const text = cell ? escapeHtml(cell.value) : "";
      html += `<td data-cvn-cell="${letters[column - 1]}${row}"${anchors.get(index) ?? ""}${attribute}>${text}</td>`;
      // Stops a huge row while it is being built. A string's length is never more than its bytes
      // in UTF-8, so this can't reject a row that would fit; the write below makes the exact
      // check. A row that is given up leaves nothing on the page.
      if (page.length + html.length > limit) return false;
    }
    if (!page.write(html, limit)) return false;
    page.write("</tr>");
  }
  // Rows that were dropped matter only if one has a value. Missing padding or cells with just a
  // style don't make a sheet incomplete.
  const isLeftOut = ([row, cells]: [number, ReadonlyMap<number, Cell>]) =>
    row > rowCount && cells.values().some(({ value }) => value !== "");
  return !sheet.isTruncated && !sheet.cells.entries().some(isLeftOut);
}

/**
 * Letters are wider here than in the program that made the workbook, and words may break anywhere. So a number or date
 * gets all the room that it needs, and a word that of a column in which it fits there.
 */
function widthsFor(sheet: Sheet, styleOf: StyleOf): number[] {
  // The widths are looked up by column number, from 1. A missing width or one of 0 gets the
  // default: 64 pixels for the first column, 112 for the others.
  const own = Array.from(
    { length: sheet.columnCount },
    (_, at) => sheet.columnWidths[at + 1] || (at === 0 ? 64 : 112),
  );
  // The original widths are kept because a word's limit is taken from them. Taken from the growing
  // ones, it would rise with each longer word.
  const widths = [...own];
  for (const cells of sheet.cells.values()) {
    for (const [column, { value, style, isNumber }] of cells) {
      if (value.length > MAX_WORD_LENGTH || (!isNumber && /\s/.test(value))) continue;
      // Also catches dates and amounts that are stored as text, such as "12.05.2026", which are
      // hard to read when broken.
      const isOneLine = isNumber || /^-?\d[\d.,:/-]*$/.test(value);
      const letterWidth = /^[-\d.,:/E+]*$/.test(value) ? DIGIT_WIDTH : LETTER_WIDTH;
      // A wide letter is first counted like the others and then filled up to 1. Ten digits and
      // points at 14 pixels need 10 * 0.62 * 14, rounded up to 87, plus 16 for padding: 103.
      const letters =
        value.length * letterWidth + (value.match(WIDE_LETTERS)?.length ?? 0) * (1 - letterWidth);
      const limit = isOneLine ? MAX_COLUMN_WIDTH : (own[column - 1] ?? 0) * MAX_WIDENING;
      const width = Math.min(limit, Math.ceil(letters * styleOf(style).fontSize) + CELL_PADDING);
      // Columns only grow. A cell beyond the shown columns has no width here, and Infinity keeps
      // it from adding one.
      if (width > (widths[column - 1] ?? Infinity)) widths[column - 1] = Math.round(width);
    }
  }
  return widths;
}

function renderSpreadsheetSheet(
  page: Utf8Writer,
  sheet: Sheet,
  index: number,
  isHidden: boolean,
  styleOf: StyleOf,
  limit: number,
): void {
  const letters = Array.from({ length: sheet.columnCount }, (_, column) => columnName(column + 1));
  const widths = widthsFor(sheet, styleOf);
  // The table's width is the sum of its columns and the row headings, as a fixed layout would
  // otherwise stretch or squeeze them.
  const opening = [
    `<section class="sheet sheet-${index}" aria-label="${escapeAttribute(sheet.name)}">`,
    isHidden ? HIDDEN_SHEET_MARK : "",
    sheet.hiddenRows.size > 0 ? HIDDEN_ROWS_MARK : "",
    `<table style="width:${widths.reduce((sum, width) => sum + width, ROW_HEADING_WIDTH)}px">`,
    `<colgroup><col class="row-heading-column">${widths.map((width) => `<col style="width:${width}px">`).join("")}</colgroup>`,
    `<thead><tr><th class="corner"></th>${letters.map((name) => `<th class="column-heading" scope="col">${name}</th>`).join("")}</tr></thead>`,
    "<tbody>",
  ];
  page.write(opening.join(""));
  // Only the rows respect the limit. A sheet that finds no room left still has its headings, its
  // end tags and the mark that it was cut.
  const isWhole = writeRows(page, sheet, letters, styleOf, limit);
  page.write(`</tbody></table>${isWhole ? "" : CUT_MARK}</section>`);
}

/** What stands before the sheets, and after them. */
function spreadsheetDocument(title: string, workbook: Workbook) {
  const { sheetNames: names, hasDrawings, hasComments, hasMoreSheets, hiddenSheets } = workbook;
  // With all sheets hidden, findIndex gives -1, and the first one opens, so that the page isn't
  // blank.
  const first = Math.max(
    0,
    names.findIndex((_, index) => !hiddenSheets.has(index)),
  );
  const opening = [
    `<!doctype html><html lang="zh-CN" data-cvn-spreadsheet><head><meta charset="utf-8">`,
    `<meta name="viewport" content="width=device-width,initial-scale=1"><title>${escapeHtml(title)}</title>`,
    `<style>${STYLE}${names.map((_, index) => switchRules(index)).join("")}</style></head><body><main class="workbook">`,
    ...names.map(
      (_, index) =>
        `<input type="radio" id="sheet-choice-${index}" name="sheet-choice"${index === first ? " checked" : ""}>`,
    ),
    hasDrawings ? DRAWINGS_MARK : "",
    hasComments ? COMMENTS_MARK : "",
    `<div class="sheets">`,
  ];
  const tabs = names.map(
    (name, index) =>
      `<label for="sheet-choice-${index}"${hiddenSheets.has(index) ? ' class="hidden-tab"' : ""} title="${escapeAttribute(name)}">${escapeHtml(name)}</label>`,
  );
  return {
    opening: opening.join(""),
    closing: `</div><nav class="sheet-tabs">${tabs.join("")}${hasMoreSheets ? SHEETS_MARK : ""}</nav></main></body></html>`,
  };
}

/** A workbook as one read-only page in UTF-8, whose sheet tabs work without a script. Never fails. */
export async function convertLocalXlsxDocumentToHtml(
  { bytes, name }: { readonly bytes: Uint8Array; readonly name: string },
  inflateRaw?: InflateRaw,
): Promise<Uint8Array<ArrayBuffer> | undefined> {
  try {
    const workbook = await openWorkbook(bytes, inflateRaw);
    // One cache serves all sheets, since their cells' styles are indexes into the same list of the
    // workbook.
    const styleOf = cellStyles(workbook.styles);
    const { opening, closing } = spreadsheetDocument(name, workbook);
    const page = new Utf8Writer();
    page.write(opening);
    let index = 0;
    for await (const sheet of workbook.sheets()) {
      // The limit is a position in the whole page, not a size per sheet. Of 32 sheets, the first
      // may fill the page up to 32 MiB - 31 * 256 KiB = 24.25 MiB, and the last up to 32 MiB. What
      // a small sheet leaves unused goes to those after it.
      const later = workbook.sheetNames.length - index - 1;
      const limit = MAX_PAGE_BYTES - later * RESERVED_BYTES;
      renderSpreadsheetSheet(page, sheet, index, workbook.hiddenSheets.has(index), styleOf, limit);
      index += 1;
    }
    page.write(closing);
    return page.finish();
  } catch {
    // An error in a later sheet also gives up those already written: the caller gets a whole page
    // or none.
    return undefined;
  }
}
