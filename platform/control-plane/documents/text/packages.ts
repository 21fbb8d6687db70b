import path from "node:path/posix";
import { inflateRawSync } from "node:zlib";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { attributeOf, decodeEntities, decodeText, elementsOf, htmlToText, textOfElements } from "./markup.ts";

/** The formats that are ZIP archives of XML, as Markdown. */

const MAX_EXPANDED_BYTES = 200 * 1024 * 1024;

function openPackage(bytes: Uint8Array) {
  const entries = new Map(openZip(bytes).map((entry) => [entry.name, entry]));
  let remaining = MAX_EXPANDED_BYTES;
  /** Empty for a part that is missing. */
  return (name: string): string => {
    const content = entries.get(name)?.readSync(remaining, inflateRawSync) ?? new Uint8Array();
    remaining -= content.length;
    return decodeText(content);
  };
}

type Package = ReturnType<typeof openPackage>;

/** The parts that a main part lists, in its order. */
function listedParts(read: Package, main: string, element: string) {
  const folder = path.dirname(main);
  const targets = new Map(
    elementsOf(read(`${folder}/_rels/${path.basename(main)}.rels`), "Relationship").map(({ tag }) => [
      attributeOf(tag, "Id"),
      path.resolve("/", folder, attributeOf(tag, "Target")).slice(1),
    ]),
  );
  return elementsOf(read(main), element).map(({ tag }) => ({
    name: attributeOf(tag, "name"),
    xml: read(targets.get(attributeOf(tag, "r:id")) ?? ""),
  }));
}

/** Paragraphs with their content, and where tables, rows and cells begin. */
const WORD_BLOCKS = /<\/w:tbl>|<(w:tbl|w:tr|w:tc)(?:\s[^<>]*)?>|<w:p(?:\s[^<>]*?)?(?:\/>|>(.*?)<\/w:p>)/gs;

function markdownTable(rows: readonly (readonly string[])[]): string {
  const [header = [], ...rest] = rows.map((cells) => cells.map((text) => text.replaceAll("|", "\\|")));
  const line = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;
  return [line(header), line(header.map(() => "---")), ...rest.map(line)].join("\n");
}

/** Writes the marker of each paragraph of a list. Numbers go on until the list, or one above it, does. */
function listMarkers(numbering: string) {
  const formats = new Map(
    elementsOf(numbering, "w:abstractNum").map(({ tag, content }) => [
      attributeOf(tag, "w:abstractNumId"),
      elementsOf(content, "w:lvl").map((level) => /<w:numFmt w:val="([^"]*)"/.exec(level.content)?.[1]),
    ]),
  );
  const lists = new Map(
    elementsOf(numbering, "w:num").map(({ tag, content }) => [
      attributeOf(tag, "w:numId"),
      {
        formats: formats.get(/<w:abstractNumId w:val="([^"]*)"/.exec(content)?.[1] ?? "") ?? [],
        counts: [] as number[],
      },
    ]),
  );
  return (paragraph: string): string => {
    const [, properties = ""] = /<w:numPr>(.*?)<\/w:numPr>/s.exec(paragraph) ?? [];
    const list = lists.get(/<w:numId w:val="([^"]*)"/.exec(properties)?.[1] ?? "");
    if (!list) return "";
    const level = Math.min(8, Number(/<w:ilvl w:val="(\d+)"/.exec(properties)?.[1] ?? 0));
    const count = (list.counts[level] ?? 0) + 1;
    list.counts.length = level;
    list.counts[level] = count;
    const format = list.formats[level];
    if (format === "none") return "";
    return `${"   ".repeat(level)}${format === undefined || format === "bullet" ? "-" : `${count}.`} `;
  };
}

