import type { ContentBlock, ExtractedDocument, InlineRun, TableRow } from "../extraction/document.ts";
import { captureFailure } from "../failure.ts";
import type { EmbeddedImage } from "./images.ts";
import {
  CODE_FONT,
  MAX_LIST_LEVEL,
  PICTURE_NAMESPACE,
  writePackage,
  xml,
  type NumberedList,
  type Relationship,
} from "./package.ts";

/** A few cells with huge spans would otherwise grow into gigabytes. */
const MAX_BODY_LENGTH = 48 * 1024 * 1024;
const MAX_LIST_START = 2 ** 31 - 1;

const EMU_PER_PIXEL = 9525;
const MAX_IMAGE_WIDTH = 600;

const TABLE_PROPERTIES = `<w:tblPr><w:tblBorders>${["top", "left", "bottom", "right", "insideH", "insideV"]
  .map((side) => `<w:${side} w:val="single"/>`)
  .join("")}</w:tblBorders></w:tblPr>`;

/** The list around a block. */
interface Place {
  readonly depth: number;
  /** The list's number in the document. */
  readonly list?: number;
}

const OUTSIDE_LISTS: Place = { depth: 0 };

const runText = (text: string) =>
  text
    .split("\n")
    .map((line) => `<w:t xml:space="preserve">${xml(line)}</w:t>`)
    .join("<w:br/>");

function linkTarget(href: string | undefined): string | undefined {
  const url = href === undefined ? null : URL.parse(href);
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined;
}

class BodyWriter {
  readonly relationships: Relationship[] = [];
  readonly lists: NumberedList[] = [];
  readonly #images: ReadonlyMap<string, EmbeddedImage>;
  readonly #pieces: string[] = [];
  #length = 0;

  constructor(images: ReadonlyMap<string, EmbeddedImage>) {
    this.#images = images;
  }

  get xml(): string {
    return this.#pieces.join("");
  }

  blocks(blocks: readonly ContentBlock[], place: Place): void {
    for (const block of blocks) this.#block(block, place);
  }

  #write(piece: string): void {
    this.#length += piece.length;
    if (this.#length > MAX_BODY_LENGTH) throw captureFailure("sourceTooLarge");
    this.#pieces.push(piece);
  }

