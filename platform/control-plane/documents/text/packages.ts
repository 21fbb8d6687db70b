import path from "node:path/posix";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { htmlToText } from "@corvane/office/text/html.ts";
import { openParts } from "@corvane/office/text/parts.ts";
import { readSlides } from "@corvane/office/text/presentation.ts";
import { readWorkbook } from "@corvane/office/text/workbook.ts";
import { decodeHTML } from "entities";
import { attributeOf, decodeText, elementsOf } from "./markup.ts";

/** The formats that are ZIP archives of XML, as Markdown. */

/** Beyond this, cells that stand far apart are not worth the blanks between them. */
const MAX_GAP = 64;

/** Rows in which each value keeps its column. */
export function readWorkbookText(bytes: Uint8Array): string {
  const sheets: string[] = [];
  for (const { name, rows } of readWorkbook(bytes)) {
    const lines = [`# ${name}`];
    for (const { cells } of rows) {
      let [line, last] = ["", 1];
      for (const { column, text, formula = "" } of cells) {
        line += " | ".repeat(Math.min(MAX_GAP, column - last)) + (text || formula);
        last = column;
      }
      lines.push(line);
    }
    sheets.push(lines.join("\n"));
  }
  return sheets.join("\n\n");
}

export const readPresentation = (bytes: Uint8Array): string =>
  readSlides(bytes)
    .map(({ blocks: [title, ...rest], notes }) => {
      const texts = [...rest, ...notes];
      return title === undefined ? "" : [`# ${title}`, ...(texts.length > 0 ? texts : [title])].join("\n");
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
  const read = openParts(bytes);
  const json = read("content.json");
  const lines = json
    ? (JSON.parse(json) as { readonly rootTopic?: unknown }[]).flatMap(({ rootTopic }) =>
        outline(rootTopic, 0),
      )
    : elementsOf(read("content.xml"), "title").map(({ content }) => `- ${decodeHTML(content)}`);
  return lines.join("\n");
}

export function readBook(bytes: Uint8Array): string {
  const read = openParts(bytes, decodeText);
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
