import { listMarkers } from "@corvane/client-sdk/documents/numbering.ts";
import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import {
  diagramBlocks,
  noteMark,
  readBlocks,
  type Paragraph,
  type WriteMerged,
  type WriteParagraph,
} from "./blocks.ts";
import { addressesOf, linkNote, openParts, relationshipsOf, type ReadPart } from "./parts.ts";

const BODY = "word/document.xml";
const NOTE_KINDS = ["footnote", "endnote", "comment"];

const scan = {
  styles: new XmlScanner("style"),
  name: new XmlScanner("name"),
  base: new XmlScanner("basedOn"),
  list: new XmlScanner("numId"),
  level: new XmlScanner("ilvl"),
};

interface Style {
  readonly heading: number;
  readonly base: string | undefined;
  readonly list: string | undefined;
  readonly level: number | undefined;
}

function stylesOf(xml: string): ReadonlyMap<string | undefined, Style> {
  return new Map(
    Array.from(scan.styles.all(xml), (element) => {
      const valueOf = (scanner: XmlScanner) => attributesOf(scanner.first(element.content)).get("w:val");
      const level = valueOf(scan.level);
      return [
        attributesOf(element).get("w:styleId"),
        {
          // A style's id is localised, its name is not.
          heading: Number(/^heading ([1-6])$/i.exec(valueOf(scan.name) ?? "")?.[1] ?? 0),
          base: valueOf(scan.base),
          list: valueOf(scan.list),
          level: level === undefined ? undefined : Number(level),
        },
      ];
    }),
  );
}

/** Gives the number or bullet of each paragraph, its level in its list, and that of a heading. */
export function paragraphMarks(stylesXml: string, numbering: string) {
  const styles = stylesOf(stylesXml);
  const markerOf = listMarkers(numbering);
  const inherited = <Key extends "list" | "level">(
    id: string | undefined,
    key: Key,
  ): Style[Key] | undefined => {
    let style = styles.get(id);
    for (let depth = 0; style && depth < 10; depth += 1) {
      if (style[key] !== undefined) return style[key];
      style = styles.get(style.base);
    }
    return undefined;
  };
  return ({ style, list, level }: Pick<Paragraph, "style" | "list" | "level">) => {
    const listId = list ?? inherited(style, "list");
    const depth = level ?? inherited(style, "level") ?? 0;
    return {
      marker: listId === undefined ? "" : markerOf(listId, depth),
      depth,
      heading: styles.get(style)?.heading ?? 0,
    };
  };
}

const hyperlinks = new XmlScanner("hyperlink");
const paragraphs = new XmlScanner("p");
const changes = new XmlScanner("ins|del|moveTo|moveFrom");
const CHANGES = new Map([
  ["ins", "added"],
  ["del", "deleted"],
  ["moveTo", "moved here"],
  ["moveFrom", "moved away"],
]);

const MAX_NAME_LENGTH = 200;
/** LibreOffice also marks places where nothing stands. */
const CHANGED = `\\[(?:${[...CHANGES.values()].join("|")})(?: by [^\\]:]{0,${MAX_NAME_LENGTH}})?: `;
const [ANY_CHANGE, EMPTY_CHANGES] = [new RegExp(CHANGED), new RegExp(`${CHANGED}\\]`, "g")];

/** Without the signs by which a change is found: "Doe, John [Legal]" would hide his. */
const plainName = (author: string) =>
  previewText(author.replaceAll("[", "(").replaceAll("]", ")").replaceAll(":", ","), MAX_NAME_LENGTH);

const asRun = (text: string) => `<w:r><w:t>${escapeHtml(text)}</w:t></w:r>`;
const END_OF_CHANGE = asRun("]");

/** Puts "[deleted by Bob: 30]" in place of what is marked as such, or nothing where no text has changed. */
function withChanges(xml: string): string {
  const pieces: string[] = [];
  let [from, last] = [0, ""];
  for (let tag; (tag = changes.nextTag(xml, from)); from = tag.end) {
    if (tag.start > from) pieces.push(xml.slice(from, tag.start));
    if (tag.kind === "end") pieces.push(END_OF_CHANGE);
    if (tag.kind !== "start") continue;
    const author = attributesOf(tag).get("w:author");
    const start = asRun(`[${CHANGES.get(tag.name)}${author ? ` by ${plainName(author)}` : ""}: `);
    // One change is stored in pieces.
    if (start === last && pieces.at(-1) === END_OF_CHANGE) pieces.pop();
    else pieces.push(start);
    last = start;
  }
  pieces.push(xml.slice(from));
  return last && pieces.join("").replace(/(<\/?(?:\w+:)?)delText(?=[\s>])/g, "$1t");
}

