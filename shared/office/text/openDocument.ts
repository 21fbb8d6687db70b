import { attributesOf, XmlScanner, type XmlTag } from "@corvane/client-sdk/documents/xml.ts";
import { htmlToText } from "./html.ts";
import { openParts } from "./parts.ts";

/** The markup that means the same on a web page, by the names that OpenDocument gives it. */
const ELEMENTS: Readonly<Record<string, string>> = {
  h: "h2",
  p: "p",
  list: "ul",
  "list-item": "li",
  "list-header": "li",
  table: "table",
  "table-row": "tr",
  "table-cell": "td",
};

/** What stands within a line, and what is to part it from that. */
const WITHIN: Readonly<Record<string, readonly [start: string, end: string]>> = {
  annotation: [" (Comment: ", ")"],
  "note-citation": [" (", ": "],
  "note-body": ["", ")"],
};

/** What was deleted while changes were tracked, and what no page shows. */
const UNSEEN = ["tracked-changes", "sequence-decls", "forms", "title", "desc", "page-number"];
const MAX_BLANKS = 100;

const tags = new XmlScanner(String.raw`[\w-]+`);

function markupOf({ name, kind, attributes }: XmlTag): string {
  const element = ELEMENTS[name];
  const [before, after] = WITHIN[name] ?? ["", ""];
  if (name === "s") {
    const count = Number(attributesOf({ attributes }).get("text:c") ?? 1);
    return "&nbsp;".repeat(Math.min(count, MAX_BLANKS) || 1);
  }
  if (name === "line-break") return "<br>";
  if (name === "tab") return " ";
  if (!element) return kind === "start" ? before : kind === "end" ? after : "";
  const span = attributesOf({ attributes }).get("table:number-columns-spanned");
  const start = /^\d+$/.test(span ?? "") ? `<${element} colspan="${span}">` : `<${element}>`;
  return `${kind === "end" ? "" : start}${kind === "start" ? "" : `</${element}>`}`;
}

function asPage(xml: string): string {
  let [page, slide, from, hidden] = ["", 0, 0, ""];
  for (let tag; (tag = tags.nextTag(xml, from)); from = tag.end) {
    const { name, kind, start } = tag;
    if (hidden) {
      if (kind === "end" && name === hidden) hidden = "";
      continue;
    }
    page += xml.slice(from, start);
    if (UNSEEN.includes(name)) hidden = kind === "start" ? name : "";
    else if (name === "page" && kind === "start") page += `<h2>Slide ${(slide += 1)}</h2>`;
    else page += markupOf(tag);
  }
  return page + xml.slice(from);
}

const bodies = new XmlScanner("body");
const edges = new XmlScanner("header|footer");

/** The text of an ".odt" or ".odp" file, with what stands at the edges of its pages. */
export function openDocumentText(bytes: Uint8Array): string {
  const read = openParts(bytes);
  const [body] = bodies.all(read("content.xml"));
  if (!body) throw new Error("DOCUMENT_UNREADABLE");
  const around = Array.from(edges.all(read("styles.xml")));
  const at = (wanted: string) => around.filter(({ name }) => name === wanted).map(({ content }) => content);
  return htmlToText(asPage([...at("header"), body.content, ...at("footer")].join("\n"))).trim();
}
