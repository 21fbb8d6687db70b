import { markRole } from "@corvane/client-sdk/text/markdownMarks.ts";

/**
 * Cuts Markdown into blocks that are parsed one by one, so that a growing text costs only its last block.
 * Overlong lists, tables and paragraphs are cut too.
 */
export interface MarkdownBlock {
  readonly kind: "text" | "table" | "code";
  /** The offset in the whole text. */
  readonly start: number;
  readonly source: string;
  /** Goes on from the block before it. */
  readonly continues: boolean;
}

const LONG_BLOCK = 1500;
const OVERLONG_BLOCK = 4000;
const FENCE = /^(\s*)(`{3,}(?!.*`)|~{3,})(.*)$/s;
const LIST_ITEM = /^(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const TABLE_DELIMITER = /^(?=.*\|)(?=.*-)[\s|:-]+$/s;

const closesFence = (line: string, fence: string) => {
  const [, , marks = "", rest = ""] = FENCE.exec(line) ?? [];
  return marks.startsWith(fence) && rest.trim() === "";
};

/**
 * A slice keeps the text that it was cut from in memory. A growing text is another one with every piece, so the
 * blocks of a long answer would hold hundreds of copies of it, which the browser then stops to move about.
 */
const ownCopy = (slice: string) => ` ${slice}`.slice(1);

function scan(text: string, from: number, continues: boolean): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  let block = { kind: "text" as MarkdownBlock["kind"], start: from, continues };
  let [fence, isList, isAfterBlank, isFinished, previousStart] = ["", false, false, false, from];
  const begin = (start: number, kind: MarkdownBlock["kind"], isContinuation = false) => {
    const source = text.slice(block.start, start);
    if (/\S/.test(source)) blocks.push({ ...block, source: ownCopy(source) });
    else isContinuation ||= kind === "text" && block.continues;
    block = { kind, start, continues: isContinuation };
    isList = isFinished = false;
  };

  for (let start = from; start < text.length;) {
    let end = text.indexOf("\n", start) + 1 || text.length;
    const line = text.slice(start, end);
    const isIndented = /^[ \t]/.test(line);
    const isBlank = !/\S/.test(line);
    const opening = fence ? null : FENCE.exec(line);
    const length = start - block.start;
    if (fence) {
      if (closesFence(line, fence)) [fence, isFinished] = ["", block.kind === "code"];
    } else if (opening) {
      fence = opening[2] ?? "";
      if (!isIndented) begin(start, "code");
      else if (isFinished) begin(start, "text");
    } else if (!isBlank) {
      const isItem = LIST_ITEM.test(line);
      // A list that numbers every item "1." would start again.
      const mayCutList = length > LONG_BLOCK && !/^1\D/.test(line);
      if (isFinished) begin(start, "text");
      else if (isList && isItem) {
        if (mayCutList) begin(start, "text", true);
      } else if (isAfterBlank && !isIndented) begin(start, "text");
      else if (block.kind === "text" && !isList && !isIndented && !isAfterBlank) {
        const startsTable =
          line.endsWith("\n") &&
          TABLE_DELIMITER.test(line) &&
          text[previousStart] === "|" &&
          previousStart >= block.start;
        if (startsTable && length > 0) begin(previousStart, "table");
        else if (length > OVERLONG_BLOCK) begin(start, "text", true);
      } else if (block.kind === "table" && !line.includes("|")) begin(start, "text");
      isList ||= isItem;
      if (block.kind === "text" && !isList && line.length > OVERLONG_BLOCK) {
        const sentenceEnd = line.slice(OVERLONG_BLOCK).search(/(?<=[.!?] |[。！？])\S/);
        if (sentenceEnd >= 0) begin((end = start + OVERLONG_BLOCK + sentenceEnd), "text", true);
      }
    }
    [isAfterBlank, previousStart, start] = [isBlank, start, end];
  }
  begin(text.length, "text");
  return blocks;
}

