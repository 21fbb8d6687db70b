/*
 * Turns the main text of a Word file into one static HTML page. The XML is cut down to its body,
 * read into a tree of paragraphs, tables, rows and cells, and rendered from that tree by
 * recursion. The tree holds offsets instead of text, so `readBlocks` and `render` must be given
 * the same body string. Broken nesting or an exceeded limit throws, and the exported function
 * turns that into undefined, never into half a page.
 */
import { escapeHtml } from "../text/html.ts";
import { readLocalDocxDocumentXml } from "./officePackage.ts";
import { officeXmlText } from "./officeText.ts";
import { attributesOf, XmlScanner } from "./xml.ts";

const MAX_CONTENT_BLOCKS = 20_000;
/**
 * A table inside a cell takes three levels (table, row, cell), so 21 nested tables fit. The limit
 * also bounds the recursion in `render`.
 */
const MAX_CONTENT_DEPTH = 64;
/** In Word. */
const MAX_COLUMNS = 63;
const MAX_CONTENT_HTML_BYTES = 16 * 1024 * 1024;
const STRUCTURE_INVALID = "DOCX_CONTENT_STRUCTURE_INVALID";

/**
 * Nothing may be loaded or run; inline styles are allowed because the page carries its own style
 * element.
 */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'";
const STYLE = `:root{color-scheme:light dark}
body{margin:0;padding:1em;color:CanvasText;background:Canvas;font:13px/1.65 system-ui,"PingFang SC","Microsoft YaHei",sans-serif;overflow-wrap:anywhere}
p{margin:0 0 1em;white-space:pre-wrap}
table{width:100%;margin:0 0 1em;border-collapse:collapse}
td{padding:.5em;border:1px solid GrayText;vertical-align:top}
td>p:last-child{margin-bottom:0}`;

/**
 * `start` and `end` enclose the content between the element's tags, as offsets into the body.
 */
interface Block {
  readonly kind: string;
  readonly start: number;
  end: number;
  readonly children: Block[];
}

const bodies = new XmlScanner("body");
const blocks = new XmlScanner("p|tbl|tr|tc");
const gaps = new XmlScanner("gridBefore");
const spans = new XmlScanner("gridSpan");
const ELEMENTS: Readonly<Record<string, string>> = { tbl: "table", tr: "tr", tc: "td" };

/** Text boxes nest paragraphs and tables inside a paragraph. */
const childKinds = (parent: string | undefined) =>
  parent === "tbl" ? ["tr"] : parent === "tr" ? ["tc"] : ["p", "tbl"];

/**
 * Takes what lies between the first opening and the last closing tag. Without both the result is
 * empty, and the conversion gives undefined.
 */
function bodyOf(xml: string): string {
  let [start, end] = [-1, -1];
  for (let tag = bodies.nextTag(xml, 0); tag; tag = bodies.nextTag(xml, tag.end)) {
    if (tag.kind === "start" && start < 0) start = tag.end;
    if (tag.kind === "end") end = tag.start;
  }
  return start < 0 || end < 0 ? "" : xml.slice(start, end);
}

function readBlocks(body: string): Block[] {
  const top: Block[] = [];
  const open: Block[] = [];
  let count = 0;
  for (let tag = blocks.nextTag(body, 0); tag; tag = blocks.nextTag(body, tag.end)) {
    const parent = open.at(-1);
    if (tag.kind === "end") {
      // With nothing open, `parent` is undefined, so a stray closing tag fails here too.
      if (parent?.kind !== tag.name) throw new Error(STRUCTURE_INVALID);
      parent.end = tag.start;
      open.pop();
      continue;
    }
    count += 1;
    if (count > MAX_CONTENT_BLOCKS || open.length >= MAX_CONTENT_DEPTH)
      throw new Error("DOCX_CONTENT_TOO_LARGE");
    if (!childKinds(parent?.kind).includes(tag.name)) throw new Error(STRUCTURE_INVALID);
    // `end` equals `start` until the closing tag is read, so a self-closing element, which is
    // never pushed to `open`, stays empty.
    const block = { kind: tag.name, start: tag.end, end: tag.end, children: [] };
    (parent?.children ?? top).push(block);
    if (tag.kind === "start") open.push(block);
  }
  if (open.length > 0) throw new Error(STRUCTURE_INVALID);
  return top;
}

function render({ kind, start, end, children }: Block, body: string): string {
  // The slice includes any text box within the paragraph, so its children are not rendered again.
  // The line break keeps an empty paragraph visible.
  if (kind === "p") return `<p>${escapeHtml(officeXmlText(body.slice(start, end))) || "<br>"}</p>`;
  // What follows a merged cell stands below its own heading.
  const properties = kind === "tbl" ? "" : body.slice(start, children[0]?.start ?? end);
  // Looking only ahead of the first child keeps the span of a nested table's cell from being taken
  // for this one's. A missing value becomes NaN, which fails the comparison below.
  const width = Number(attributesOf((kind === "tr" ? gaps : spans).first(properties)).get("w:val"));
  const span = width > 0 ? ` colspan="${Math.min(width, MAX_COLUMNS)}"` : "";
  // A row that skips two columns begins with an empty cell of colspan 2, while a cell carries its
  // span itself.
  const [own, gap] = kind === "tr" ? ["", span && `<td${span}></td>`] : [span, ""];
  const content = children.map((child) => render(child, body)).join("");
  return `<${ELEMENTS[kind]}${own}>${gap}${content}</${ELEMENTS[kind]}>`;
}

/** A Word document's text and tables as a page without scripts, pictures or styles of its own. Never fails. */
export async function convertLocalDocxDocumentToHtml({
  bytes,
  name,
}: {
  readonly bytes: Uint8Array;
  readonly name: string;
}): Promise<string | undefined> {
  try {
    const xml = await readLocalDocxDocumentXml(bytes);
    if (xml === undefined || /<!(?:DOCTYPE|ENTITY)/i.test(xml)) return undefined;
    const body = bodyOf(xml);
    const content = readBlocks(body)
      .map((block) => render(block, body))
      .join("");
    // Counts UTF-8 bytes, as a Chinese character has length 1 but takes three bytes.
    if (content === "" || new TextEncoder().encode(content).length > MAX_CONTENT_HTML_BYTES) return undefined;
    return `<!doctype html><html><head><meta charset="utf-8"><meta name="color-scheme" content="light dark"><meta http-equiv="Content-Security-Policy" content="${POLICY}"><title>${escapeHtml(name)}</title><style>${STYLE}</style></head><body>${content}</body></html>`;
  } catch {
    return undefined;
  }
}
