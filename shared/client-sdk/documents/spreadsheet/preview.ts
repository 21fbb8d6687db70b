import { escapeHtml } from "../../text/html.ts";
import { cellReference, columnName } from "./references.ts";
import type { Sheet } from "./sheet.ts";
import { openWorkbook } from "./workbook.ts";

/** For all sheets together: a tiny file can claim millions of cells, or repeat one huge string. */
const MAX_ROWS_LENGTH = 32 * 1024 * 1024;
/** Kept for each later sheet, so that one bloated sheet doesn't empty the others. */
const RESERVED_LENGTH = 256 * 1024;
const ROW_HEADING_WIDTH = 44;

const STYLE = `:root{color-scheme:light dark;--bar:light-dark(#f4f5f6,#232427);--edge:light-dark(#d4d7dc,#3d3f44);--label:light-dark(#565b64,#b4b8c0)}
*{box-sizing:border-box}
html,body{height:100%;margin:0;background:var(--bar);font-family:system-ui,"PingFang SC","Microsoft YaHei",sans-serif}
.workbook{display:flex;flex-direction:column;height:100%}
.workbook>input{position:absolute;opacity:0;pointer-events:none}
.sheets{flex:1;min-height:0}
.sheet{display:none;height:100%;overflow:auto}
table{table-layout:fixed;border-collapse:separate;border-spacing:0;background:#fff;color:#1f2328;font-size:14px}
td,th{height:28px;min-width:36px;padding:3px 7px;border-right:1px solid #e3e5e8;border-bottom:1px solid #e3e5e8;white-space:pre-wrap;overflow-wrap:anywhere;vertical-align:top}
th{position:sticky;padding-inline:0;border-color:var(--edge);background:var(--bar)!important;color:var(--label)!important;font-size:12px;font-weight:500!important;text-align:center!important;vertical-align:middle;user-select:none}
.column-heading{top:0;z-index:2}
.row-heading{left:0;z-index:1}
.corner{top:0;left:0;z-index:3}
.row-heading-column{width:${ROW_HEADING_WIDTH}px}
.sheet-tabs{display:flex;flex:none;align-items:center;gap:4px;height:38px;padding:0 8px;overflow-x:auto;border-top:1px solid var(--edge);scrollbar-width:thin}
.sheet-tabs label{flex:none;max-width:240px;padding:4px 12px;overflow:hidden;border:1px solid transparent;border-radius:6px;color:var(--label);font-size:13px;text-overflow:ellipsis;white-space:nowrap;cursor:pointer}
input:focus-visible~.sheet-tabs{outline:2px solid Highlight;outline-offset:-2px}`;

const switchRules = (index: number) => `
#sheet-choice-${index}:checked~.sheets .sheet-${index}{display:block}
#sheet-choice-${index}:checked~.sheet-tabs [for=sheet-choice-${index}]{background:light-dark(#fff,#303236);color:light-dark(#13733f,#6ed69b);border-color:var(--edge);font-weight:600}`;

// oxlint-disable-next-line no-control-regex
const escapeAttribute = (text: string) => escapeHtml(text).replace(/[\x00-\x1f\x7f]/g, "");

