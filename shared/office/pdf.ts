/** Reads and draws PDF files. It keeps the thread busy, so it runs only in threads of its own. */
import { fileURLToPath } from "node:url";
import { withLikelySigns } from "@corvane/client-sdk/documents/symbolFonts.ts";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { withoutRadicals } from "@corvane/client-sdk/text/radicals.ts";
import {
  AnnotationType,
  getDocument,
  type PDFDocumentProxy,
  type PDFPageProxy,
} from "pdfjs-dist/legacy/build/pdf.mjs";
import { endOf, pageText, type PlacedText } from "./text/pageLines.ts";
import { linkNote } from "./text/parts.ts";

const MAX_TEXT_LENGTH = 10_000_000;
const MAX_LAYOUT_PAGES = 5000;
const MAX_LAYOUT_TEXTS = 50_000;
const IMAGE_EDGE_PIXELS = 1600;

export interface PageLayout {
  readonly width: number;
  readonly height: number;
  readonly texts: readonly PlacedText[];
}

interface CanvasFactory {
  create(width: number, height: number): { readonly canvas: { encode(format: "png"): Promise<Uint8Array> } };
}

const assets = (folder: string) =>
  `${fileURLToPath(new URL(folder, import.meta.resolve("pdfjs-dist/package.json")))}/`;

const openPdf = (bytes: Uint8Array) =>
  getDocument({
    data: new Uint8Array(bytes),
    cMapUrl: assets("cmaps"),
    standardFontDataUrl: assets("standard_fonts"),
    wasmUrl: assets("wasm"),
    verbosity: 0,
  }).promise;

/** What pdf.js says of a form's field, or of what somebody has written onto the page or marked there. */
interface Annotation {
  readonly pageIndex: number;
  readonly annotationType: number;
  readonly subtype: string;
  /** In points from the lower left corner: left, bottom, right and top. */
  readonly rect: readonly [number, number, number, number];
  readonly contentsObj?: { readonly str: string };
  readonly defaultAppearanceData?: { readonly fontSize: number };
  readonly titleObj?: { readonly str: string };
  /** What a link opens outside of the file. */
  readonly url?: string;
  /** What is marked, or opens the link. Only known of those that are asked for with their page. */
  readonly overlaidText?: string;
  readonly annotationFlags: number;
  readonly password?: boolean;
  readonly fieldValue?: string | readonly string[] | null;
  readonly options?: readonly Readonly<Record<"exportValue" | "displayValue", string>>[];
  readonly checkBox?: boolean;
  readonly radioButton?: boolean;
  /** What the value is while the box, or this one of several, is ticked. */
  readonly exportValue?: string;
  readonly buttonValue?: string;
}

/** The flags "invisible", "hidden" and "no view". */
const UNSEEN = 0b10_0011;

function enteredText(annotation: Annotation): string {
  const { subtype, annotationFlags, password, checkBox, radioButton, fieldValue, options = [] } = annotation;
  if (annotationFlags & UNSEEN) return "";
  if (subtype === "FreeText") return annotation.contentsObj?.str ?? "";
  if (subtype !== "Widget" || password) return "";
  if (checkBox || radioButton)
    return fieldValue && fieldValue === (annotation.exportValue ?? annotation.buttonValue) ? "☑" : "☐";
  const shown = (value: string) =>
    options.find(({ exportValue }) => exportValue === value)?.displayValue ?? value;
  return [fieldValue ?? []].flat().map(shown).join(", ");
}

/** Puts what was entered behind what stands before it on its line, since files have it behind all other text. */
function addEntered(
  texts: PlacedText[],
  annotations: readonly Annotation[],
  toPlace: (x: number, y: number) => number[],
): void {
  for (const annotation of annotations) {
    const [left, bottom, right, top] = annotation.rect;
    const lines = enteredText(annotation).split(/\r\n?|\n/);
    const size = annotation.defaultAppearanceData?.fontSize || Math.min(12, (top - bottom) / lines.length);
    const first = lines.length > 1 ? top - size : (top + bottom) / 2 - size * 0.35;
    for (const [index, text] of lines.entries()) {
      if (text.trim() === "") continue;
      const [x = 0, y = 0] = toPlace(left, first - index * size * 1.2);
      const isOnLine = (each: PlacedText) => Math.abs(each.y - y) < size * 0.6 && each.x < x;
      const label = texts.findLastIndex(isOnLine);
      const before = label < 0 ? texts.findLastIndex((each) => each.y < y) : label;
      const width = Math.min(right - left, text.length * size * 0.5);
      texts.splice(before + 1, 0, { text, x, y, width, size });
    }
  }
}