  #relate(relationship: Relationship): number {
    return this.relationships.push(relationship);
  }

  #block(block: ContentBlock, place: Place): void {
    switch (block.type) {
      case "heading": {
        const level = Math.min(6, Math.max(1, block.level));
        return this.#paragraph(`Heading${level}`, this.#runs(block.content), place);
      }
      case "paragraph":
        return this.#paragraph("Normal", this.#runs(block.content), place);
      case "code":
        return this.#paragraph("Code", this.#runs([{ text: block.text }]), place);
      case "quote":
        return this.blocks(block.blocks, place);
      case "list":
        return this.#list(block, place);
      case "table":
        return this.#table(block.rows);
      case "image":
        return this.#image(block);
      default:
        throw captureFailure("sourceContentEmpty");
    }
  }

  #paragraph(style: string, content: string, { depth, list }: Place): void {
    const level = Math.min(MAX_LIST_LEVEL, depth - 1);
    const numbering = list ? `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr>` : "";
    this.#write(`<w:p><w:pPr><w:pStyle w:val="${style}"/>${numbering}</w:pPr>${content}</w:p>`);
  }

  #runs(runs: readonly InlineRun[]): string {
    return runs
      .map(({ text, bold, italic, code, href }) => {
        const marks = `${bold ? "<w:b/>" : ""}${italic ? "<w:i/>" : ""}${code ? CODE_FONT : ""}`;
        const run = `<w:r><w:rPr>${marks}</w:rPr>${runText(text)}</w:r>`;
        const target = linkTarget(href);
        if (target === undefined) return run;
        return `<w:hyperlink r:id="r${this.#relate({ type: "hyperlink", target })}">${run}</w:hyperlink>`;
      })
      .join("");
  }

  #list({ ordered, start, items }: ContentBlock & { readonly type: "list" }, { depth }: Place): void {
    const first = Math.min(MAX_LIST_START, Math.max(1, Math.trunc(start) || 1));
    const list = this.lists.push({ ordered, level: Math.min(MAX_LIST_LEVEL, depth), start: first });
    for (const item of items) this.blocks(item, { depth: depth + 1, list });
  }

  #table(rows: readonly TableRow[]): void {
    /** By their column, the cells that reach into the next row. */
    let carried = new Map<number, { readonly span: number; readonly rows: number }>();
    let isOpen = false;
    for (const { cells } of rows) {
      // Word refuses a row without cells, and a table without rows.
      if (cells.length === 0 && carried.size === 0) continue;
      if (!isOpen) this.#write(`<w:tbl>${TABLE_PROPERTIES}`);
      isOpen = true;
      this.#write("<w:tr>");
      const next: typeof carried = new Map();
      let column = 0;
      const continueCell = (
        at: number,
        { span, rows: left }: { readonly span: number; readonly rows: number },
      ) => {
        carried.delete(at);
        this.#write(`<w:tc><w:tcPr><w:gridSpan w:val="${span}"/><w:vMerge/></w:tcPr><w:p/></w:tc>`);
        if (left > 1) next.set(at, { span, rows: left - 1 });
      };
      for (const { rowSpan, colSpan, blocks } of cells) {
        for (let above = carried.get(column); above; above = carried.get(column)) {
          continueCell(column, above);
          column += above.span;
        }
        const span = Math.max(1, colSpan);
        const merge = rowSpan > 1 ? '<w:vMerge w:val="restart"/>' : "";
        this.#write(`<w:tc><w:tcPr><w:gridSpan w:val="${span}"/>${merge}</w:tcPr>`);
        this.blocks(blocks, OUTSIDE_LISTS);
        this.#write("<w:p/></w:tc>");
        if (rowSpan > 1) next.set(column, { span, rows: rowSpan - 1 });
        column += span;
      }
      for (const [at, above] of carried) continueCell(at, above);
      this.#write("</w:tr>");
      carried = next;
    }
    if (isOpen) this.#write("</w:tbl>");
  }

  #image({ assetId, alt }: ContentBlock & { readonly type: "image" }): void {
    const image = this.#images.get(assetId);
    if (!image) return this.#write(`<w:p>${this.#runs([{ text: alt }])}</w:p>`);
    const target = `media/${assetId}.${image.extension}`;
    const id = this.#relate({ type: "image", target });
    const width = Math.min(MAX_IMAGE_WIDTH, image.width) * EMU_PER_PIXEL;
    const height = Math.round((width * image.height) / image.width);
    const size = `cx="${width}" cy="${height}"`;
    this.#write(
      [
        `<w:p><w:r><w:drawing><wp:inline><wp:extent ${size}/><wp:docPr id="${id}" name="${xml(alt || assetId)}"/>`,
        `<a:graphic><a:graphicData uri="${PICTURE_NAMESPACE}"><pic:pic>`,
        `<pic:nvPicPr><pic:cNvPr id="0" name="${assetId}"/><pic:cNvPicPr/></pic:nvPicPr>`,
        `<pic:blipFill><a:blip r:embed="r${id}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill>`,
        `<pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm>`,
        '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr>',
        "</pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>",
      ].join(""),
    );
  }
}

/** A Word document of the extracted page. The same content always gives the same bytes. */
export async function writeDocument(
  { blocks }: Pick<ExtractedDocument, "blocks">,
  images: ReadonlyMap<string, EmbeddedImage>,
): Promise<Uint8Array<ArrayBuffer>> {
  const body = new BodyWriter(images);
  body.blocks(blocks, OUTSIDE_LISTS);
  return writePackage(body, images);
}
