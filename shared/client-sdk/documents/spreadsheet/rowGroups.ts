const SPREADSHEET_START = /^<!doctype html><html lang="[\w-]+" data-cvn-spreadsheet>/;
const TABLE_START = '<table style="width:';
const TABLE_END = "</tbody></table>";
const CELLS_PER_GROUP = 1000;
const MIN_ROW_HEIGHT = 28;

/** Above the row headings, which stick to the left in every group. */
const STYLE = `.row-groups>table{position:sticky;top:0;z-index:2}.row-group{content-visibility:auto}`;

const estimatedHeight = (row: string) =>
  Math.max(MIN_ROW_HEIGHT, Number(/^<tr class="[^"<]*" style="height:([\d.]+)px"/.exec(row)?.[1] ?? 0));

/** About `size` rows each. A group never ends inside a merged cell. */
function groupRows(rows: readonly string[], size: number): string[][] {
  const groups: string[][] = [];
  let [start, mergedUntil] = [0, 0];
  for (const [index, row] of rows.entries()) {
    for (const [, span] of row.matchAll(/ rowspan="(\d+)"/g))
      mergedUntil = Math.max(mergedUntil, index + Number(span));
    const end = index + 1;
    if (end < rows.length && (end - start < size || end < mergedUntil)) continue;
    groups.push(rows.slice(start, end));
    start = end;
  }
  return groups;
}

/** Class names by their declarations. */
type CellClasses = Map<string, string>;

/** A browser parses every style attribute by itself, though most cells have the same. */
const shareStyles = (rows: string, classes: CellClasses) =>
  rows.replace(/(<td [^<>]*) style="([^"&<>{}]*)">/g, (_, start: string, style: string) => {
    if (!classes.has(style)) classes.set(style, `c${classes.size}`);
    return `${start} class="${classes.get(style)}">`;
  });

/** `table` has no end tags. */
function splitTable(table: string, classes: CellClasses): string {
  const [head, body] = [table.indexOf("<thead>"), table.indexOf("<tbody>")];
  const opening = table.slice(0, head);
  const rows = table.slice(body + "<tbody>".length).split(/(?=<tr )/);
  const groups = groupRows(rows, CELLS_PER_GROUP / opening.split("<col ").length);
  // Every group repeats the opening, so it must not be long: markup from elsewhere may look like a sheet.
  if (head < 0 || body < head || groups.length < 2 || opening.length * groups.length > table.length * 2)
    return table + TABLE_END;
  const tables = groups.map((group) => {
    const height = group.reduce((sum, row) => sum + estimatedHeight(row), 0);
    return `<div class="row-group" style="contain-intrinsic-height:auto ${height}px">${opening}<tbody>${shareStyles(group.join(""), classes)}${TABLE_END}</div>`;
  });
  const width = Number.parseFloat(table.slice(TABLE_START.length));
  return `<div class="row-groups" style="width:${width}px">${table.slice(0, body)}</table>${tables.join("")}</div>`;
}

/**
 * A workbook's page with its long sheets cut into tables that are laid out only near the screen: a browser lays
 * out one table whole, and cannot skip its rows. Any other markup is returned as it is.
 */
export function withLazyRowGroups(html: string): string {
  if (!SPREADSHEET_START.test(html)) return html;
  const classes: CellClasses = new Map();
  const parts = html.split(TABLE_END).map((part, index, { length }) => {
    if (index === length - 1) return part;
    const start = part.indexOf(TABLE_START);
    return start < 0 ? part + TABLE_END : part.slice(0, start) + splitTable(part.slice(start), classes);
  });
  const rules = Array.from(classes, ([style, name]) => `.${name}{${style}}`);
  return parts.join("").replace("</head>", () => `<style>${STYLE}${rules.join("")}</style></head>`);
}