/** What reviewers leave on a page. */
const REMARKS = new Map([
  [AnnotationType.TEXT, "Comment"],
  [AnnotationType.SQUARE, "Comment"],
  [AnnotationType.CIRCLE, "Comment"],
  [AnnotationType.LINE, "Comment"],
  [AnnotationType.POLYLINE, "Comment"],
  [AnnotationType.POLYGON, "Comment"],
  [AnnotationType.STAMP, "Comment"],
  [AnnotationType.INK, "Comment"],
  [AnnotationType.CARET, "Insertion"],
  [AnnotationType.HIGHLIGHT, "Highlight"],
  [AnnotationType.UNDERLINE, "Underline"],
  [AnnotationType.SQUIGGLY, "Underline"],
  [AnnotationType.STRIKEOUT, "Strikeout"],
]);

/** Of all pages at once: asked for one page's, pdf.js reads the text below its links once more. */
async function annotationsOf(pdf: PDFDocumentProxy): Promise<(page: number) => readonly Annotation[]> {
  const types = new Set([
    AnnotationType.WIDGET,
    AnnotationType.FREETEXT,
    AnnotationType.LINK,
    ...REMARKS.keys(),
  ]);
  const annotations = (await pdf.getAnnotationsByType(types, new Set())) as Annotation[] | null;
  const byPage = Map.groupBy(annotations ?? [], ({ pageIndex }) => pageIndex + 1);
  return (page) => byPage.get(page) ?? [];
}

/** A page's size, and its texts where they stand. */
async function readPage(
  pdf: PDFDocumentProxy,
  number: number,
  entered: readonly Annotation[],
  hasTexts = true,
): Promise<PageLayout> {
  const page = await pdf.getPage(number);
  const viewport = page.getViewport({ scale: 1 });
  const items = hasTexts ? (await page.getTextContent()).items : [];
  const texts = items
    .filter((item) => "str" in item)
    .filter(({ str, width }) => str !== "" && width > 0)
    .map(({ str, width, height, transform }) => {
      const [x = 0, y = 0] = viewport.convertToViewportPoint(transform[4], transform[5]) as number[];
      return { text: withoutRadicals(str), x, y, width, size: height };
    });
  if (hasTexts) addEntered(texts, entered, (x, y) => viewport.convertToViewportPoint(x, y) as number[]);
  return { width: viewport.width, height: viewport.height, texts };
}

const MAX_PLACE_LENGTH = 200;

const onOneLine = (text = "") => text.replace(/\s+/g, " ").trim();

/** The texts within this place, or else the line at which it is. */
function textAt(page: PDFPageProxy, { texts }: PageLayout, { rect }: Annotation): string {
  const viewport = page.getViewport({ scale: 1 });
  const [left = 0, top = 0] = viewport.convertToViewportPoint(rect[0], rect[3]) as number[];
  const [right = 0, bottom = 0] = viewport.convertToViewportPoint(rect[2], rect[1]) as number[];
  const middleOf = ({ y, size }: PlacedText) => y - size * 0.4;
  const line = texts.filter((text) => middleOf(text) > top && middleOf(text) < bottom);
  const within = line.filter((text) => text.x < right && endOf(text) > left);
  return previewText(onOneLine(pageText(within.length > 0 ? within : line)), MAX_PLACE_LENGTH);
}

