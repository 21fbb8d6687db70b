import { symbolSign } from "@corvane/client-sdk/documents/symbolFonts.ts";
import {
  attributesOf,
  decodeXmlEntities,
  XmlScanner,
  type XmlTag,
} from "@corvane/client-sdk/documents/xml.ts";

/** The words of Word documents, slides and workbooks, with where each of them stands in the XML. */

/** Something in the XML that shows text. */
export interface Piece {
  /** In the flow's text. */
  at: number;
  readonly text: string;
  /** Of the words between the tags, or of a whole element such as a tab. */
  readonly start: number;
  readonly end: number;
  /** Before words, and nothing for other elements. */
  readonly tag?: string;
  /** How the run looks, as XML. */
  readonly look: string;
}

export interface Paragraph {
  readonly start: number;
  end: number;
  /** In the flow's text. */
  from: number;
  to: number;
  readonly pieces: Piece[];
  /** Where a run can be added, and how it would look. */
  room: number;
  look: string;
  readonly row: Row | undefined;
}

export interface Cell {
  readonly start: number;
  /** How many columns it takes. */
  span: number;
  end: number;
  /** Whether it is a part of the one above. */
  goesOn: boolean;
  readonly paragraphs: Paragraph[];
}

export interface Table {
  readonly start: number;
  end: number;
  readonly rows: Row[];
}

export interface Row {
  readonly table: Table;
  readonly start: number;
  end: number;
  readonly cells: Cell[];
}

export interface TextFlow {
  /** The paragraphs' texts, each on a line. */
  readonly text: string;
  readonly paragraphs: readonly Paragraph[];
}

const TAGS = new XmlScanner(
  "p|tbl|tr|tc|r|fld|t|tab|ptab|br|cr|noBreakHyphen|sym|pPr|endParaRPr|gridSpan|vMerge|gridBefore|moveFrom|rt|rPh|Fallback",
);
const RUN_LOOK = /^\s*<(\w+):rPr\b(?:[^<>]*\/>|[^]*?<\/\1:rPr>)/;
const PARAGRAPH_LOOK =
  /<w:rPr>(?:(?!<w:rPr>)[^])*?<\/w:rPr>(?=\s*(?:<w:sectPr[^]*|<w:pPrChange[^]*)?<\/w:pPr>$)/;
/** Whose change a paragraph's end is says nothing about new words in it. */
const MARKS_OF_CHANGE = /<w:(?:ins|del|moveFrom|moveTo)\s[^<>]*\/>|<w:rPrChange\s[^]*?<\/w:rPrChange>/g;

const nameOf = (xml: string, { start }: XmlTag) =>
  /^<([\w:.-]+)/.exec(xml.slice(start, start + 80))?.[1] ?? "";

/** The end of an element that holds none of its own name. */
function endOf(xml: string, tag: XmlTag): number {
  const close = `</${nameOf(xml, tag)}>`;
  const end = tag.kind === "empty" ? -1 : xml.indexOf(close, tag.end);
  return end < 0 ? tag.end : end + close.length;
}

const spanOf = (tag: XmlTag) => Number(attributesOf(tag).get("w:val")) || 1;

function signOf(tag: XmlTag): string {
  if (tag.name === "noBreakHyphen") return "-";
  if (tag.name !== "sym") return tag.name.endsWith("tab") ? "\t" : "\n";
  const attributes = attributesOf(tag);
  return (
    symbolSign(attributes.get("w:font") ?? "", Number.parseInt(attributes.get("w:char") ?? "", 16)) ?? ""
  );
}

function flowOf(paragraphs: readonly Paragraph[]): TextFlow {
  let text = "";
  for (const paragraph of paragraphs) {
    paragraph.from = text.length;
    for (const piece of paragraph.pieces) {
      piece.at = text.length;
      text += piece.text;
    }
    paragraph.to = text.length;
    text += "\n";
  }
  return { text, paragraphs };
}

