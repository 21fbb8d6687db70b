/*
 * Turns the HTML tree of a page's content into content blocks, and those blocks into plain text.
 * blocksFrom and elementBlocks call each other down the tree: an element with a block type of its
 * own becomes such a block, while a mere wrapper gives way to the blocks of its children. Headings
 * and paragraphs take their text from inline, which keeps marks and links. One assets array is
 * handed through the whole descent and filled on the way, and image ids depend on its length.
 */
import { raisedDigits } from "@corvane/client-sdk/text/raisedDigits.ts";
import type { ContentBlock, ImageAsset, InlineRun, TableRow } from "./document.ts";
import {
  attribute,
  elementsIn,
  findElement,
  isElement,
  isText,
  rawText,
  textOf,
  type HtmlElement,
  type HtmlNode,
  type HtmlParent,
} from "./tree.ts";

const MARKS = new Map<string, Partial<InlineRun>>([
  ["b", { bold: true }],
  ["strong", { bold: true }],
  ["i", { italic: true }],
  ["em", { italic: true }],
  ["code", { code: true }],
]);

/**
 * These become blocks of their own, so inline leaves them out, and a paragraph that holds one is
 * split into its children's blocks.
 */
const SEPARATE = new Set(["img", "table", "pre"]);

/** An absolute http or https address without credentials. */
export function safeUrl(value: string | undefined, base: string): string | undefined {
  const url = value === undefined ? null : URL.parse(value, base);
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined;
}

/**
 * Walks down with the marks gathered so far. Each level makes its own copy, so a mark ends with
 * its element: an i inside a b gives a run with both marks, and the text after the i is only bold
 * again.
 */
export function inline(element: HtmlElement, base: string): InlineRun[] {
  const runs: InlineRun[] = [];
  const visit = (node: HtmlNode, marks: Partial<InlineRun>, isOuterRaised = false) => {
    if (isText(node)) {
      // White space shrinks to one space but is not trimmed, because the space in "Hello " may be
      // all that parts it from the next run.
      const text = node.value.replace(/\s+/g, " ");
      runs.push({ text: isOuterRaised ? raisedDigits(text) : text, ...marks });
    }
    if (!isElement(node) || SEPARATE.has(node.tagName)) return;
    // Once inside a sup, all text below stays raised, also that of a link within it.
    const isRaised = isOuterRaised || node.tagName === "sup";
    if (node.tagName === "br") {
      runs.push({ text: "\n" });
      return;
    }
    let inner: Partial<InlineRun> = { ...marks, ...MARKS.get(node.tagName) };
    if (node.tagName === "a") {
      // The address of an outer link never reaches an inner one. Where the link's own address is
      // missing or refused, its text stays as a run without href.
      const { href: _outer, ...unlinked } = inner;
      const href = safeUrl(attribute(node, "href"), base);
      inner = href === undefined ? unlinked : { ...unlinked, href };
    }
    for (const child of node.childNodes) visit(child, inner, isRaised);
  };
  for (const child of element.childNodes) visit(child, {});
  return runs;
}

/** A span as the HTML table model reads it. */
function spanOf(cell: HtmlElement, name: "rowspan" | "colspan", least: number, most: number): number {
  const [, digits] = /^[\t\n\f\r ]*\+?(\d+)/.exec(attribute(cell, name) ?? "") ?? [];
  // Too large a number is cut, so a colspan of 9999 becomes 1000. One below the least falls back
  // to 1: a colspan of 0 becomes 1, but a rowspan of 0 stays, as HTML lets it reach to the end of
  // the section.
  const span = digits === undefined ? 1 : Math.min(Number(digits), most);
  return span < least ? 1 : span;
}

/** A table shows its head first and its foot last, wherever they stand. */
function rowsOf(table: HtmlElement): HtmlElement[] {
  // The index is the sort key, and -1 drops captions and column groups. Sorting is stable, so
  // several bodies keep their order. The parser wraps bare rows in a tbody, so they are found too.
  const placeOf = ({ tagName }: HtmlElement) => ["thead", "tbody", "tfoot"].indexOf(tagName);
  return table.childNodes
    .filter(isElement)
    .filter((child) => placeOf(child) >= 0)
    .toSorted((one, other) => placeOf(one) - placeOf(other))
    .flatMap(({ childNodes }) => childNodes.filter(isElement))
    .filter(({ tagName }) => tagName === "tr");
}