/** The paragraphs that were changed while changes are tracked, with what was there before. */
function trackedChanges(xml: string): string[] {
  const found = Array.from(paragraphs.all(xml), ({ content }) => withChanges(content)).filter(Boolean);
  const texts = found
    .flatMap((content) => readBlocks(`<w:p>${content}</w:p>`))
    // On one line, since a search shows only the line on which it finds what was deleted.
    .map((text) => text.replace(EMPTY_CHANGES, "").replace(/\s*\n\s*/g, " "))
    .filter((text) => ANY_CHANGE.test(text));
  return texts.length > 0 ? ["Tracked changes, which the text above has as accepted:", ...texts] : [];
}

/** Office 365 names the body, and what belongs to it, also as in "word/document2.xml". */
function readBody(read: ReadPart): { readonly name: string; readonly xml: string } {
  const xml = read(BODY);
  if (xml) return { name: BODY, xml };
  const name = relationshipsOf(read, "").find(({ type }) => type === "officeDocument")?.target ?? BODY;
  return { name, xml: read(name) };
}

function noteReader(read: ReadPart, part: string) {
  const related = relationshipsOf(read, part);
  const readRelated = (kind: string) =>
    read(`word/${kind}.xml`) || read(related.find(({ type }) => type === kind)?.target ?? "");
  const notesOf = (kind: string) =>
    Array.from(new XmlScanner(kind).all(readRelated(`${kind}s`)), (element) => {
      const attributes = attributesOf(element);
      const author = attributes.get("w:author");
      const text = readBlocks(element.content).join(" ");
      return { id: attributes.get("w:id"), text: text && `${author ? `${author}: ` : ""}${text}` };
    }).filter(({ text }) => text);
  return { related, readRelated, notesOf };
}

/** What is noted beside the text of a ".docx" file, each with its author. */
export function wordComments(bytes: Uint8Array): string[] {
  const read = openParts(bytes);
  return noteReader(read, readBody(read).name)
    .notesOf("comment")
    .map(({ text }) => text);
}

/**
 * The text of a ".docx" file as Markdown, with the numbers, notes and comments that its readers see, and for those who
 * may be asked about more than its text, with its tracked changes and what its links open.
 */
export function readWordDocument(bytes: Uint8Array, isReviewed = false, writeMerged?: WriteMerged): string {
  const read = openParts(bytes);
  const { name, xml: main } = readBody(read);
  const { related, readRelated, notesOf } = noteReader(read, name);
  const marksOf = paragraphMarks(readRelated("styles"), readRelated("numbering"));
  const write: WriteParagraph = ({ text, indent, ...look }, isInTable) => {
    const { marker, depth, heading } = marksOf(look);
    if (!text && (marker === "-" || !isInTable)) return "";
    const marked = [marker, text].filter(Boolean).join(" ");
    if (isInTable) return marked;
    if (heading > 0) return `${"#".repeat(heading)} ${marked.replace(/\s+/g, " ")}`;
    return (marker ? "   ".repeat(depth) : indent) + marked;
  };
  const margin = (kind: string) => [
    ...new Set(related.filter(({ type }) => type === kind).flatMap(({ target }) => readBlocks(read(target)))),
  ];
  const notes = NOTE_KINDS.flatMap((kind) =>
    notesOf(kind).map(({ id, text }) => `${noteMark(kind, id)}: ${text}`),
  );
  const body = [...readBlocks(main, write, writeMerged), ...diagramBlocks(read, related)];
  const addresses = isReviewed ? addressesOf(read, name) : new Map<string, string>();
  const links = Array.from(addresses.size > 0 ? hyperlinks.all(main) : [], (link) =>
    linkNote(
      readBlocks(`<w:p>${link.content}</w:p>`).join(" "),
      addresses.get(attributesOf(link).get("r:id")),
    ),
  ).flat();
  const changed = isReviewed ? trackedChanges(main) : [];
  return [...margin("header"), ...body, ...notes, ...margin("footer"), links.join("\n"), ...changed]
    .filter(Boolean)
    .join("\n\n");
}