/** The index of the paragraph that holds a place in the flow's text. */
export function paragraphIndexAt({ paragraphs }: TextFlow, place: number): number {
  let [low, high] = [0, paragraphs.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (place <= (paragraphs[middle]?.to ?? 0)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** The texts of a part, and those that it holds a second time for older programs. */
export function readTextFlows(xml: string): { readonly main: TextFlow; readonly copies: TextFlow } {
  const found: Paragraph[] = [];
  const copies: Paragraph[] = [];
  /** Boxes stand within a paragraph, and tables within a cell. */
  const [open, tables, rows]: [Paragraph[], Table[], Row[]] = [[], [], []];
  let [copyDepth, runStart] = [0, 0];

  const start = (tag: XmlTag): number | undefined => {
    const [paragraph, row] = [open.at(-1), rows.at(-1)];
    const end = endOf(xml, tag);
    switch (tag.name) {
      case "p": {
        const begun = { start: tag.start, end: tag.end, from: 0, to: 0, pieces: [], room: 0, look: "", row };
        row?.cells.at(-1)?.paragraphs.push(begun);
        open.push(begun);
        return undefined;
      }
      case "tbl":
        tables.push({ start: tag.start, end: tag.end, rows: [] });
        return undefined;
      case "tr": {
        const table = tables.at(-1) ?? { start: tag.start, end: tag.end, rows: [] };
        const begun = { table, start: tag.start, end: tag.end, cells: [] };
        table.rows.push(begun);
        rows.push(begun);
        return undefined;
      }
      case "tc":
        row?.cells.push({
          start: tag.end,
          end: tag.end,
          span: 1,
          goesOn: attributesOf(tag).get("vMerge") === "1",
          paragraphs: [],
        });
        return undefined;
      case "gridBefore":
        row?.cells.push({
          start: tag.end,
          end: tag.end,
          span: spanOf(tag),
          goesOn: false,
          paragraphs: [],
        });
        return undefined;
      case "gridSpan": {
        const cell = row?.cells.at(-1);
        if (cell) cell.span = spanOf(tag);
        return undefined;
      }
      case "vMerge": {
        const cell = row?.cells.at(-1);
        if (cell) cell.goesOn = attributesOf(tag).get("w:val") !== "restart";
        return undefined;
      }
      case "pPr":
        if (paragraph)
          paragraph.look =
            PARAGRAPH_LOOK.exec(xml.slice(tag.start, end))?.[0].replace(MARKS_OF_CHANGE, "") ?? "";
        // The tab stops in it are no tabs.
        return end;
      case "endParaRPr":
        if (paragraph) {
          paragraph.room = tag.start;
          paragraph.look = xml.slice(tag.start, end).replaceAll("endParaRPr", "rPr");
        }
        return end;
      case "r":
      case "fld":
        runStart = tag.end;
        return undefined;
      // They tell how a word is read, or what stands elsewhere by now.
      case "moveFrom":
      case "rt":
      case "rPh":
        return end;
      case "Fallback":
        copyDepth += 1;
        return undefined;
      default: {
        const [look = ""] = RUN_LOOK.exec(xml.slice(runStart, tag.start)) ?? [];
        if (tag.name !== "t")
          paragraph?.pieces.push({ at: 0, text: signOf(tag), start: tag.start, end, look });
        else if (tag.kind !== "empty") {
          const [from, to] = [tag.end, xml.indexOf("<", tag.end)];
          const text = decodeXmlEntities(xml.slice(from, to));
          paragraph?.pieces.push({
            at: 0,
            text,
            start: from,
            end: to,
            tag: xml.slice(tag.start, from),
            look,
          });
        }
        return end;
      }
    }
  };

  const end = (tag: XmlTag) => {
    if (tag.name === "Fallback") copyDepth -= 1;
    if (tag.name === "tbl") Object.assign(tables.pop() ?? {}, { end: tag.end });
    if (tag.name === "tc") Object.assign(rows.at(-1)?.cells.at(-1) ?? {}, { end: tag.start });
    if (tag.name === "tr") Object.assign(rows.pop() ?? {}, { end: tag.end });
    const paragraph = tag.name === "p" ? open.pop() : undefined;
    if (!paragraph) return;
    paragraph.end = tag.end;
    paragraph.room ||= tag.kind === "empty" ? tag.end : tag.start;
    (copyDepth > 0 ? copies : found).push(paragraph);
  };

  for (let tag, from = 0; (tag = TAGS.nextTag(xml, from));) {
    from = (tag.kind === "end" ? undefined : start(tag)) ?? tag.end;
    if (tag.kind !== "start") end(tag);
  }
  return { main: flowOf(found), copies: flowOf(copies) };
}
