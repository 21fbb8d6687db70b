import type { MeetingExportFile, MeetingExportKind } from "@corvane/client-sdk/meetings/records.ts";
import type { SKRSContext2D } from "@napi-rs/canvas";
import type { DocumentBlock } from "./content.ts";

/** A4 in points. */
const PAGE = { width: 595, height: 842, margin: 56 };
/** For screens that show a point as two pixels. */
const IMAGE_SCALE = 2;
/** A picture that is longer continues in the next. */
const IMAGE_HEIGHT = 3000;
const WORD_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

interface BlockStyle {
  readonly size: number;
  readonly weight: "bold" | "normal";
  readonly colour: string;
  readonly before: number;
  readonly indent: number;
}

const styles: Readonly<Record<DocumentBlock["kind"], BlockStyle>> = {
  title: { size: 20, weight: "bold", colour: "#111827", before: 0, indent: 0 },
  heading: { size: 14, weight: "bold", colour: "#111827", before: 18, indent: 0 },
  subheading: { size: 12, weight: "bold", colour: "#374151", before: 10, indent: 0 },
  text: { size: 11, weight: "normal", colour: "#374151", before: 6, indent: 0 },
  item: { size: 11, weight: "normal", colour: "#374151", before: 5, indent: 14 },
};

const fontOf = ({ size, weight }: BlockStyle) =>
  `${weight} ${size}px "Noto Sans CJK SC", "Noto Sans CJK JP", "PingFang SC", "Microsoft YaHei", sans-serif`;

const RIGHT_TO_LEFT = /[\p{Script=Hebrew}\p{Script=Arabic}]/u;

/**
 * Fonts for several languages have glyphs of their own for digits in English, for straight quotes in Chinese and for
 * ligatures. A PDF can't say which characters these are, so each part of a line is written in the language that does
 * without. Returns the line's width.
 */
function write(context: SKRSContext2D, text: string, draw?: (part: string, left: number) => void): number {
  context.textRendering = "optimizeSpeed";
  let width = 0;
  // A line that also runs from right to left has an order of its own, which its parts don't know.
  for (const part of RIGHT_TO_LEFT.test(text) ? [text] : text.split(/(\d+)/)) {
    context.lang = /^\d/.test(part) ? "zh-CN" : "en";
    draw?.(part, width);
    width += context.measureText(part).width;
  }
  return width;
}

interface PlacedLine {
  readonly text: string;
  readonly style: BlockStyle;
  readonly isFirst: boolean;
  readonly bullet: boolean;
}

const UNSPACED = String.raw`\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}`;
const OPENING = String.raw`\p{Ps}\p{Pi}`;
/** What stays on one line: a word or an unspaced character, with the brackets before it and the marks after it. */
const PIECES = new RegExp(
  String.raw`\s+|[${OPENING}]*(?:[${UNSPACED}]\p{Lm}*|[^\s${UNSPACED}${OPENING}]+)[^\P{P}${OPENING}]*|\S`,
  "gu",
);

/** Breaks between words, and anywhere in scripts that write none or in a word that is too long. */
function wrap(context: SKRSContext2D, text: string, width: number): string[] {
  const pieces = text.match(PIECES);
  const lines: string[] = [];
  let line = "";
  const add = (piece: string) => {
    if (line === "" || write(context, line + piece) <= width) {
      line += line === "" ? piece.trimStart() : piece;
      return;
    }
    lines.push(line.trimEnd());
    line = piece.trimStart();
  };
  for (const piece of pieces ?? []) {
    if (write(context, piece) <= width) add(piece);
    else for (const character of piece) add(character);
  }
  return [...lines, line.trimEnd()];
}

function layOut(context: SKRSContext2D, blocks: readonly DocumentBlock[]): PlacedLine[] {
  return blocks.flatMap(({ kind, text }) => {
    const style = styles[kind];
    context.font = fontOf(style);
    const width = PAGE.width - 2 * PAGE.margin - style.indent;
    return text
      .split("\n")
      .flatMap((paragraph) => wrap(context, paragraph, width))
      .map((line, at) => ({ text: line, style, isFirst: at === 0, bullet: kind === "item" && at === 0 }));
  });
}

const heightOf = ({ style, isFirst }: PlacedLine) => style.size * 1.6 + (isFirst ? style.before : 0);

function toPages(lines: readonly PlacedLine[], height: number): PlacedLine[][] {
  const pages: PlacedLine[][] = [[]];
  let used = 0;
  for (const line of lines) {
    used += heightOf(line);
    if (used > height - 2 * PAGE.margin) {
      pages.push([]);
      used = heightOf(line);
    }
    pages.at(-1)?.push(line);
  }
  return pages;
}

function draw(context: SKRSContext2D, lines: readonly PlacedLine[]): void {
  let top = PAGE.margin;
  for (const line of lines) {
    const { text, style, bullet } = line;
    top += heightOf(line);
    context.font = fontOf(style);
    context.fillStyle = style.colour;
    if (bullet) context.fillText("•", PAGE.margin + 2, top - style.size * 0.5);
    const left = PAGE.margin + style.indent;
    write(context, text, (part, from) => context.fillText(part, left + from, top - style.size * 0.5));
  }
}

const loadCanvas = () => import("@napi-rs/canvas");

