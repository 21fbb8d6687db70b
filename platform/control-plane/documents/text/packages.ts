import path from "node:path/posix";
import { isRecord, isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { htmlToText } from "@corvane/office/text/html.ts";
import { openParts } from "@corvane/office/text/parts.ts";
import { readSlides } from "@corvane/office/text/presentation.ts";
import { markdownTable, shortMerged } from "@corvane/office/text/blocks.ts";
import { readWorkbook, type TextCell, type TextRow } from "@corvane/office/text/workbook.ts";
import { decodeHTML } from "entities";
import { HEAD_ROWS, hasNumbers, joinHeads, numberNames } from "@corvane/office/text/tableHead.ts";
import { attributeOf, elementsOf } from "./markup.ts";

/** The formats that are ZIP archives of XML, as Markdown. */

/** A table with more empty cells than this beside each full one is none. */
const MAX_GAP = 64;

const SAME = " 〃";

/**
 * Whoever finds a part of a long list has to read whose rows these are, where a merged cell says so once beside all of
 * them. An amount may be their total, which counts only once.
 */
export function writeMerged(above: string): string {
  const text = shortMerged(above, SAME);
  return /\d/.test(text) ? text + SAME : text;
}

/** Rows from the first with several cells on, as one table. A total right above others stands in their columns. */
function sheetTable(given: readonly TextRow[], below: readonly TextRow[] = []): string {
  const { cells: head, count: heads } = joinHeads(given.slice(0, HEAD_ROWS).map(({ cells }) => cells));
  const [last] = given.slice(heads - 1);
  const rows = last && heads > 1 ? [{ ...last, cells: head, merged: [] }, ...given.slice(heads)] : given;
  const textOf = ({ text, formula = "" }: TextCell) => (text || formula).replace(/\s*\n\s*/g, " ");
  const used = new Set([...rows, ...below].flatMap(({ cells }) => cells.map(({ column }) => column)));
  const places = new Map([...used].toSorted((one, other) => one - other).map((column, at) => [column, at]));
  const count = rows.reduce((sum, { cells }) => sum + cells.length, 0);
  if (rows.length * places.size > count * MAX_GAP)
    return rows.map(({ cells }) => cells.map(textOf).join(" | ")).join("\n");
  const texts = rows.map(({ cells, merged }) => {
    const row = Array<string>((places.get(cells.at(-1)?.column ?? 0) ?? 0) + 1).fill("");
    for (const { column, text } of merged)
      if (places.has(column)) row[places.get(column) ?? 0] = writeMerged(text);
    for (const cell of cells) row[places.get(cell.column) ?? 0] = textOf(cell);
    return row;
  });
  return markdownTable(texts);
}

/** What its author has put aside, often as out of date, is no more than that. */
const headingOf = (name: string, isHidden: boolean): string => `# ${name}${isHidden ? " (hidden)" : ""}`;

const isLine = ({ cells }: TextRow) => cells.length > 1;

const isBehindGap = (rows: readonly TextRow[], at: number) =>
  (rows[at]?.number ?? 0) > (rows[at - 1]?.number ?? 0) + 1;

function numberNamesAt(rows: readonly TextRow[], at: number): readonly TextCell[] {
  const next = rows.slice(at, at + HEAD_ROWS);
  const lines = next.slice(Math.max(0, next.findIndex(isLine)));
  const end = lines.findIndex((_, index) => index > 0 && isBehindGap(lines, index));
  return numberNames(lines.slice(0, end === -1 ? undefined : end).map(({ cells }) => cells));
}

/** A sheet may have several tables below each other, with other columns, and above them a date or a total. */
function* tablesOf(rows: readonly TextRow[]): Generator<readonly TextRow[]> {
  let start = 0;
  for (const [at, { cells }] of rows.entries()) {
    if (at === start) continue;
    const above = () => rows.slice(Math.max(start, at - HEAD_ROWS), at).map((row) => row.cells);
    // Behind a gap, a list may go on with "on request" where its prices stand, or with a total of 2000.
    const isOther = (name: TextCell) =>
      (name.isBold === true && /\p{L}/u.test(name.text)) || !hasNumbers(above(), name, "some");
    const isWiderThanAbove = () =>
      at - start < HEAD_ROWS &&
      above().every(({ length }) => length < cells.length) &&
      // Names alone may be those of the columns.
      above().some((row) => row.some((cell) => hasNumbers([row], cell))) &&
      numberNamesAt(rows, start).length === 0;
    const begins = isBehindGap(rows, at)
      ? numberNamesAt(rows, at).some(isOther)
      : isWiderThanAbove() && numberNamesAt(rows, at).length > 0;
    if (!begins) continue;
    yield rows.slice(start, at);
    start = at;
  }
  yield rows.slice(start);
}

export async function readWorkbookText(bytes: Uint8Array, isReviewed = false): Promise<string> {
  const sheets: string[] = [];
  /** Behind all sheets, of which some readers get only the beginning. */
  const remarks: string[] = [];
  for await (const { name, isHidden, boxes, comments, links, rows } of readWorkbook(bytes)) {
    const all = [...rows];
    // New workbooks come with empty sheets.
    if (all.length + boxes.length === 0 && sheets.length > 0) continue;
    const parts = [...tablesOf(all)];
    for (const [at, part] of parts.entries()) {
      const first = part.findIndex(isLine);
      const above = first === -1 ? part : part.slice(0, first);
      const lines = above.flatMap(({ cells }) => cells.map(({ text, formula = "" }) => text || formula));
      sheets.push([...(at === 0 ? [headingOf(name, isHidden)] : []), ...lines].join("\n"));
      const below = parts[at + 1]?.slice(0, 1).filter(({ number }) => number - 1 === part.at(-1)?.number);
      if (first !== -1) sheets.push(sheetTable(part.slice(first), below));
    }
    sheets.push(...boxes);
    if (!isReviewed) continue;
    for (const { cell, text } of comments) remarks.push(`Comment on ${name}!${cell}: ${text}`);
    for (const [cell, address] of links) remarks.push(`Link at ${name}!${cell}: ${address}`);
  }
  return [...sheets, remarks.join("\n")].filter(Boolean).join("\n\n");
}

const isTable = (block: string) => /^\|.*\n\| -/.test(block);

/** To Markdown, a line right below a table is its last row. */
const slideText = (blocks: readonly string[]) =>
  blocks
    .map((block) => (isTable(block) ? `\n${block}\n` : block))
    .join("\n")
    .trim();

export const readPresentation = (bytes: Uint8Array, isReviewed = false): string =>
  readSlides(bytes)
    .map(({ blocks, notes, comments, links, isHidden }) => {
      const [title] = blocks;
      const said = isReviewed ? [...comments.map((comment) => `Comment: ${comment}`), ...links] : [];
      if (title === undefined) return said.join("\n");
      const heading = isTable(title) ? (title.split("\n")[0] ?? "").replace(/[\s|]+/g, " ").trim() : title;
      const texts = [...blocks.slice(heading === title ? 1 : 0), ...notes, ...said];
      return `${headingOf(heading, isHidden)}\n${slideText(texts.length > 0 ? texts : [title])}`;
    })
    .join("\n\n");

/** Below a topic, beside it, and around several. */
const TOPIC_GROUPS = ["attached", "callout", "summary", "detached"];

function outline(topic: unknown, depth: number): string[] {
  if (!isRecord(topic)) return [];
  const { title, children } = topic;
  const topics = TOPIC_GROUPS.flatMap((group) => valueAt(children, group) ?? []);
  const marker = depth < 2 && topics.length > 0 ? "#".repeat(depth + 1) : `${"  ".repeat(depth)}-`;
  const note = valueAt(topic, "notes", "plain", "content");
  return [
    `${marker} ${isString(title) ? title : ""}`,
    ...(isString(note) ? [note.trim()] : []),
    ...topics.flatMap((child) => outline(child, depth + 1)),
  ];
}

export function readMindMap(bytes: Uint8Array): string {
  const read = openParts(bytes);
  const json = read("content.json");
  const lines = json
    ? (JSON.parse(json) as { readonly rootTopic?: unknown }[]).flatMap(({ rootTopic }) =>
        outline(rootTopic, 0),
      )
    : elementsOf(read("content.xml"), "title").map(({ content }) => `- ${decodeHTML(content)}`);
  return lines.join("\n");
}

/** To a reader of HTML, all that follows "<title/>" is the title. */
const withClosingTags = (xhtml: string) =>
  xhtml.replace(
    /<(?!(?:area|base|br|col|embed|hr|img|input|link|meta|param|source|track|wbr)\b)([a-z][\w-]*)((?:\s[^<>]*)?)\/>/gi,
    "<$1$2></$1>",
  );

export function readBook(bytes: Uint8Array): string {
  const readPart = openParts(bytes, decodeText);
  // Some books write "opf:item" or "ns0:item".
  const read = (name: string) => readPart(name).replace(/(<\/?)[\w.-]+:/g, "$1");
  const main = attributeOf(elementsOf(read("META-INF/container.xml"), "rootfile")[0]?.tag ?? "", "full-path");
  const description = read(main);
  const files = new Map(
    elementsOf(description, "item").map(({ tag }) => [attributeOf(tag, "id"), attributeOf(tag, "href")]),
  );
  return elementsOf(description, "itemref")
    .map(({ tag }) => decodeURIComponent(files.get(attributeOf(tag, "idref")) ?? ""))
    .map((file) => htmlToText(withClosingTags(readPart(path.join(path.dirname(main), file)))))
    .join("\n\n");
}