function imageSource(image: HtmlElement): string | undefined {
  // Pages that load images late often keep a placeholder in src, so the data attributes are asked
  // first. Empty values are passed over.
  const named = ["data-src", "data-original", "src"].map((name) => attribute(image, name)).find(Boolean);
  if (named) return named;
  // The first candidate is enough: "/b.png 1x, /c.png 2x" gives "/b.png".
  const [first = ""] = (attribute(image, "srcset") ?? "").split(",", 1);
  return first.trim().split(/\s/, 1)[0] || undefined;
}

/** The children's blocks in order. Images join the assets. */
export function blocksFrom(parent: HtmlParent, assets: ImageAsset[], base: string): ContentBlock[] {
  return parent.childNodes.flatMap((node) => {
    if (isElement(node)) return elementBlocks(node, assets, base);
    const text = isText(node) ? node.value.trim() : "";
    return text ? [{ type: "paragraph", content: [{ text }] }] : [];
  });
}

/**
 * A tag without a case, or a paragraph that is not returned as one, leaves the switch and
 * dissolves into its children's blocks.
 */
function elementBlocks(element: HtmlElement, assets: ImageAsset[], base: string): ContentBlock[] {
  const { tagName } = element;
  switch (tagName) {
    case "h1":
    case "h2":
    case "h3":
    case "h4":
    case "h5":
    case "h6":
      return [{ type: "heading", level: Number(tagName[1]), content: inline(element, base) }];
    case "pre": {
      // The language stands in the class of the code element within: "x language-sql" gives "sql".
      // Without one, the block has no language property at all.
      const code = findElement(element, (each) => each.tagName === "code");
      const [, language] = /(?:^|\s)language-([\w+-]+)/.exec((code && attribute(code, "class")) ?? "") ?? [];
      return [{ type: "code", text: rawText(element), ...(language && { language }) }];
    }
    case "table": {
      const rows = rowsOf(element).map((row): TableRow => {
        // Only direct children count, so the cells of a nested table stay in the block that
        // blocksFrom makes of it.
        const cells = row.childNodes.filter(isElement).filter((cell) => /^t[dh]$/.test(cell.tagName));
        return {
          cells: cells.map((cell) => ({
            header: cell.tagName === "th",
            rowSpan: spanOf(cell, "rowspan", 0, 65_534),
            colSpan: spanOf(cell, "colspan", 1, 1000),
            blocks: blocksFrom(cell, assets, base),
          })),
        };
      });
      return [{ type: "table", rows }];
    }
    case "ul":
    case "ol": {
      const start = Number(attribute(element, "start") ?? 1);
      const items = element.childNodes
        .filter(isElement)
        .filter((item) => item.tagName === "li")
        .map((item) => blocksFrom(item, assets, base));
      return [{ type: "list", ordered: tagName === "ol", start, items }];
    }
    case "blockquote":
      return [{ type: "quote", blocks: blocksFrom(element, assets, base) }];
    case "img": {
      const url = safeUrl(imageSource(element), base);
      if (url === undefined) return [];
      // The id is taken before the push, so the first image is "image-1". An image without a
      // usable address has already returned and uses up no number.
      const assetId = `image-${assets.length + 1}`;
      assets.push({ id: assetId, url });
      return [{ type: "image", assetId, alt: attribute(element, "alt") ?? "" }];
    }
    case "p":
      if (!elementsIn(element).some((each) => SEPARATE.has(each.tagName)))
        return textOf(element) ? [{ type: "paragraph", content: inline(element, base) }] : [];
  }
  return blocksFrom(element, assets, base);
}

/**
 * Blocks without text, such as an image with an empty alt, leave no blank line.
 */
const joined = (texts: readonly string[], separator = "\n") => texts.filter(Boolean).join(separator);

export const plainText = (blocks: readonly ContentBlock[]): string =>
  joined(
    blocks.map((block) => {
      switch (block.type) {
        case "heading":
        case "paragraph":
          return block.content.map(({ text }) => text).join("");
        case "code":
          return block.text;
        case "table":
          // Cells are joined without dropping empty ones, so each column keeps its place between
          // the tabs.
          return block.rows
            .map(({ cells }) => cells.map((cell) => plainText(cell.blocks)).join("\t"))
            .join("\n");
        case "list":
          return block.items.map(plainText).join("\n");
        case "quote":
          return plainText(block.blocks);
        case "image":
          return block.alt;
      }
    }),
  );
