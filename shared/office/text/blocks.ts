import {
  attributesOf,
  decodeXmlEntities,
  XmlScanner,
  type XmlTag,
} from "@corvane/client-sdk/documents/xml.ts";
import { withLookAsText } from "@corvane/client-sdk/documents/officeText.ts";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import type { ReadPart, Relationship } from "./parts.ts";
import { HEAD_ROWS, joinHeads, type PlacedCell } from "./tableHead.ts";

/** The paragraphs and tables of Word documents and slides, in the order in which they are read. */

export interface Paragraph {
  text: string;
  /** The blanks and tabs before the text, as of code and of a row's empty columns. */
  indent: string;
  style: string | undefined;
  /** The list that it belongs to, and its level there. */
  list: string | undefined;
  level: number | undefined;
}

/** Gives a paragraph's text its heading, number or bullet. What is empty is left out. */
export type WriteParagraph = (paragraph: Paragraph, isInTable: boolean) => string;

interface TableCell {
  readonly blocks: string[];
  span: number;
  /** It goes on with the cell above. */
  isMerged?: boolean;
}

/** Gives such a cell its text. */
export type WriteMerged = (above: string) => string;

const MAX_MERGED_LENGTH = 50;
const AS_ABOVE = " (merged, as above)";

/** Without the mark that it may have got in the row above. */
export const shortMerged = (above: string, mark: string): string =>
  previewText(above.replace(mark, "").replace(/\s+/g, " "), MAX_MERGED_LENGTH);

/** A name that stands once beside several rows is of each: whoever looks for it would find only the first. */
export const repeated: WriteMerged = (above) => above && shortMerged(above, AS_ABOVE) + AS_ABOVE;

const TAGS = new XmlScanner(
  [
    "p|tbl|tr|tc|r|t|tab|br|cr|noBreakHyphen|ptab|pPr|tabs|pStyle|numId|ilvl|vanish|gridSpan|gridBefore|vMerge",
    "txbxContent|Fallback|del|moveFrom|rt|footnoteReference|endnoteReference|commentReference",
    "pPrChange|rPrChange|tcPrChange|rPr|strike|dstrike",
  ].join("|"),
);

const NOTES = new Map([
  ["footnoteReference", "footnote"],
  ["endnoteReference", "endnote"],
  ["commentReference", "comment"],
]);

export const noteMark = (kind: string, id: string | undefined): string => `[^${kind}-${id}]`;

const valueOf = (tag: XmlTag) => attributesOf(tag).get("w:val");
const isOn = (tag: XmlTag) => !/^(?:0|false)$/.test(valueOf(tag) ?? "");

/** Old prices and what was called off stand there to be seen as such. */
export const struckOut = (text: string): string => text.replace(/\S(?:.*\S)?/s, "~~$&~~");

export function markdownTable(rows: readonly (readonly string[])[]): string {
  // A sheet has more rows than a call can have arguments.
  const width = rows.reduce((most, { length }) => Math.max(most, length), 0);
  const line = (cells: readonly string[]) =>
    `| ${Array.from({ length: width }, (_, at) => (cells[at] ?? "").replaceAll("|", "\\|")).join(" | ")} |`;
  const [header = [], ...rest] = rows;
  return [line(header), line(Array<string>(width).fill("---")), ...rest.map(line)].join("\n");
}

/** Forms and letters put everything into a single column, or tables beside each other. */
const holdsTable = (cells: readonly TableCell[]) =>
  cells.some(({ blocks }) => blocks.some((block) => /^\| .*\n\| -/.test(block)));

function tableBlocks(
  rows: readonly (readonly TableCell[])[],
  isNested: boolean,
  writeMerged: WriteMerged,
): string[] {
  const blocksOf = (cells: readonly TableCell[]) => cells.flatMap(({ blocks }) => blocks);
  if ((isNested && rows.length < 2) || rows.every(({ length }) => length < 2)) return rows.flatMap(blocksOf);
  const found: string[] = [];
  let texts: string[][] = [];
  let first: PlacedCell[][] = [];
  const endTable = () => {
    // A title within its frame stands above a table, and is none of its columns.
    const [[title, ...others] = [], [second, ...rest] = []] = first;
    if (title?.lastColumn !== undefined && others.length === 0 && second && rest.length > 0) {
      found.push(title.text);
      [texts, first] = [texts.slice(1), first.slice(1)];
    }
    const { cells: head, count } = joinHeads(first);
    if (count > 1) {
      const row: string[] = [];
      for (const { column, text } of head) row[column] = text;
      texts.splice(
        0,
        count,
        Array.from(row, (text: string | undefined) => text ?? ""),
      );
    }
    if (texts.length > 0) found.push(markdownTable(texts));
    [texts, first] = [[], []];
  };
  for (const cells of rows) {
    if (holdsTable(cells)) {
      endTable();
      found.push(...blocksOf(cells));
      continue;
    }
    const row: string[] = [];
    const placed: PlacedCell[] = [];
    for (const { blocks, span, isMerged } of cells) {
      const text = blocks.join(" ").replace(/\s*\n\s*/g, " ");
      if (text)
        placed.push({ column: row.length, text, ...(span > 1 && { lastColumn: row.length + span - 1 }) });
      const above = texts.at(-1)?.[row.length] ?? "";
      row.push(
        isMerged && !text ? writeMerged(above) : text,
        ...Array<string>(Math.min(span, 64) - 1).fill(""),
      );
    }
    texts.push(row);
    if (first.length < HEAD_ROWS) first.push(placed);
  }
  endTable();
  return found;
}