function spreadsheetMergeMarks({ merges, rowCount, columnCount }: Sheet) {
  const indexOf = (row: number, column: number) => (row - 1) * columnCount + column - 1;
  const covered = new Uint8Array(merges.length > 0 ? rowCount * columnCount : 0);
  const anchors = new Map<number, string>();
  const span = (name: string, count: number) => (count > 1 ? ` ${name}="${count}"` : "");
  for (const { start, end } of merges) {
    for (let row = start.row; row <= end.row; row += 1) {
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

/** As many whole rows as fit into `budget` characters. */
function renderRows(
  sheet: Sheet,
  letters: readonly string[],
  styles: readonly string[],
  budget: number,
): string[] {
  const { covered, anchors } = spreadsheetMergeMarks(sheet);
  const openings = letters.map((name) => `<td data-cvn-cell="${name}`);
  const lines: string[] = [];
  for (let row = 1, index = 0, length = 0; row <= sheet.rowCount; row += 1) {
    const frozen = row <= sheet.frozenRows ? " frozen-row" : "";
    const height = sheet.rowHeights.get(row);
    const cells = sheet.cells.get(row);
    const number = `${row}"`;
    const parts = [
      `<tr class="sheet-row${frozen}"${height ? ` style="height:${height}px"` : ""}><th class="row-heading${frozen}" scope="row">${row}</th>`,
    ];
    for (let column = 1; column <= sheet.columnCount; column += 1, index += 1) {
      if (covered[index]) continue;
      const cell = cells?.get(column);
      const part = `${openings[column - 1]}${number}${anchors.get(index) ?? ""}${styles[cell?.style ?? 0] ?? ""}>${cell ? escapeHtml(cell.value) : ""}</td>`;
      length += part.length;
      if (length > budget) return lines;
      parts.push(part);
    }
    length += parts[0]?.length ?? 0;
    parts.push("</tr>");
    // Joined row by row: one chain of a million fragments keeps the garbage collector busy.
    lines.push(parts.join(""));
  }
  return lines;
}

function renderSpreadsheetSheet(
  sheet: Sheet,
  index: number,
  styles: readonly string[],
  budget: number,
): string[] {
  const letters = Array.from({ length: sheet.columnCount }, (_, column) => columnName(column + 1));
  const widths = letters.map((_, column) => sheet.columnWidths[column + 1] || (column === 0 ? 64 : 112));
  return [
    `<section class="sheet sheet-${index}" aria-label="${escapeAttribute(sheet.name)}">`,
    `<table style="width:${widths.reduce((sum, width) => sum + width, ROW_HEADING_WIDTH)}px">`,
    `<colgroup><col class="row-heading-column">${widths.map((width) => `<col style="width:${width}px">`).join("")}</colgroup>`,
    `<thead><tr><th class="corner"></th>${letters.map((name) => `<th class="column-heading" scope="col">${name}</th>`).join("")}</tr></thead>`,
    "<tbody>",
    ...renderRows(sheet, letters, styles, budget),
    "</tbody></table></section>",
  ];
}

function spreadsheetDocument(title: string, names: readonly string[], sections: readonly string[][]): string {
  return [
    `<!doctype html><html lang="zh-CN" data-cvn-spreadsheet><head><meta charset="utf-8">`,
    `<meta name="viewport" content="width=device-width,initial-scale=1"><title>${escapeHtml(title)}</title>`,
    `<style>${STYLE}${names.map((_, index) => switchRules(index)).join("")}</style></head><body><main class="workbook">`,
    ...names.map(
      (_, index) =>
        `<input type="radio" id="sheet-choice-${index}" name="sheet-choice"${index === 0 ? " checked" : ""}>`,
    ),
    `<div class="sheets">`,
    ...sections.flat(),
    `</div><nav class="sheet-tabs">`,
    ...names.map(
      (name, index) =>
        `<label for="sheet-choice-${index}" title="${escapeAttribute(name)}">${escapeHtml(name)}</label>`,
    ),
    `</nav></main></body></html>`,
  ].join("");
}

/** A workbook as one read-only page whose sheet tabs work without a script. Never fails. */
export async function convertLocalXlsxDocumentToHtml({
  bytes,
  name,
}: {
  readonly bytes: Uint8Array;
  readonly name: string;
}): Promise<string | undefined> {
  try {
    const workbook = await openWorkbook(bytes);
    const styles = workbook.styles.map((style) => style && ` style="${style}"`);
    const [names, sections]: [string[], string[][]] = [[], []];
    let budget = MAX_ROWS_LENGTH - workbook.sheetCount * RESERVED_LENGTH;
    for await (const sheet of workbook.sheets()) {
      budget += RESERVED_LENGTH;
      const section = renderSpreadsheetSheet(sheet, names.length, styles, budget);
      budget -= section.reduce((sum, part) => sum + part.length, 0);
      names.push(sheet.name);
      sections.push(section);
    }
    return spreadsheetDocument(name, names, sections);
  } catch {
    return undefined;
  }
}
