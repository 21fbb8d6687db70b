import { LINK_REST } from "../messages/links.ts";
import { MENTION_TOKEN } from "../messages/mentionTokens.ts";

/**
 * What is drawn in a literal text: only what can mean nothing else. All other signs, blanks and lines stand as they
 * were typed.
 */
export type LiteralBlock =
  | { readonly kind: "lines"; readonly text: string }
  /** Rows as spreadsheets give them, with tabs between the cells. */
  | { readonly kind: "columns"; readonly rows: readonly (readonly string[])[] }
  | { readonly kind: "heading"; readonly level: number; readonly text: string }
  | { readonly kind: "list"; readonly items: readonly LiteralItem[] }
  | { readonly kind: "table"; readonly rows: readonly (readonly string[])[] }
  | { readonly kind: "code"; readonly language: string; readonly text: string };

export interface LiteralItem {
  /** In characters. */
  readonly indent: number;
  /** A number as it was written, or a sign in place of the dash. */
  readonly marker: string;
  readonly text: string;
}

export type LiteralSpan =
  | { readonly kind: "text" | "code" | "link"; readonly text: string }
  | { readonly kind: "mention"; readonly name: string; readonly type: string; readonly id: string }
  | { readonly kind: "strong"; readonly spans: readonly LiteralSpan[] };

/** Chinese, Japanese and Korean have no blanks between words and marks. */
const WORD = String.raw`(?![\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}])[\p{L}\p{N}]`;
const LINK = String.raw`(?:https?:\/\/|(?<![\w@.\/-])www\.)${LINK_REST}`;
const CODE = String.raw`(?<![\w\x60\\])\x60(?=[^\s\x60])([^\x60\n]*[^\s\x60])\x60(?![\w\x60])`;
/** Neither a power ("2**3"), nor a path ("src/**"), nor arguments ("f(**a, **b)"), nor masks ("张**和李**"). */
const STRONG = String.raw`(?<![*\/\\]|${WORD})\*\*(?!(?<=\p{L}\*\*)[和与及或跟])(?=[\p{L}\p{N}\p{Extended_Pictographic}\p{Sc}\p{Pi}"'「『《【（([<@#+\x60-])((?:[^*\n]|\*(?!\*))+)(?:(?<=[:：])\*\*|(?<=[^\s*\/])\*\*(?!\*|${WORD}))`;

const SPANS = new RegExp(`${MENTION_TOKEN.source}|(${LINK})|${CODE}|${STRONG}`, "giu");

export function literalSpans(text: string): LiteralSpan[] {
  const spans: LiteralSpan[] = [];
  let end = 0;
  for (const match of text.matchAll(SPANS)) {
    const [whole, name, type = "", id = "", link, code, strong] = match;
    if (match.index > end) spans.push({ kind: "text", text: text.slice(end, match.index) });
    end = match.index + whole.length;
    if (name !== undefined)
      spans.push({ kind: "mention", name, type: type.toLowerCase(), id: id.toLowerCase() });
    else if (link !== undefined) spans.push({ kind: "link", text: link });
    else if (code !== undefined) spans.push({ kind: "code", text: code });
    else spans.push({ kind: "strong", spans: literalSpans(strong ?? "") });
  }
  if (end < text.length) spans.push({ kind: "text", text: text.slice(end) });
  return spans;
}

export const withMentionNames = (text: string): string => text.replace(MENTION_TOKEN, "@$1");

/** For rows, notifications and search results. */
export const literalLine = (text: string): string => withMentionNames(text).replace(/\s+/g, " ").trim();

/** A break at the end of a paragraph makes no line by itself. */
export const endsWithEmptyLine = (text: string): boolean => text === "" || text.endsWith("\n");

export const literalLinkUrl = (link: string): string => (/^https?:/i.test(link) ? link : `https://${link}`);

