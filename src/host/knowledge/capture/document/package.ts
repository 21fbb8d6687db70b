import { deflateRawSync } from "node:zlib";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import type { EmbeddedImage } from "./images.ts";

/** The parts of a Word document around its body (ECMA-376, transitional). */

const FORMATS = "http://schemas.openxmlformats.org";
const WORD_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml";
const RELATIONS = `${FORMATS}/officeDocument/2006/relationships`;
export const WORD_NAMESPACE = `${FORMATS}/wordprocessingml/2006/main`;
export const PICTURE_NAMESPACE = `${FORMATS}/drawingml/2006/picture`;
const LEVELS = Array.from({ length: 9 }, (_, level) => level);

export const MAX_LIST_LEVEL = 8;

// XML 1.0 has no place for these, however they are written.
// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu;

export const xml = (text: string): string => escapeHtml(text.replace(FORBIDDEN, ""));

export interface Relationship {
  readonly type: "hyperlink" | "image" | "styles" | "numbering";
  readonly target: string;
}

/** One list of the document, whose items are counted for themselves. */
export interface NumberedList {
  readonly ordered: boolean;
  readonly level: number;
  readonly start: number;
}

const contentTypes = () => {
  const defaults = {
    rels: "application/vnd.openxmlformats-package.relationships+xml",
    xml: "application/xml",
    png: "image/png",
    jpeg: "image/jpeg",
  };
  const overrides = { document: "document.main", styles: "styles", numbering: "numbering" };
  return [
    `<Types xmlns="${FORMATS}/package/2006/content-types">`,
    ...Object.entries(defaults).map(
      ([extension, type]) => `<Default Extension="${extension}" ContentType="${type}"/>`,
    ),
    ...Object.entries(overrides).map(
      ([part, type]) => `<Override PartName="/word/${part}.xml" ContentType="${WORD_TYPE}.${type}+xml"/>`,
    ),
    "</Types>",
  ].join("");
};

const relationships = (elements: readonly string[]) =>
  `<Relationships xmlns="${FORMATS}/package/2006/relationships">${elements.join("")}</Relationships>`;

const documentRelationships = (related: readonly Relationship[]) =>
  relationships(
    related.map(({ type, target }, index) => {
      const mode = type === "hyperlink" ? ' TargetMode="External"' : "";
      return `<Relationship Id="r${index + 1}" Type="${RELATIONS}/${type}" Target="${xml(target)}"${mode}/>`;
    }),
  );

const styles = () => {
  const headings = LEVELS.slice(1, 7).map(
    (level) =>
      `<w:style w:type="paragraph" w:styleId="Heading${level}"><w:name w:val="heading ${level}"/>` +
      `<w:pPr><w:outlineLvl w:val="${level - 1}"/></w:pPr><w:rPr><w:b/></w:rPr></w:style>`,
  );
  return [
    `<w:styles xmlns:w="${WORD_NAMESPACE}">`,
    '<w:style w:type="paragraph" w:styleId="Normal"><w:name w:val="Normal"/></w:style>',
    `<w:style w:type="paragraph" w:styleId="Code"><w:rPr>${CODE_FONT}</w:rPr></w:style>`,
    ...headings,
    "</w:styles>",
  ].join("");
};

export const CODE_FONT = '<w:rFonts w:ascii="Courier New" w:hAnsi="Courier New"/>';

const numbering = (lists: readonly NumberedList[]) => {
  const abstract = (id: number, format: string, textOf: (level: number) => string) => {
    const levels = LEVELS.map(
      (level) =>
        `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>` +
        `<w:lvlText w:val="${textOf(level)}"/></w:lvl>`,
    );
    return `<w:abstractNum w:abstractNumId="${id}">${levels.join("")}</w:abstractNum>`;
  };
  const instances = lists.map(
    ({ ordered, level, start }, index) =>
      `<w:num w:numId="${index + 1}"><w:abstractNumId w:val="${ordered ? 1 : 0}"/>` +
      `<w:lvlOverride w:ilvl="${level}"><w:startOverride w:val="${start}"/></w:lvlOverride></w:num>`,
  );
  return [
    `<w:numbering xmlns:w="${WORD_NAMESPACE}">`,
    abstract(0, "bullet", () => "•"),
    abstract(1, "decimal", (level) => `%${level + 1}.`),
    ...instances,
    "</w:numbering>",
  ].join("");
};

export interface WordBody {
  readonly xml: string;
  readonly relationships: readonly Relationship[];
  readonly lists: readonly NumberedList[];
}

export function writePackage(
  body: WordBody,
  images: ReadonlyMap<string, EmbeddedImage>,
): Promise<Uint8Array<ArrayBuffer>> {
  const related: Relationship[] = [
    ...body.relationships,
    { type: "styles", target: "styles.xml" },
    { type: "numbering", target: "numbering.xml" },
  ];
  const document = [
    `<w:document xmlns:w="${WORD_NAMESPACE}" xmlns:r="${RELATIONS}"`,
    ` xmlns:wp="${FORMATS}/drawingml/2006/wordprocessingDrawing" xmlns:a="${FORMATS}/drawingml/2006/main"`,
    ` xmlns:pic="${PICTURE_NAMESPACE}"><w:body>`,
    body.xml,
    "<w:sectPr/></w:body></w:document>",
  ];
  const start = `<Relationship Id="document" Type="${RELATIONS}/officeDocument" Target="word/document.xml"/>`;
  const parts = [
    { name: "[Content_Types].xml", content: contentTypes() },
    { name: "_rels/.rels", content: relationships([start]) },
    { name: "word/document.xml", content: document.join("") },
    { name: "word/_rels/document.xml.rels", content: documentRelationships(related) },
    { name: "word/styles.xml", content: styles() },
    { name: "word/numbering.xml", content: numbering(body.lists) },
    ...images
      .entries()
      .map(([id, { extension, bytes }]) => ({ name: `word/media/${id}.${extension}`, content: bytes })),
  ];
  return writeZip(parts, deflateRawSync);
}
