/*
 * Turns Markdown into the bytes of a Word file. The text is parsed into a tree; blocksOf maps its
 * blocks to paragraphs and tables, and runsOf maps what is within them to styled runs. The walk
 * shares three things: the source text that the positions in the tree point into, the numbered
 * lists met so far, and the placing tags still open. Nodes must therefore be visited in document
 * order, and the document is put together after the walk, as its numbering is made from the lists
 * collected on the way.
 */
import { withCellCode } from "@corvane/client-sdk/text/cellCode.ts";
import { ownNumber } from "@corvane/client-sdk/text/markdownSyntax.ts";
import { parseMarkdown } from "@corvane/client-sdk/text/markdownText.ts";
import {
  AlignmentType,
  BorderStyle,
  Document,
  ExternalHyperlink,
  LevelFormat,
  Packer,
  PageBreak,
  Paragraph,
  ShadingType,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
  type IParagraphOptions,
  type IRunOptions,
  type ParagraphChild,
} from "docx";
import type {
  Heading,
  Html,
  List,
  ListItem,
  PhrasingContent,
  RootContent,
  Table as MarkdownTable,
} from "mdast";

const HEADINGS = ["Heading1", "Heading2", "Heading3", "Heading4", "Heading5", "Heading6"] as const;
const TEXT_FONT = { ascii: "Calibri", hAnsi: "Calibri", eastAsia: "Microsoft YaHei" };
const CODE_FONT = "Consolas";
/** A4 without its margins, in twentieths of a point. */
const TEXT_WIDTH = 9026;
/**
 * In twentieths of a point, so 18 points or a quarter of an inch for each level.
 */
const INDENT = 360;
/**
 * Levels count from 0, which makes nine, as many as Word has.
 */
const MAX_LEVEL = 8;
const [LINE, SHADE] = ["BFBFBF", "F2F2F2"];

const headingOf = ({ depth }: Heading) => HEADINGS[depth - 1] ?? "Heading6";

/**
 * Word doesn't break a line at "\n" within a run, so each further line is a run that starts with a
 * break.
 */
const breaksOf = (text: string, style: IRunOptions): TextRun[] =>
  text.split("\n").map((line, at) => new TextRun({ ...style, text: line, ...(at > 0 && { break: 1 }) }));

/**
 * Word takes six hex digits without "#". A name that isn't listed gives no colour.
 */
const COLORS = new Map(
  Object.entries({
    black: "000000",
    white: "FFFFFF",
    red: "FF0000",
    green: "008000",
    blue: "0000FF",
    yellow: "FFFF00",
    orange: "FFA500",
    purple: "800080",
    gray: "808080",
    grey: "808080",
  }),
);

function hexOf(color = ""): string | undefined {
  // "#f00" has each digit doubled to "ff0000", six digits are taken as they are, and what is
  // neither is looked up as a name.
  const [, short, long] = /^#(?:([\da-f]{3})|([\da-f]{6}))$/i.exec(color) ?? [];
  return long ?? short?.replace(/./g, "$&$&") ?? COLORS.get(color.toLowerCase());
}

/** What Markdown has no signs for is written as HTML, as in "m<sup>2</sup>". */
const LOOKS = new Map<string, IRunOptions>([
  ["b", { bold: true }],
  ["strong", { bold: true }],
  ["i", { italics: true }],
  ["em", { italics: true }],
  ["sub", { subScript: true }],
  ["sup", { superScript: true }],
  ["u", { underline: {} }],
  ["mark", { highlight: "yellow" }],
]);

/**
 * Gives the style for an opening tag, or undefined, upon which runsOf shows the tag as text.
 */