const FENCE = /^ {0,3}(`{3,})([^`]*)$/;
const DASHES = /^\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?$/;
const HEADING = /^(#{1,6}) +(\S.*)$/;
/** What stands below a heading: an empty line, a list, a table, code between fences, or a sentence. */
const BELOW_HEADING =
  /^\s*(?:$|#{2,6} |[-*•>|`(@]|\[\S|\d+[.)、]|\p{Lu}\p{Ll}|\p{Lu}.*\p{L}[.!?:]$|(?!\p{sc=Latin})\p{L}|https?:|[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{Extended_Pictographic}"“„«「【])/u;
/** In other scripts than Latin, no line is a command. */
const WORDS_HEADING = /^#+ +[\p{N}\p{P}\s]*(?!\p{sc=Latin})\p{L}/u;
/** What people put a title right below: an item, a table's row, or the end of a sentence. */
const ABOVE_TITLE = /^(?:[-*•>|]|\d+[.)、])|[\p{L}\d)"”*][.!?:]$/u;
const TITLE = /^##+ +[^\p{L}]*\p{Lu}/u;
const ITEM = /^([ \t]*)(?:-[ \t]+(?:\[([ x])\][ \t]+)?|(\d{1,4}(?:[.)](?=[ \t])|[、．）]))[ \t]*)(\S.*)$/i;
/** A number behind a dash may be negative. */
const WORD_START = /^[\p{P}\p{S}]*[\p{L}\p{Extended_Pictographic}]/u;