/** Returns a splitter that rescans only the end of a text that has grown. */
export function createBlockSplitter(): (text: string) => readonly MarkdownBlock[] {
  let previousText = "";
  let blocks: readonly MarkdownBlock[] = [];
  return (text) => {
    // A half-written line may still turn out to belong to the block before it.
    const resume = text.startsWith(previousText) ? blocks.at(-2) : undefined;
    blocks = resume
      ? blocks.slice(0, -2).concat(scan(text, resume.start, resume.continues))
      : scan(text, 0, false);
    previousText = text;
    return blocks;
  };
}

export interface FencedCode {
  readonly code: string;
  readonly language: string | undefined;
  /** The words behind the language. */
  readonly meta?: string | undefined;
  /** The block is still being written. */
  readonly isOpen: boolean;
}

export function readFencedCode(source: string, streaming: boolean): FencedCode {
  const bodyStart = source.indexOf("\n") + 1;
  const [, , fence = "", info = ""] = FENCE.exec(bodyStart ? source.slice(0, bodyStart) : source) ?? [];
  const body = bodyStart ? source.slice(bodyStart).trimEnd() : "";
  const lastLine = body.slice(body.lastIndexOf("\n") + 1);
  const isClosed = closesFence(lastLine, fence);
  // A line that is still being written shows neither.
  const [language, ...meta] = bodyStart || !streaming ? info.trim().split(/(?<=^\S+)\s+/) : [];
  const dropsLastLine = isClosed || (streaming && /^[`~]+$/.test(lastLine));
  return {
    code: dropsLastLine ? body.slice(0, -lastLine.length).replace(/\r?\n$/, "") : body,
    language: language || undefined,
    meta: meta.join(" ") || undefined,
    isOpen: streaming && !isClosed,
  };
}

const ROWS_PER_GROUP = 20;

/** A table as several small ones with the same header. A half-written row is held back. */
export function splitTable(source: string, streaming: boolean): string[] {
  const complete = streaming ? source.slice(0, source.lastIndexOf("\n")) : source;
  const [header, delimiter, ...rows] = complete.trimEnd().split("\n");
  return Array.from({ length: Math.ceil(rows.length / ROWS_PER_GROUP) || 1 }, (_, group) =>
    [header, delimiter, ...rows.slice(group * ROWS_PER_GROUP, (group + 1) * ROWS_PER_GROUP)].join("\n"),
  );
}

/** Of the last groups of a table. */
export const countTableRows = (groups: readonly string[]): number =>
  (groups.length - 1) * ROWS_PER_GROUP + (groups.at(-1)?.split("\n").length ?? 0) - 2;

/** Closes or hides the syntax that the end of a streaming text has only half written, so that none of it flashes. */
export function completeHalfWritten(source: string): string {
  const isInFence = (source.match(/^\s*(?:```|~~~)/gm)?.length ?? 0) % 2 === 1;
  if (isInFence) return source;
  const text = source
    // A table's header without its delimiter row, and a line of nothing but markers.
    .replace(/(^|\n\n|^[^|\n]*\n)\|[^\n]*(?:\n[ |:-]*)?$/, "$1")
    .replace(/(^|\n)[ \t]*(?:[-*#>`~_]+|\d+[.)]?)[ \t]*$/, "$1");
  const lineStart = text.lastIndexOf("\n") + 1;
  let line = text.slice(lineStart);
  let closers = "";
  if (line.split("`").length % 2 === 0) {
    if (line.endsWith("`")) line = line.slice(0, -1);
    else closers = "`";
  }
  if (!closers) {
    line = line
      .replace(/!\[[^\]]*(?:\](?:\([^)]*)?)?$/, "")
      .replace(/\[([^\][]*)(?:\](?:\([^)]*)?)?$/, "$1")
      .replace(/[\s*~]+$/, "");
  }
  const open: string[] = [];
  const prose = (line + closers).replace(/`[^`]*`|\\./g, "x");
  for (const { 0: marks, index } of prose.matchAll(/\*+|~~/g)) {
    const { opens, closes } = markRole(marks, prose[index - 1] ?? "", prose[index + marks.length] ?? "");
    if (closes && open.includes(marks)) open.splice(open.lastIndexOf(marks), 1);
    else if (opens) open.push(marks);
  }
  return text.slice(0, lineStart) + line + closers + open.toReversed().join("");
}