export function readWordDocument(bytes: Uint8Array): string {
  const read = openPackage(bytes);
  // A style's id is localised, its name is not.
  const levels = new Map(
    elementsOf(read("word/styles.xml"), "w:style").map(({ tag, content }) => [
      attributeOf(tag, "w:styleId"),
      Number(/<w:name w:val="heading ([1-6])"/i.exec(content)?.[1] ?? 0),
    ]),
  );
  const markerOf = listMarkers(read("word/numbering.xml"));
  const paragraph = (content: string, isInTable: boolean) => {
    const level = levels.get(/<w:pStyle w:val="([^"]*)"/.exec(content)?.[1] ?? "") ?? 0;
    const text = textOfElements(content.replace(/<w:(?:tab|br)\/>/g, "<w:t> </w:t>"), "w:t");
    if (isInTable || text.trim() === "") return text;
    return level > 0 ? `${"#".repeat(level)} ${text}` : markerOf(content) + text;
  };
  const blocks: string[] = [];
  let rows: string[][] = [];
  /** A table in a table's cell is read as the cell's text. */
  let depth = 0;
  for (const [tag, name, content = ""] of read("word/document.xml").matchAll(WORD_BLOCKS)) {
    if (tag === "</w:tbl>") {
      depth -= 1;
      if (depth > 0) continue;
      blocks.push(markdownTable(rows));
      rows = [];
    } else if (name === "w:tbl") depth += 1;
    else if (depth === 0) blocks.push(paragraph(content, false));
    else if (name === "w:tr" && depth === 1) rows.push([]);
    else if (name === "w:tc" && depth === 1) rows.at(-1)?.push("");
    else if (name === undefined) {
      const row = rows.at(-1);
      const text = paragraph(content, true).trim();
      if (row && row.length > 0 && text !== "") row.push([row.pop(), text].filter(Boolean).join(" "));
    }
  }
  return blocks.join("\n\n");
}

export function readWorkbook(bytes: Uint8Array): string {
  const read = openPackage(bytes);
  const strings = elementsOf(read("xl/sharedStrings.xml"), "si").map(({ content }) =>
    textOfElements(content, "t"),
  );
  const rowText = (row: string) =>
    elementsOf(row, "c")
      .map(({ tag, content }) => {
        const value = textOfElements(content, "v");
        return attributeOf(tag, "t") === "s" ? strings[Number(value)] : value || textOfElements(content, "t");
      })
      .join(" | ");
  return listedParts(read, "xl/workbook.xml", "sheet")
    .map(({ name, xml }) =>
      [`# ${name}`, ...elementsOf(xml, "row").map(({ content }) => rowText(content))].join("\n"),
    )
    .join("\n\n");
}

export const readPresentation = (bytes: Uint8Array): string =>
  listedParts(openPackage(bytes), "ppt/presentation.xml", "p:sldId")
    .map(({ xml }) => {
      const lines = elementsOf(xml, "a:p").map(({ content }) => textOfElements(content, "a:t"));
      const [title, ...rest] = lines.filter(Boolean);
      return title === undefined ? "" : [`# ${title}`, ...(rest.length > 0 ? rest : [title])].join("\n");
    })
    .join("\n\n");

function outline(topic: unknown, depth: number): string[] {
  if (!isRecord(topic)) return [];
  const { title, children } = topic;
  const attached = isRecord(children) && Array.isArray(children["attached"]) ? children["attached"] : [];
  const marker = depth < 2 && attached.length > 0 ? "#".repeat(depth + 1) : `${"  ".repeat(depth)}-`;
  return [
    `${marker} ${isString(title) ? title : ""}`,
    ...attached.flatMap((child) => outline(child, depth + 1)),
  ];
}

export function readMindMap(bytes: Uint8Array): string {
  const read = openPackage(bytes);
  const json = read("content.json");
  const lines = json
    ? (JSON.parse(json) as { readonly rootTopic?: unknown }[]).flatMap(({ rootTopic }) =>
        outline(rootTopic, 0),
      )
    : elementsOf(read("content.xml"), "title").map(({ content }) => `- ${decodeEntities(content)}`);
  return lines.join("\n");
}

export function readBook(bytes: Uint8Array): string {
  const read = openPackage(bytes);
  const main = attributeOf(elementsOf(read("META-INF/container.xml"), "rootfile")[0]?.tag ?? "", "full-path");
  const description = read(main);
  const files = new Map(
    elementsOf(description, "item").map(({ tag }) => [attributeOf(tag, "id"), attributeOf(tag, "href")]),
  );
  return elementsOf(description, "itemref")
    .map(({ tag }) => decodeURIComponent(files.get(attributeOf(tag, "idref")) ?? ""))
    .map((file) => htmlToText(read(path.join(path.dirname(main), file))))
    .join("\n\n");
}
