import { formatNumber } from "@corvane/client-sdk/documents/numbering.ts";
import { raisedDigits } from "@corvane/client-sdk/text/raisedDigits.ts";
import { compile, type FormatCallback } from "html-to-text";
import { splitDeepMarkup } from "./deepMarkup.ts";

export interface HtmlTextOptions {
  /** Where the page is from. With it, addresses follow the text of links, and stand for pages within the page. */
  readonly baseUrl?: string;
  /** Elements to leave out, besides those that no reader sees. */
  readonly skipped?: readonly string[];
  /** Leaves out menus, but not the links that lead to a list's other pages. */
  readonly withoutMenus?: boolean;
  /** Tells what pictures say where they stand for words, as on every page of which it is known where it is from. */
  readonly hasPictures?: boolean;
}

const UNSEEN = "head title script style noscript template svg img canvas audio video datalist".split(" ");
const PARAGRAPHS = "p blockquote dl figure table fieldset details section article".split(" ");
const LINES = "dt dd figcaption caption legend summary option address hr".split(" ");

type Node = Parameters<FormatCallback>[0];

const STRUCK = ["s", "del", "strike", 'span[style*="line-through"]'];

const isStruck = ({ name = "", attribs }: Node): boolean =>
  /^(?:s|del|strike)$/.test(name) || /line-through/.test(attribs?.style ?? "");

const isWithinStruck = ({ parent }: Node): boolean =>
  parent ? isStruck(parent) || isWithinStruck(parent) : false;

const collapse = (text: string) => text.replace(/\s+/g, " ").trim();