function lookOf(tag: string, name: string): IRunOptions | undefined {
  // Tags other than font and span must be bare: "<b>" has a look, and "<b class=x>" has none.
  if (!/^(?:font|span)$/.test(name)) return tag === `<${name}>` ? LOOKS.get(name) : undefined;
  // The sign required before "color" keeps "background-color" from being taken for the text's
  // colour. Both color="red" and style="color:red" fit.
  const [, color] = /[\s;"']color\s*[:=]\s*["']?(#?\w+)/i.exec(tag) ?? [];
  const [, fill] = /[\s;"']background(?:-color)?\s*:\s*(#?\w+)/i.exec(tag) ?? [];
  const [colorHex, fillHex] = [hexOf(color), hexOf(fill)];
  if (!colorHex && !fillHex) return undefined;
  return {
    ...(colorHex && { color: colorHex }),
    ...(fillHex && { shading: { type: ShadingType.CLEAR, fill: fillHex } }),
  };
}

/** Of letters, which have their date on the right, and of notices, with their title in the middle. */
const PLACING_TAG = /<(\/?)(center|div|h[1-6]|p)\b([^<>]*)>/gi;
const PLACES = new Map([
  ["center", AlignmentType.CENTER],
  ["justify", AlignmentType.JUSTIFIED],
  ["left", AlignmentType.LEFT],
  ["right", AlignmentType.RIGHT],
]);
/**
 * Captures the side on which the new page begins, for "page-break-before: always" as well as
 * "break-before: page".
 */
const PAGE_BREAK = /^<\w+\b[^<>]*\b(?:page-)?break-(after|before)\s*:\s*(?:always|page)/i;

/**
 * Reads align="right" and "text-align: right" alike. Without either, the tag's own name is looked
 * up, so <center> centres and <div> gives undefined.
 */
function placeOf(name: string, attributes: string) {
  const [, place = name] = /\balign\s*[:=]\s*["']?(\w+)/i.exec(attributes) ?? [];
  return PLACES.get(place.toLowerCase());
}

const BREAK = /^<br\s*\/?>$/i;

/**
 * Inline HTML arrives as separate nodes, an opening tag, the content and a closing tag, side by
 * side. The open tags are kept on a stack, and each node takes the style of the innermost one.
 * Children of links or emphasis are handled by a call of their own, which inherits the style but
 * starts with an empty stack.
 */
function runsOf(nodes: readonly PhrasingContent[], given: IRunOptions = {}): ParagraphChild[] {
  const open: { readonly end: string; readonly style: IRunOptions }[] = [];
  return nodes.flatMap((node, at): ParagraphChild[] => {
    const { style, end: closing } = open.at(-1) ?? { style: given, end: "" };
    if (node.type === "html") {
      const [, name = ""] = /^<(\w+)\b[^<>]*>$/.exec(node.value) ?? [];
      const [look, end] = [lookOf(node.value, name), `</${name}>`];
      // Searches only later siblings, so in "a<sup>b" the tag has no end and stays visible as
      // text.
      const isClosed = nodes.some((each, index) => index > at && each.type === "html" && each.value === end);
      // Only the end of the innermost open tag closes anything. One that comes out of turn falls
      // through to the switch and is shown.
      if (node.value === closing) {
        open.pop();
        return [];
      }
      if (look && isClosed) {
        // Adds to the style around it, so <b> within a red span is bold and red.
        open.push({ end, style: { ...style, ...look } });
        return [];
      }
    }
    switch (node.type) {
      case "text":
        // A line end left within a text counts as a space.
        return [new TextRun({ ...style, text: node.value.replaceAll("\n", " ") })];
      case "html":
        return BREAK.test(node.value)
          ? [new TextRun({ break: 1 })]
          : [new TextRun({ ...style, text: node.value })];
      case "break": {
        // In "Acme<br>" with a line end behind it, the tag has already made the break, and a
        // second one would leave an empty line.
        const before = nodes[at - 1];
        return before?.type === "html" && BREAK.test(before.value) ? [] : [new TextRun({ break: 1 })];
      }
      case "strong":
        return runsOf(node.children, { ...style, bold: true });
      case "emphasis":
        return runsOf(node.children, { ...style, italics: true });
      case "delete":
        return runsOf(node.children, { ...style, strike: true });
      case "inlineCode":
        return [new TextRun({ ...style, text: node.value, font: CODE_FONT })];
      case "link": {
        const children = runsOf(node.children, { ...style, style: "Hyperlink" });
        return [new ExternalHyperlink({ link: node.url, children })];
      }
      case "image":
      case "imageReference":
        // Pictures aren't embedded; their description stands in their place.
        return [new TextRun({ ...style, text: node.alt ?? "" })];
      case "linkReference":
        return runsOf(node.children, style);
      case "footnoteReference":
        // A raised label in plain text and no footnote of Word's. The definition gets the same
        // label in blocksOf.
        return [new TextRun({ ...style, text: node.label ?? node.identifier, superScript: true })];
    }
  });
}

function tableOf({ children, align = [] }: MarkdownTable): Table {
  // The longest row sets the number of columns. The 1 guards the division below against a table
  // without cells.
  const count = Math.max(1, ...children.map((row) => row.children.length));
  // Rounded down: with 4 columns, 9026 / 4 gives 2256, and the table is 9024 wide.
  const width = Math.floor(TEXT_WIDTH / count);
  const border = { style: BorderStyle.SINGLE, size: 4, color: LINE };
  const alignments = { left: AlignmentType.LEFT, center: AlignmentType.CENTER, right: AlignmentType.RIGHT };
  const rows = children.map((row, index) => {
    const isHeader = index === 0;
    // Runs over the columns and not over the row's own cells, so a short row is filled up with
    // empty ones.
    const cells = Array.from({ length: count }, (_, at) => {
      const runs = runsOf(row.children[at]?.children ?? [], isHeader ? { bold: true } : {});
      return new TableCell({
        width: { size: width, type: WidthType.DXA },
        margins: { top: 60, bottom: 60, left: 100, right: 100 },
        ...(isHeader && { shading: { type: ShadingType.CLEAR, fill: SHADE } }),
        children: [new Paragraph({ children: runs, alignment: alignments[align?.[at] ?? "left"] })],
      });
    });
    // The first row is repeated where the table goes on to a new page, and no row is torn between
    // two pages.
    return new TableRow({ tableHeader: isHeader, cantSplit: true, children: cells });
  });
  return new Table({
    rows,
    columnWidths: Array<number>(count).fill(width),
    width: { size: width * count, type: WidthType.DXA },
    borders: {
      top: border,
      bottom: border,
      left: border,
      right: border,
      insideHorizontal: border,
      insideVertical: border,
    },
  });
}

/** "- 5. May: start" holds a date, and no list within the list. */
function blocksOfItem(item: ListItem, markdown: string): ListItem["children"] {
  const [list, ...rest] = item.children;
  // A nested list that begins on a later line is a real one and stays.
  if (list?.type !== "list" || list.position?.start.line !== item.position?.start.line) return item.children;
  const [only, second] = list.children;
  const [first, ...others] = only?.children ?? [];
  // The tree holds no "5. " as text, so it is read from the source. Twelve characters are enough,
  // as Markdown allows nine digits before the sign and the space.
  const [number] = /^\d+[.)] /.exec(markdown.slice(list.position?.start.offset).slice(0, 12)) ?? [];
  // With a second entry it is a list after all, and without a number it is one of bullets.
  if (second || first?.type !== "paragraph" || !number) return item.children;
  // Puts "5. " back before the paragraph's text and keeps whatever else the item holds, in its
  // order.
  return [{ ...first, children: [{ type: "text", value: number }, ...first.children] }, ...others, ...rest];
}

/** Lays Markdown out as a Word document, with real headings, lists and tables. */
export function wordFromMarkdown(written: string): Promise<Uint8Array> {
  // Always the text that the nodes at hand were parsed from; blocksOfText exchanges it for the
  // time of its run.
  let markdown = withCellCode(written);
  /** Each numbered list counts by itself, from its own first number, and once more where it leaves some out. */
  const starts: { readonly start: number; readonly sign: string }[] = [];

  const spaced = { spacing: { after: 120 } };
  /** The tags around what comes next, with where that stands. */
  const around: { readonly name: string; readonly alignment: IParagraphOptions["alignment"] }[] = [];
  // Gives undefined outside of any placing tag, which adds nothing when spread into a paragraph's
  // options.
  const placed = () => {
    const alignment = around.at(-1)?.alignment;
    return alignment && { alignment };
  };

  function blocksOfText(text: string): (Paragraph | Table)[] {
    const outer = markdown;
    // Positions count from the start of the text that was parsed, so lists and lines within it
    // must be cut from this text and not from the outer one.
    markdown = text;
    // The arrow matters: handed over directly, blocksOf would get the index of the node as its
    // level and indent by it.
    const blocks = parseMarkdown(text).children.flatMap((node) => blocksOf(node));
    // Nodes after this one belong to the outer text again.
    markdown = outer;
    return blocks;
  }

  // A block of HTML may hold tags, text and Markdown. It is cut at the placing tags, and the
  // pieces between them are parsed as Markdown.
  function blocksOfHtml({ value, position }: Html): (Paragraph | Table)[] {
    if (value.startsWith("<!--")) return [];
    const [, side] = PAGE_BREAK.exec(value) ?? [];
    const isLine = /^<hr\b/i.test(value);
    if (side) {
      // Without its style the tag no longer asks for a page break, so the call below doesn't come
      // back here without end.
      const plain = value.replace(/\bstyle\s*=\s*(["'])[^]*?\1/i, "");
      const blocks = isLine ? [] : blocksOfHtml({ type: "html", value: plain, position });
      const pageBreak = new Paragraph({ children: [new PageBreak()] });
      return side === "after" ? [...blocks, pageBreak] : [pageBreak, ...blocks];
    }
    if (isLine) return blocksOfText("---");
    // HTML that doesn't begin with a placing tag is shown as it was typed, line by line. search
    // and matchAll leave no position behind in the shared global pattern, which test or exec
    // would.
    if (value.search(PLACING_TAG) !== 0) return [new Paragraph({ ...spaced, children: breaksOf(value, {}) })];
    const blocks: (Paragraph | Table)[] = [];
    // "from" is the end of the last tag read, and "marks" holds the heading signs for the text
    // behind it.
    let [from, marks] = [0, ""];
    const readTo = (end: number) => {
      const text = value.slice(from, end).replaceAll("&nbsp;", " ").trim();
      if (text) blocks.push(...blocksOfText(marks + text));
    };
    for (const { 0: tag, 1: slash, 2: given = "", 3: attributes = "", index } of value.matchAll(
      PLACING_TAG,
    )) {
      // Text before a tag must be laid out before the tag changes the placing.
      readTo(index);
      from = index + tag.length;
      const name = given.toLowerCase();
      // Text behind <h2> is parsed as "## " and the text, and so becomes a real heading.
      marks = !slash && /^h\d/.test(name) ? `${"#".repeat(Number(name[1]))} ` : "";
      // Looks through the rest of the source and not just this node, since with blank lines
      // between them the opening and the closing tag are two nodes. A tag that never ends is left
      // out, or it would place everything after it.
      const isClosed = markdown.toLowerCase().includes(`</${name}>`, (position?.start.offset ?? 0) + from);
      // A tag without a placing of its own, such as a <p> in a centred <div>, takes over the one
      // around it. It is still put on the stack so that its end tag finds it.
      if (!slash && isClosed)
        around.push({ name, alignment: placeOf(name, attributes) ?? around.at(-1)?.alignment });
      else if (slash && around.at(-1)?.name === name) around.pop();
    }
    // What stands behind the last tag, as in "<p>a</p> b".
    readTo(value.length);
    return blocks;
  }

  function listBlocks({ ordered, start, children, position }: List, level: number): (Paragraph | Table)[] {
    // Whether the list is written "3." or "3)" is read from the source, and both are written back
    // with their own sign.
    const [, sign = "."] = /^\d+([.)])/.exec(markdown.slice(position?.start.offset).slice(0, 12)) ?? [];
    // push returns the new length, so one less is the index of this list, by which its numbering
    // is named.
    let instance = ordered ? starts.push({ start: start ?? 1, sign }) - 1 : -1;
    return children.flatMap((item) => {
      const { checked } = item;
      const blocks = blocksOfItem(item, markdown);
      const number = ownNumber(item);
      // In 3, 4, 7, 8 the 7 opens a numbering that starts at 7, and the 8 goes on counting in it.
      if (number !== undefined) instance = starts.push({ start: number, sign }) - 1;
      // The name must be the same as in the numbering config below, or the item refers to a list
      // that isn't there.
      const reference = ordered ? `numbers-${instance}` : "bullets";
      const marker: IParagraphOptions = { numbering: { reference, level } };
      const isMarked = blocks[0]?.type === "paragraph" || blocks[0]?.type === "heading";
      // An item that is empty or begins with a table or code has no paragraph to bear the number,
      // so it gets an empty one.
      const before: (Paragraph | Table)[] = isMarked ? [] : [new Paragraph(marker)];
      return before.concat(
        blocks.flatMap((block, at) => {
          // Lists nested deeper than the last level stay on it, as no numbering is defined beyond.
          if (block.type === "list") return listBlocks(block, Math.min(level + 1, MAX_LEVEL));
          if (block.type !== "paragraph" && block.type !== "heading") return blocksOf(block, level + 1);
          const box = typeof checked === "boolean" && at === 0 ? [new TextRun(checked ? "☑ " : "☐ ")] : [];
          return new Paragraph({
            ...(at === 0 ? marker : { indent: { left: INDENT * (level + 2) } }),
            ...(block.type === "heading" && { heading: headingOf(block) }),
            children: [...box, ...runsOf(block.children)],
          });
        }),
      );
    });
  }

  function blocksOf(node: RootContent, level = 0): (Paragraph | Table)[] {
    // Level 0 has no indent. At level 1 it is 360 * 2 = 720, so a block within a top-level item
    // lines up with the item's text.
    const indent = level > 0 && { indent: { left: INDENT * (level + 1) } };
    if (node.type === "heading")
      return [new Paragraph({ ...placed(), heading: headingOf(node), children: runsOf(node.children) })];
    if (node.type === "paragraph")
      return [new Paragraph({ ...spaced, ...indent, ...placed(), children: runsOf(node.children) })];
    if (node.type === "list") return listBlocks(node, level);
    // Word joins tables that follow each other.
    if (node.type === "table") return [tableOf(node), new Paragraph({ spacing: { after: 0 } })];
    if (node.type === "code") {
      const shading = { type: ShadingType.CLEAR, fill: SHADE };
      // Sizes are in half points, so this is 9 points.
      const runs = breaksOf(node.value, { font: CODE_FONT, size: 18 });
      return [new Paragraph({ ...spaced, ...indent, shading, children: runs })];
    }
    // A quote is shown by its indent alone.
    if (node.type === "blockquote") return node.children.flatMap((child) => blocksOf(child, level + 1));
    if (node.type === "footnoteDefinition") {
      const [first, ...others] = node.children;
      const label = new TextRun({ text: `${node.label ?? node.identifier} `, superScript: true });
      const runs = first?.type === "paragraph" ? runsOf(first.children) : [];
      // If the note doesn't begin with a paragraph, the label stands by itself and the first block
      // follows with the rest.
      const rest = first?.type === "paragraph" ? others : node.children;
      return [
        new Paragraph({ ...spaced, ...indent, children: [label, ...runs] }),
        ...rest.flatMap((child) => blocksOf(child, level)),
      ];
    }
    if (node.type === "thematicBreak") {
      // The tree doesn't tell which signs drew the line, and only underscores are meant for
      // signing.
      const line = markdown.slice(node.position?.start.offset, node.position?.end.offset);
      // Where people sign, there may be two beside each other.
      if (/^_{5}/.test(line)) return [new Paragraph({ ...indent, text: line })];
      return [new Paragraph({ border: { bottom: { style: BorderStyle.SINGLE, size: 6, color: LINE } } })];
    }
    // Kinds not handled above, such as the definitions of links, leave nothing in the document.
    return node.type === "html" ? blocksOfHtml(node) : [];
  }

  const children = blocksOfText(markdown);
  // Builds the nine levels of one list. Word puts the count in the place of "%1" at level 0, so
  // "%1)" shows as "5)".
  const levels = (format: "bullet" | "decimal", start = 1, sign = ".") =>
    Array.from({ length: MAX_LEVEL + 1 }, (_, level) => ({
      level,
      format: format === "bullet" ? LevelFormat.BULLET : LevelFormat.DECIMAL,
      text: format === "bullet" ? "•" : `%${level + 1}${sign}`,
      start,
      style: { paragraph: { indent: { left: INDENT * (level + 2), hanging: INDENT } } },
    }));
  // The default size of 22 half points is 11 points. Each entry in "starts" gets a numbering of
  // its own, since lists that share one would go on counting from each other.
  const document = new Document({
    styles: { default: { document: { run: { font: TEXT_FONT, size: 22 } } } },
    numbering: {
      config: [
        { reference: "bullets", levels: levels("bullet") },
        ...starts.map(({ start, sign }, at) => ({
          reference: `numbers-${at}`,
          levels: levels("decimal", start, sign),
        })),
      ],
    },
    sections: [{ children }],
  });
  return Packer.toBuffer(document);
}