/** Scripts and settings have such lines, too, which nobody may take for commands: there, each keeps its "#". */
function areHeadings(lines: readonly string[]): boolean {
  let [hasPlainOne, isCode, above] = [false, false, ""];
  for (const [at, line] of lines.entries()) {
    const isFence = /^ {0,3}```/.test(line);
    const isHeading = !isCode && HEADING.test(line);
    const [next = "", rule = ""] = lines.slice(at + 1, at + 3);
    const isTable = next.includes("|") && DASHES.test(rule.trim());
    const isAsWords = WORDS_HEADING.test(line) || (TITLE.test(line) && ABOVE_TITLE.test(above));
    const isInCode = (above !== "" && !isAsWords) || !(BELOW_HEADING.test(next) || isTable);
    if (isHeading && isInCode) return false;
    hasPlainOne ||= isHeading && line.startsWith("##");
    above = isHeading || isFence ? "" : line.trim();
    if (isFence) isCode = !isCode;
  }
  return hasPlainOne;
}

function cellsOf(row: string): string[] {
  const cells = row
    .trim()
    .replace(/^\|/, "")
    .replace(/(?<!\\)\|$/, "");
  return cells.split(/(?<!\\)\|/).map((cell) => cell.trim().replaceAll("\\|", "|"));
}

function itemOf(line: string): LiteralItem | undefined {
  const [, indent = "", box, number, text = ""] = ITEM.exec(line) ?? [];
  // A tab between words is a table's.
  if (text === "" || text.includes("\t")) return undefined;
  if (number === undefined && box === undefined && !WORD_START.test(text)) return undefined;
  const marker = number ?? (box === undefined ? "•" : box === " " ? "☐" : "☑");
  return { indent: indent.replaceAll("\t", "    ").length, marker, text };
}

const isListed = (line: string) => /^[ \t]*(?:-|\d{1,4}[.)])[ \t]+\S|^[ \t]*\d{1,4}[、．）]/.test(line);

/** Gives the rows that begin with a line. Reads each line once, also where thousands are only indented by a tab. */
function columnReader(lines: readonly string[]): (start: number) => string[][] | undefined {
  let plainUntil = 0;
  return (start) => {
    if (start < plainUntil || !lines[start]?.includes("\t")) return undefined;
    const rows: string[][] = [];
    for (let at = start; at < lines.length; at += 1) {
      const cells = lines[at]?.split("\t") ?? [];
      const missing = (rows[0]?.length ?? 0) - cells.length;
      // Without the blanks at its end, a text's last row lacks the empty cells that stood there.
      const isCut = missing > 0 && cells.length > 1 && at === lines.length - 1;
      if (isCut) cells.push(...Array<string>(missing).fill(""));
      else if (missing !== 0 && at > start) break;
      rows.push(cells);
    }
    // Tabs at the start alone are an indent.
    const isTable =
      rows.length > 1 && rows.some((cells) => cells.slice(0, -1).some((cell) => /\S/.test(cell)));
    if (isTable) return rows;
    plainUntil = start + rows.length;
    return undefined;
  };
}

/** Only tables as spreadsheets give them, and between them the lines as they are, for texts that are copied by hand. */
export function plainBlocks(text: string): LiteralBlock[] {
  const lines = text.replace(/\r\n?/g, "\n").split("\n");
  const columnsAt = columnReader(lines);
  const blocks: LiteralBlock[] = [];
  let plain: string[] = [];
  const flush = () => {
    if (plain.length > 0) blocks.push({ kind: "lines", text: plain.join("\n") });
    plain = [];
  };
  for (let at = 0; at < lines.length;) {
    const rows = columnsAt(at);
    if (rows) {
      flush();
      blocks.push({ kind: "columns", rows });
    } else plain.push(lines[at] ?? "");
    at += rows?.length ?? 1;
  }
  flush();
  return blocks;
}

const CLOSING_FENCE = /^ {0,3}(`{3,})\s*$/;

/** For each line the longest fence from there on that can close code, so that what is never closed isn't looked for. */
function longestFences(lines: readonly string[]): Uint32Array {
  const longest = new Uint32Array(lines.length + 1);
  for (let at = lines.length - 1; at >= 0; at -= 1)
    longest[at] = Math.max(longest[at + 1] ?? 0, CLOSING_FENCE.exec(lines[at] ?? "")?.[1]?.length ?? 0);
  return longest;
}

/** The block that begins with a line, and the line behind it. */
function blockAt(
  lines: readonly string[],
  start: number,
  hasHeadings: boolean,
  fences: Uint32Array | undefined,
  columnsAt: ReturnType<typeof columnReader>,
): [LiteralBlock, number] | undefined {
  const line = lines[start] ?? "";
  if (line.includes("\t")) {
    const rows = columnsAt(start);
    return rows && [{ kind: "columns", rows }, start + rows.length];
  }
  const [, fence, language = ""] = FENCE.exec(line) ?? [];
  if (fence) {
    if (fence.length > (fences?.[start + 1] ?? 0)) return undefined;
    let end = start + 1;
    while ((CLOSING_FENCE.exec(lines[end] ?? "")?.[1]?.length ?? 0) < fence.length) end += 1;
    return [
      { kind: "code", language: language.trim(), text: lines.slice(start + 1, end).join("\n") },
      end + 1,
    ];
  }
  const [, marks = "", heading] = HEADING.exec(line) ?? [];
  if (heading && hasHeadings) return [{ kind: "heading", level: marks.length, text: heading }, start + 1];
  const next = lines[start + 1] ?? "";
  if (line.includes("|") && next.includes("-") && DASHES.test(next.trim())) {
    const header = cellsOf(line);
    if (header.length !== cellsOf(next).length) return undefined;
    let end = start + 2;
    while (lines[end]?.includes("|")) end += 1;
    return [{ kind: "table", rows: [header, ...lines.slice(start + 2, end).map(cellsOf)] }, end];
  }
  return undefined;
}

function listAt(lines: readonly string[], start: number): [LiteralBlock, number] {
  let end = start;
  while (isListed(lines[end] ?? "")) end += 1;
  const items = lines.slice(start, end).flatMap((line) => itemOf(line) ?? []);
  if (items.length > 1 && items.length === end - start) return [{ kind: "list", items }, end];
  return [{ kind: "lines", text: lines.slice(start, end).join("\n") }, end];
}

/** Reads the text once: it may be a whole document's. */
export function literalBlocks(text: string, isDocument?: boolean): LiteralBlock[] {
  const lines = text.replace(/\r\n?/g, "\n").split("\n");
  const hasHeadings = isDocument ?? (text.includes("## ") && areHeadings(lines));
  const fences = text.includes("```") ? longestFences(lines) : undefined;
  const columnsAt = columnReader(lines);
  const blocks: LiteralBlock[] = [];
  for (let at = 0; at < lines.length;) {
    const line = lines[at] ?? "";
    const [block, next] =
      blockAt(lines, at, hasHeadings, fences, columnsAt) ??
      (isListed(line) ? listAt(lines, at) : [{ kind: "lines", text: line } as const, at + 1]);
    const last = blocks.at(-1);
    if (block.kind === "lines" && last?.kind === "lines")
      blocks[blocks.length - 1] = { kind: "lines", text: `${last.text}\n${block.text}` };
    else blocks.push(block);
    at = next;
  }
  return blocks;
}
