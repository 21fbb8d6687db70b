/*
 * Turns a text file into a complete HTML page. The name picks the way: Markdown is rendered,
 * anything else is escaped into a `pre`. Plain micromark knows no tables, so `renderMarkdown`
 * finds them line by line, renders them here and gives the stretches between them to micromark,
 * which escapes raw HTML by default.
 */
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { micromark } from "micromark";

const PLAIN_STYLE =
  "pre{margin:0;padding:20px;font:13px/1.75 ui-monospace,Menlo,Consolas,monospace;white-space:pre}";
/**
 * Relies on the `data-align` attribute and the `table-scroll` class that `renderMarkdownTable`
 * writes.
 */
const MARKDOWN_STYLE = `body{max-width:800px;margin:auto;padding:20px;font:14px/1.7 system-ui,sans-serif;overflow-wrap:anywhere}
img{max-width:100%}pre,.table-scroll{overflow-x:auto}table{border-collapse:collapse}
th,td{padding:6px 10px;border:1px solid GrayText;text-align:left}[data-align=center]{text-align:center}[data-align=right]{text-align:right}`;

export interface MarkdownTable {
  readonly alignments: readonly ("left" | "center" | "right" | undefined)[];
  /** The index of the table's last line. */
  readonly endIndex: number;
  readonly header: readonly string[];
  readonly rows: readonly (readonly string[])[];
}

/**
 * Splits at pipes without a backslash before them, then drops the empty ends that outer pipes
 * leave: `| x \| y |` becomes the single cell `x | y`. A line without a pipe, or past the end of
 * the text, gives undefined, which ends a table.
 */
function splitRow(line = ""): string[] | undefined {
  const cells = line.trim().split(/(?<!\\)\|/);
  if (cells.length < 2) return undefined;
  return cells
    .slice(cells[0] === "" ? 1 : 0, cells.at(-1) === "" ? -1 : undefined)
    .map((cell) => cell.trim().replaceAll("\\|", "|"));
}

export function parseMarkdownTable(lines: readonly string[], index: number): MarkdownTable | undefined {
  const [header, delimiters] = [splitRow(lines[index]), splitRow(lines[index + 1])];
  // A lone `|` splits into no cells and so is no header. The delimiter row must have as many cells
  // as the header.
  if (
    !header?.length ||
    delimiters?.length !== header.length ||
    !delimiters.every((cell) => /^:?-{3,}:?$/.test(cell))
  )
    return undefined;
  const rows: string[][] = [];
  for (;;) {
    const cells = splitRow(lines[index + 2 + rows.length]);
    if (!cells) break;
    // Each row gets the header's width: missing cells become empty, surplus ones are dropped.
    rows.push(header.map((_, column) => cells[column] ?? ""));
  }
  const alignments = delimiters.map((cell) =>
    cell.endsWith(":")
      ? cell.startsWith(":")
        ? "center"
        : "right"
      : cell.startsWith(":")
        ? "left"
        : undefined,
  );
  // A header at 4 with two rows has its delimiters at 5 and its rows at 6 and 7, so this is 4 + 1
  // + 2 = 7.
  return { alignments, endIndex: index + 1 + rows.length, header, rows };
}

function renderInline(text: string): string {
  // A cell is wanted without its paragraph tags. One that micromark renders as another block, such
  // as `# x`, is shown as typed.
  return /^<p>(.*)<\/p>$/s.exec(micromark(text))?.[1] ?? escapeHtml(text);
}

export function renderMarkdownTable({ alignments, header, rows }: MarkdownTable): string {
  const renderRow = (tag: string, cells: readonly string[]) =>
    `<tr>${cells.map((cell, column) => `<${tag}${alignments[column] ? ` data-align="${alignments[column]}"` : ""}>${renderInline(cell)}</${tag}>`).join("")}</tr>`;
  const body = rows.length > 0 ? `<tbody>${rows.map((row) => renderRow("td", row)).join("")}</tbody>` : "";
  return `<div class="table-scroll"><table><thead>${renderRow("th", header)}</thead>${body}</table></div>`;
}

function renderMarkdown(text: string): string {
  const lines = text.split(/\r?\n/);
  // `start` is the first line not rendered yet. Inside a code fence no table is looked for.
  let [html, start, isFenced] = ["", 0, false];
  for (let index = 0; index < lines.length; index += 1) {
    if (/^\s*(?:```|~~~)/.test(lines[index] ?? "")) isFenced = !isFenced;
    const table = isFenced ? undefined : parseMarkdownTable(lines, index);
    if (!table) continue;
    html += micromark(lines.slice(start, index).join("\n")) + renderMarkdownTable(table);
    // The loop's increment then moves `index` on to the same line as `start`.
    [index, start] = [table.endIndex, table.endIndex + 1];
  }
  return html + micromark(lines.slice(start).join("\n"));
}

/** A text file as a page for a frame. Markup in the text is shown, never interpreted. */
export function textPreviewDocument(text: string, name: string, plain = false): string {
  const isMarkdown = !plain && /\.(?:md|markdown)$/i.test(name);
  // HTML parsers drop a line break right after `<pre>`. This one is there to be dropped, so that a
  // text's own blank first line stays.
  const [style, body] = isMarkdown
    ? [MARKDOWN_STYLE, renderMarkdown(text)]
    : [PLAIN_STYLE, `<pre>\n${escapeHtml(text)}</pre>`];
  return `<!doctype html><html><head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><style>:root{color-scheme:light dark}body{margin:0;color:CanvasText;background:Canvas}${style}</style></head><body>${body}</body></html>`;
}