/** What is stored for a character, and the character, where sorting tells them apart. */
const STORED_VARIANTS = new Map(
  "‒– ⼾户 㬵胶 ⻧卤 ⻲亀 ⻫斉 ⻯竜 墫壿 㬺幐 㫚曶 㮣槩"
    .split(" ")
    .map(([stored = "", original = ""]) => [stored, original]),
);
const { compare } = new Intl.Collator("en", { sensitivity: "base" });

/**
 * Characters that share a glyph with a radical, such as 日 and 人, are stored as that radical, which no search
 * finds. Here the maps from glyphs to characters get back what was written, in place.
 */
function restoreCharacters(pdf: Buffer, lines: readonly PlacedLine[]): Buffer {
  const written = new Set(lines.flatMap(({ text }) => text.match(/./gu) ?? []));
  const correct = (entry: string, code: string) => {
    const stored = String.fromCharCode(Number.parseInt(code, 16));
    if (written.has(stored)) return entry;
    const variant = STORED_VARIANTS.get(stored);
    const isRadical = /[\u2e80-\u2fdf]/.test(stored);
    const original =
      variant !== undefined && written.has(variant)
        ? variant
        : [...written].find((each) => isRadical && each.length === 1 && compare(each, stored) === 0);
    return original ? `<${original.charCodeAt(0).toString(16).toUpperCase()}>` : entry;
  };
  for (let at = pdf.indexOf("beginbfchar"); at >= 0; at = pdf.indexOf("beginbfchar", at + 1)) {
    const map = pdf.toString("latin1", at, pdf.indexOf("endbfchar", at));
    pdf.write(map.replace(/<([\dA-F]{4})>$/gm, correct), at, "latin1");
  }
  return pdf;
}

async function toPdf(blocks: readonly DocumentBlock[]): Promise<Buffer> {
  const { createCanvas, PDFDocument } = await loadCanvas();
  const pages = toPages(layOut(createCanvas(1, 1).getContext("2d"), blocks), PAGE.height);
  // Its maps can only be corrected while they are plain text.
  const document = new PDFDocument({ title: blocks[0]?.text ?? "", compressionLevel: 0 });
  for (const page of pages) {
    draw(document.beginPage(PAGE.width, PAGE.height) as unknown as SKRSContext2D, page);
    document.endPage();
  }
  return restoreCharacters(document.close(), pages.flat());
}

async function toPictures(blocks: readonly DocumentBlock[]): Promise<Buffer[]> {
  const { createCanvas } = await loadCanvas();
  const pages = toPages(layOut(createCanvas(1, 1).getContext("2d"), blocks), IMAGE_HEIGHT);
  const pictures: Buffer[] = [];
  for (const page of pages) {
    const height = page.reduce((sum, line) => sum + heightOf(line), 2 * PAGE.margin);
    const canvas = createCanvas(PAGE.width * IMAGE_SCALE, Math.ceil(height) * IMAGE_SCALE);
    const context = canvas.getContext("2d");
    context.scale(IMAGE_SCALE, IMAGE_SCALE);
    context.fillStyle = "#ffffff";
    context.fillRect(0, 0, PAGE.width, height);
    draw(context, page);
    pictures.push(await canvas.encode("png"));
  }
  return pictures;
}

async function toWord(blocks: readonly DocumentBlock[]): Promise<Buffer> {
  const { Document, HeadingLevel, Packer, Paragraph } = await import("docx");
  const headings = {
    title: HeadingLevel.TITLE,
    heading: HeadingLevel.HEADING_1,
    subheading: HeadingLevel.HEADING_2,
  } as const;
  const children = blocks.flatMap(({ kind, text }) =>
    text
      .split("\n")
      .map((line) =>
        kind === "text" || kind === "item"
          ? new Paragraph({ text: line, ...(kind === "item" && { bullet: { level: 0 } }) })
          : new Paragraph({ text: line, heading: headings[kind] }),
      ),
  );
  return Packer.toBuffer(new Document({ sections: [{ children }] }));
}

const textMarks: Readonly<Record<DocumentBlock["kind"], (text: string) => string>> = {
  title: (text) => `${text}\n`,
  heading: (text) => `\n${text}`,
  subheading: (text) => `\n${text}`,
  text: (text) => text,
  item: (text) => `- ${text}`,
};

export async function formatDocument(
  kind: MeetingExportKind,
  name: string,
  blocks: readonly DocumentBlock[],
): Promise<MeetingExportFile[]> {
  if (kind === "text" || kind === "transcript") {
    const text = blocks.map((each) => textMarks[each.kind](each.text)).join("\n");
    return [{ name: `${name}.txt`, mimeType: "text/plain", text: `${text}\n` }];
  }
  if (kind === "pdf")
    return [
      { name: `${name}.pdf`, mimeType: "application/pdf", base64: (await toPdf(blocks)).toString("base64") },
    ];
  if (kind === "word")
    return [{ name: `${name}.docx`, mimeType: WORD_TYPE, base64: (await toWord(blocks)).toString("base64") }];
  const pictures = await toPictures(blocks);
  return pictures.map((picture, at) => ({
    name: pictures.length === 1 ? `${name}.png` : `${name} ${at + 1}.png`,
    mimeType: "image/png",
    base64: picture.toString("base64"),
  }));
}