export function readBlocks(
  source: string,
  write: WriteParagraph = ({ text }) => text,
  writeMerged: WriteMerged = () => "",
): string[] {
  const xml = withLookAsText(source);
  const flows: string[][] = [[]];
  const paragraphs: Paragraph[] = [];
  const tables: TableCell[][][] = [];
  /** The element that is being passed over, since it repeats what stands elsewhere, or tells how it was before. */
  let skipped: string | undefined;
  let [isHidden, isStruck, isInProperties, isInTabs] = [false, false, false, false];

  const add = (text: string) => {
    const paragraph = paragraphs.at(-1);
    if (paragraph && !isHidden) paragraph.text += text;
  };

  const start = (tag: XmlTag, following: string) => {
    const [paragraph, rows] = [paragraphs.at(-1), tables.at(-1)];
    const cell = rows?.at(-1)?.at(-1);
    switch (tag.name) {
      case "p":
        return paragraphs.push({ text: "", indent: "", style: undefined, list: undefined, level: undefined });
      case "txbxContent":
        return flows.push([]);
      case "tbl":
        return tables.push([]);
      case "tr":
        return rows?.push([]);
      case "tc": {
        const blocks: string[] = [];
        flows.push(blocks);
        return rows?.at(-1)?.push({ blocks, span: 1 });
      }
      case "gridBefore":
        return rows?.at(-1)?.push({ blocks: [], span: Number(valueOf(tag)) || 1 });
      case "gridSpan":
        if (cell) cell.span = Number(valueOf(tag)) || 1;
        return;
      case "vMerge":
        if (cell) cell.isMerged = valueOf(tag) !== "restart";
        return;
      case "t": {
        const text = decodeXmlEntities(following);
        return add(isStruck ? struckOut(text) : text);
      }
      case "tab":
      case "ptab":
        return isInTabs || add("\t");
      case "br":
      case "cr":
        return add("\n");
      case "noBreakHyphen":
        return add("-");
      case "pPr":
        isInProperties = true;
        return;
      case "tabs":
        isInTabs = true;
        return;
      case "vanish":
        isHidden ||= !isInProperties && isOn(tag);
        return;
      case "rPr":
        isStruck = /^(?:sng|dbl)Strike$/.test(attributesOf(tag).get("strike") ?? "");
        return;
      case "strike":
      case "dstrike":
        isStruck ||= !isInProperties && isOn(tag);
        return;
      case "pStyle":
        if (paragraph) paragraph.style = valueOf(tag);
        return;
      case "numId":
        if (paragraph) paragraph.list = valueOf(tag);
        return;
      case "ilvl":
        if (paragraph) paragraph.level = Number(valueOf(tag));
        return;
      case "Fallback":
      case "del":
      case "moveFrom":
      case "pPrChange":
      case "rPrChange":
      case "rt":
      case "tcPrChange":
        if (tag.kind === "start") skipped = tag.name;
        return;
      default:
        if (NOTES.has(tag.name)) add(noteMark(NOTES.get(tag.name) ?? "", attributesOf(tag).get("w:id")));
    }
  };

  const end = (name: string) => {
    switch (name) {
      case "p": {
        const paragraph = paragraphs.pop();
        const [indent = ""] = /^[^\S\n]+/.exec(paragraph?.text ?? "") ?? [];
        // A text is stored in pieces.
        const whole = paragraph?.text.trim().replace(/(?<=\S)~~(\s*)~~(?=\S)/g, "$1") ?? "";
        const text = paragraph && write({ ...paragraph, indent, text: whole }, tables.length > 0);
        if (text) flows.at(-1)?.push(text);
        return;
      }
      case "txbxContent":
      case "tc": {
        const blocks = flows.length > 1 ? flows.pop() : undefined;
        if (name === "txbxContent" && blocks) flows.at(-1)?.push(...blocks);
        return;
      }
      case "tbl":
        flows.at(-1)?.push(...tableBlocks(tables.pop() ?? [], tables.length > 0, writeMerged));
        return;
      case "r":
        isHidden = isStruck = false;
        return;
      case "pPr":
        isInProperties = false;
        return;
      case "tabs":
        isInTabs = false;
    }
  };

  for (let tag, from = 0; (tag = TAGS.nextTag(xml, from)); from = tag.end) {
    if (skipped !== undefined) {
      if (tag.kind === "end" && tag.name === skipped) skipped = undefined;
    } else if (tag.kind === "end") end(tag.name);
    else {
      const next = tag.name === "t" && tag.kind === "start" ? xml.indexOf("<", tag.end) : tag.end;
      start(tag, xml.slice(tag.end, next < 0 ? undefined : next));
      if (tag.kind === "empty") end(tag.name);
    }
  }
  return flows.flat();
}

/** The words of a part's diagrams, which stand in parts of their own: as they are drawn, or else as they were entered. */
export function diagramBlocks(read: ReadPart, related: readonly Relationship[]): string[] {
  const blocksOf = (kind: string) =>
    related.filter(({ type }) => type === kind).flatMap(({ target }) => readBlocks(read(target)));
  const drawn = blocksOf("diagramDrawing");
  return drawn.length > 0 ? drawn : blocksOf("diagramData");
}