/** Headings and code are recognised only at the start of a line. */
const startsLine = (text: string) => /^(?:#{1,6} |```)/.test(text);

const heading: FormatCallback = ({ name = "", children }, walk, builder) => {
  builder.openBlock({ leadingLineBreaks: 2 });
  walk(children, builder);
  builder.closeBlock({
    trailingLineBreaks: 2,
    blockTransform: (text) => text && `${"#".repeat(Number(name.slice(1)))} ${collapse(text)}`,
  });
};

const code: FormatCallback = ({ children }, walk, builder) => {
  builder.openBlock({ leadingLineBreaks: 2, isPre: true });
  walk(children, builder);
  builder.closeBlock({
    trailingLineBreaks: 2,
    blockTransform: (text) => text.trim() && `\`\`\`\n${text.replace(/^\n/, "").trimEnd()}\n\`\`\``,
  });
};

const raised: FormatCallback = ({ children }, walk, builder) => {
  builder.pushWordTransform(raisedDigits);
  walk(children, builder);
  builder.popWordTransform();
};

/** As in documents: a price or date that no longer holds would pass for one that does. */
const struck: FormatCallback = (element, walk, builder) => {
  const isShown = wordsOf(element).trim() !== "" && !isWithinStruck(element);
  if (isShown) builder.addInline("~~");
  walk(element.children, builder);
  if (isShown) builder.addInline("~~");
};

/** Its edges part it from a price or word beside it. */
const button: FormatCallback = ({ children }, walk, builder) => {
  builder.addInline(" ");
  walk(children, builder);
  builder.addInline(" ");
};

const PAGE_NUMBER = /^\s*[1-9]\d{0,2}\s*$/;
const PAGE_ADDRESS = /[/?&](?:page|paged|seite|start|offset)[/=-]?\d/i;

const wordsOf = ({ data, children }: Node): string => data ?? (children ?? []).map(wordsOf).join("");

/** Whether it leads to other pages of what is shown: without it, one page of a list would pass for all of it. */
const leadsOn = (element: Node): boolean =>
  /^(?:a|button)$/.test(element.name ?? "")
    ? /\b(?:next|prev)\b/i.test(element.attribs?.rel ?? "") ||
      PAGE_ADDRESS.test(element.attribs?.href ?? "") ||
      PAGE_NUMBER.test(wordsOf(element))
    : (element.children ?? []).some(leadsOn);

const menu: FormatCallback = (element, walk, builder) => {
  if (!leadsOn(element)) return;
  builder.openBlock({ leadingLineBreaks: 2 });
  walk(element.children, builder);
  builder.closeBlock({ trailingLineBreaks: 2 });
};

/** Menus and notices are often PDFs that are shown by the last two. */
const FRAMES = ["iframe", "frame", "embed", "object"];

/** People see another page there, such as a list of open positions: without a word, there would seem to be none. */
const frameFormat =
  (resolve: (address: string) => string): FormatCallback =>
  ({ name, attribs, children, parent }, walk, builder) => {
    // What stands within is only for browsers that can't show it, and often a link to it.
    if (name === "object") walk(children, builder);
    const { title = "", src = "", data = "", width, height, style = "", hidden, type = "" } = attribs ?? {};
    const isTwice = name === "embed" && parent?.name === "object" && parent.attribs.data;
    if (/^(?:audio|image|video)\/|flash/i.test(type) || isTwice) return;
    const address = resolve(src || data || attribs?.["data-src"] || "about:blank");
    const isSeen =
      hidden === undefined &&
      ![width, height].some((size) => /^[01](?:px)?$/.test(size ?? "")) &&
      !/(?:display:\s*none|visibility:\s*hidden)/i.test(style);
    if (!isSeen || !/^https?:/.test(address)) return;
    builder.openBlock({ leadingLineBreaks: 2 });
    builder.addInline(`[Another page is shown here, and isn't read: ${title} ${address}]`);
    builder.closeBlock({ trailingLineBreaks: 2 });
  };

const MAX_PICTURE_WORDS = 300;

/** More would be no table for people. */
const MAX_SPANNED_COLUMNS = 200;

const isCell = ({ type, name = "", data, children }: Node): boolean =>
  /^t[dh]$/.test(name) || (type === "tag" ? children.length > 0 : type === "text" && data?.trim() !== "");

/** Where the cells of a table begin: one that reaches over several columns or rows moves those beside it. */
function placeCells(table: Node): Map<Node, number> {
  const places = new Map<Node, number>();
  const spanOf = ({ attribs }: Node, name: "colspan" | "rowspan") =>
    Number.parseInt(attribs?.[name], 10) || 1;
  const sections = table.children.filter(({ name }) => /^t(?:head|body|foot)$/.test(name ?? ""));
  for (const part of [table, ...sections]) {
    /** By column: how many more rows a cell from above reaches into. */
    let above: number[] = [];
    for (const row of part.children.filter(({ name }) => name === "tr")) {
      const below = above.map((rows) => Math.max(0, rows - 1));
      let next = 0;
      for (const cell of row.children.filter(isCell)) {
        while (above[next]) next += 1;
        places.set(cell, next);
        const end = Math.min(next + spanOf(cell, "colspan"), MAX_SPANNED_COLUMNS);
        const rows = spanOf(cell, "rowspan") - 1;
        if (rows > 0) for (let at = next; at < end; at += 1) below[at] = rows;
        next = Math.max(next + 1, end);
      }
      above = below;
    }
  }
  return places;
}

/** Gives each cell its column. Those in which no cell begins are none: pages are laid out in grids of twelve. */
function columnFinder(): (row: Node) => (cell: Node) => number | undefined {
  const tables = new WeakMap<Node, ReadonlyMap<Node, number>>();
  return (row) => {
    const part = row.parent ?? row;
    const table = /^t(?:head|body|foot)$/.test(part.name ?? "") ? (part.parent ?? part) : part;
    let columns = tables.get(table);
    if (!columns) {
      const places = placeCells(table);
      const starts = [...new Set(places.values())].toSorted((one, other) => one - other);
      const numbers = new Map(starts.map((start, index) => [start, index]));
      columns = new Map(Array.from(places, ([cell, place]) => [cell, numbers.get(place) ?? 0]));
      tables.set(table, columns);
    }
    return (cell) => columns.get(cell);
  };
}

/** What pictures say, such as the tick of an offer that includes something, or each star of a rating. */
function pictureWords({ name, attribs, children }: Node): string {
  const parts = children ?? [];
  if (name === "img") return attribs.alt ?? "";
  if (name === "svg") {
    const [title, drawn] = ["title", "use"].map((wanted) => parts.find((part) => part.name === wanted));
    const { href, "xlink:href": oldHref } = drawn?.attribs ?? {};
    return (
      attribs["aria-label"] || (title && wordsOf(title)) || href || oldHref || attribs.class || "picture"
    );
  }
  // Fonts of pictures are used that way.
  const isSign = name === "i" || (name === "span" && !parts.some((part) => part.type === "tag"));
  return (
    (isSign && (attribs["aria-label"] || attribs.title || attribs.class)) ||
    parts.map(pictureWords).filter(Boolean).join(", ")
  );
}

const CROSS =
  /(?:^|[\s#_-])(?:x|x-?mark|times|cross|close|remove|ban|no|not included)(?:-(?:circle|square|o|lg|fill))*(?:\s|$)/i;

/** The cross before what an offer's list rules out, which would else pass for included. */
function leadingCross({ children }: Node): string {
  const first = (children ?? []).find(({ type, data }) => type === "tag" || data?.trim());
  if (first?.type !== "tag") return "";
  if (first.name !== "svg" && wordsOf(first).trim()) return leadingCross(first);
  const words = pictureWords(first).trim();
  return CROSS.test(words) ? `[${words.slice(0, MAX_PICTURE_WORDS)}] ` : "";
}

/** The cells of data stand in a line, those of a page's layout below each other. */
const rowFormat = (hasPictures: boolean): FormatCallback => {
  const findColumns = columnFinder();
  return (element, walk, builder) => {
    const cells: string[] = [];
    const columnOf = findColumns(element);
    const keepClose = () => builder.addLiteral("|"); // Else the margins within the cells would part the rows.
    builder.openBlock({ leadingLineBreaks: 1 });
    keepClose();
    for (const child of element.children) {
      builder.openBlock();
      walk([child], builder);
      builder.closeBlock({
        blockTransform(text) {
          const picture =
            hasPictures && !text.trim() && pictureWords(child).trim().slice(0, MAX_PICTURE_WORDS);
          if (text.trim() || /^t[dh]$/.test(child.name ?? ""))
            cells[columnOf(child) ?? cells.length] = picture ? `[${picture}]` : text.trim();
          return "";
        },
      });
    }
    keepClose();
    const isLayout = cells.some((text) => startsLine(text) || text.includes("\n\n")) || !cells.some(Boolean);
    builder.closeBlock({
      trailingLineBreaks: 1,
      blockTransform: () =>
        isLayout
          ? cells.filter(Boolean).join("\n\n")
          : Array.from(cells, (text: string | undefined) => collapse(text ?? ""))
              .join(" | ")
              .trimEnd(),
    });
  };
};

const NUMBER_FORMATS = new Map([
  ["a", "lowerLetter"],
  ["A", "upperLetter"],
  ["i", "lowerRoman"],
  ["I", "upperRoman"],
]);

function listFormats(hasPictures: boolean): Readonly<Record<"list" | "item", FormatCallback>> {
  const lists: { nextNumber?: number; readonly format?: string | undefined }[] = [];
  return {
    list({ name, attribs, children }, walk, builder) {
      const lineBreaks = lists.length > 0 ? 1 : 2;
      lists.push(
        name === "ol"
          ? {
              nextNumber: Number.parseInt(attribs?.start || "1", 10) || 0,
              format: NUMBER_FORMATS.get(attribs?.type),
            }
          : {},
      );
      builder.openBlock({ leadingLineBreaks: lineBreaks });
      walk(children, builder);
      builder.closeBlock({ trailingLineBreaks: lineBreaks });
      lists.pop();
    },
    item(element, walk, builder) {
      const { attribs, children } = element;
      const cross = hasPictures ? leadingCross(element) : "";
      const list = lists.at(-1);
      const ownNumber = Number.parseInt(attribs?.value, 10);
      if (list?.nextNumber !== undefined && Number.isFinite(ownNumber)) list.nextNumber = ownNumber;
      const marker =
        list?.nextNumber === undefined
          ? "-"
          : `${formatNumber(list.nextNumber++, list.format ?? "decimal")}.`;
      const indent = "  ".repeat(Math.max(0, lists.length - 1));
      builder.openBlock({ leadingLineBreaks: 1 });
      walk(children, builder);
      builder.closeBlock({
        trailingLineBreaks: 1,
        blockTransform: (text) => (!text || startsLine(text) ? text : `${indent}${marker} ${cross}${text}`),
      });
    },
  };
}

/** What a reader of the page sees. Headings, lists, code and rows are Markdown. */
export function htmlToText(
  html: string,
  { baseUrl, skipped = [], withoutMenus = false, hasPictures = baseUrl !== undefined }: HtmlTextOptions = {},
): string {
  const each = (selectors: readonly string[], format: string, options = {}) =>
    selectors.map((selector) => ({ selector, format, options }));
  const resolve = (address: string) => URL.parse(address, baseUrl)?.href ?? address;
  const hidden = [...UNSEEN, ...(baseUrl === undefined ? ["iframe"] : []), ...skipped];
  const menus = withoutMenus ? ["nav"] : [];
  const convert = compile({
    wordwrap: false,
    // What stands beside the body is shown as well.
    baseElements: { selectors: [] },
    limits: { maxInputLength: 0 },
    formatters: {
      heading,
      code,
      raised,
      struck,
      button,
      menu,
      frame: frameFormat(resolve),
      row: rowFormat(hasPictures),
      ...listFormats(hasPictures),
    },
    selectors: [
      ...each(PARAGRAPHS, "block", { leadingLineBreaks: 2, trailingLineBreaks: 2 }),
      ...each(LINES, "block", { leadingLineBreaks: 1, trailingLineBreaks: 1 }),
      ...each(["h1", "h2", "h3", "h4", "h5", "h6"], "heading"),
      ...each(["ul", "ol"], "list"),
      ...each(["li"], "item"),
      ...each(["pre"], "code"),
      ...each(["sup"], "raised"),
      ...each(STRUCK, "struck"),
      ...each(["button"], "button"),
      ...each(["tr"], "row"),
      ...each(
        ["a"],
        "anchor",
        baseUrl === undefined
          ? { ignoreHref: true }
          : { hideLinkHrefIfSameAsText: true, pathRewrite: resolve },
      ),
      ...each(baseUrl === undefined ? ["iframe"] : FRAMES, "frame"),
      ...each(hidden, "skip"),
      ...each(menus, "menu"),
    ],
  });
  return splitDeepMarkup(html, { hidden: [...hidden, ...menus] })
    .map((part) => convert(part))
    .filter(Boolean)
    .join("\n\n")
    .replaceAll("\u00A0", " ")
    .replace(/\n{3,}/g, "\n\n");
}