/** Each with the words that are marked, or else those at which it stands. */
const remarksIn = (annotations: readonly Annotation[], page: PDFPageProxy, layout: PageLayout): string[] =>
  annotations.flatMap((annotation) => {
    const kind = REMARKS.get(annotation.annotationType);
    const marked = onOneLine(annotation.overlaidText);
    const said = annotation.contentsObj?.str.trim() ?? "";
    // Some programs repeat there what is marked.
    const isOwn = said !== "" && onOneLine(said) !== marked;
    if (!kind || annotation.annotationFlags & UNSEEN || !(isOwn || marked)) return [];
    const near = textAt(page, layout, annotation);
    const place = marked ? ` on “${marked}”` : near && ` beside “${near}”`;
    const author = onOneLine(annotation.titleObj?.str);
    return `${kind}${author && ` by ${author}`}${place}${isOwn ? `: ${said}` : ""}`;
  });

export interface PdfPage {
  /** A scanned page has none. */
  readonly text: string;
  readonly remarks: readonly string[];
  /** What its texts open, each address once in a file. */
  readonly links: readonly string[];
}

/** Remarks and links take a second reading of their pages, so they come only for whoever reviews the file. */
export async function* pdfPages(bytes: Uint8Array, isReviewed: boolean): AsyncGenerator<PdfPage> {
  const pdf = await openPdf(bytes);
  const annotations = await annotationsOf(pdf);
  const known = new Set<string>();
  for (let number = 1; number <= pdf.numPages; number += 1) {
    const added = annotations(number);
    const layout = await readPage(pdf, number, added);
    const page = await pdf.getPage(number);
    const isNew = ({ url }: Annotation) => url !== undefined && !known.has(url);
    const hasMarks = isReviewed && added.some((each) => REMARKS.has(each.annotationType) || isNew(each));
    const marks = hasMarks ? ((await page.getAnnotations()) as Annotation[]) : [];
    const links = marks.filter(({ url }) => url !== undefined && known.size < known.add(url).size);
    yield {
      text: withLikelySigns(pageText(layout.texts)),
      remarks: remarksIn(marks, page, layout),
      links: links.flatMap((link) =>
        linkNote(onOneLine(link.overlaidText) || textAt(page, layout, link), link.url),
      ),
    };
  }
}

/** With what reviewers say and links open, and which pages have no text. */
export const reviewedPage = ({ text, remarks, links }: PdfPage): string =>
  [text || "(No text on this page.)", ...remarks, ...links].join("\n");

export async function pdfText(bytes: Uint8Array): Promise<string> {
  let [text, number] = ["", 1];
  for await (const page of pdfPages(bytes, true)) {
    if (text.length > MAX_TEXT_LENGTH) return `${text}(The pages from ${number} on are left out.)`;
    text += `## Page ${number}\n${reviewedPage(page)}\n\n`;
    number += 1;
  }
  return text;
}

/** The size of every page, and the places of its text as far as the limit goes. */
export async function pdfLayout(bytes: Uint8Array): Promise<PageLayout[]> {
  const pdf = await openPdf(bytes);
  if (pdf.numPages > MAX_LAYOUT_PAGES) throw new Error("PDF_TOO_LARGE");
  const annotations = await annotationsOf(pdf);
  const pages = [];
  for (let number = 1, count = 0; number <= pdf.numPages; number += 1) {
    const page = await readPage(pdf, number, annotations(number), count < MAX_LAYOUT_TEXTS);
    count += page.texts.length;
    pages.push(page);
  }
  return pages;
}

/** PNG images of a range of pages, whose longer edge has so many pixels. */
export async function pdfImages(
  bytes: Uint8Array,
  startPage: number,
  maxPages: number,
  edge = IMAGE_EDGE_PIXELS,
) {
  const pdf = await openPdf(bytes);
  const images = [];
  for (let number = startPage; number <= pdf.numPages && images.length < maxPages; number += 1) {
    const page = await pdf.getPage(number);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({ scale: edge / Math.max(width, height) });
    const { canvas } = (pdf.canvasFactory as CanvasFactory).create(
      Math.ceil(viewport.width),
      Math.ceil(viewport.height),
    );
    await page.render({ canvas, viewport } as unknown as Parameters<typeof page.render>[0]).promise;
    images.push(await canvas.encode("png"));
  }
  return { pageCount: pdf.numPages, images };
}
