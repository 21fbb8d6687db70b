import { raisedDigits } from "@corvane/client-sdk/text/raisedDigits.ts";

/** In points, from the page's top left corner; `y` is the baseline. */
export type PlacedText = Readonly<Record<"x" | "y" | "size" | "width", number> & { text: string }>;

/** With where its signs begin and end, whatever room is around them. */
type InkedText = PlacedText & Readonly<Record<"left" | "right", number>>;

interface Line {
  readonly y: number;
  readonly pieces: InkedText[];
}

/** Chinese marks fill only half of their room. Where several follow each other, browsers let them share the rest. */
const [OPENING, CLOSING] = ["（［｛〔《〈「『【〖“‘", "，、。．：；！？）］｝〕》〉」』】〗”’"];

function withInk(piece: PlacedText): InkedText {
  const { text, x, width, size } = piece;
  const isWide = width > text.length * size * 0.8;
  const halfOf = (mark = " ", marks: string) =>
    marks.includes(mark) && (isWide || mark > "\u3000") ? size / 2 : 0;
  return { ...piece, left: x + halfOf(text[0], OPENING), right: x + width - halfOf(text.at(-1), CLOSING) };
}

/** A table's cells often come one after the other, each with all its lines. */
const LINES_OF_A_CELL = 10;
/** Gaps in a line, as a part of the letters' height: between words, and between columns. */
const [WORD_GAP, COLUMN_GAP] = [0.15, 0.7];

/** Letters that take the room of two. */
const WIDE = /[\u1100-\u115F\u2E80-\uA4CF\uAC00-\uD7A3\uF900-\uFAFF\uFE30-\uFE6F\uFF00-\uFF60\uFFE0-\uFFE6]/g;
const cellsOf = (text: string) => text.length + (text.match(WIDE)?.length ?? 0);

export const endOf = ({ x, width }: PlacedText) => x + width;

/** Powers, indices and the marks of notes are small, and stand a little above or below the line that they follow. */
const isBeside = (piece: PlacedText, text: PlacedText, end: number): boolean =>
  piece.size < text.size * 0.9 &&
  Math.abs(piece.x - end) < text.size * 0.2 &&
  Math.abs(piece.y - text.y) < text.size * 0.6;

/** In the order of the file, which follows a text from column to column, with the rows of tables put together. */
function linesOf(pieces: readonly InkedText[]): Line[] {
  const lines: Line[] = [];
  let last: { readonly line: Line; readonly text: PlacedText; end: number } | undefined;
  for (const piece of pieces) {
    if (last && isBeside(piece, last.text, last.end)) {
      const isRaised = piece.y < last.text.y - Math.min(last.text.size * 0.15, piece.size * 0.3);
      const text = isRaised ? raisedDigits(piece.text) : piece.text;
      // Beside a large figure, "12 of 40" is no part of it.
      const isOwnNumber = /^\d/.test(text) && /\d$/.test(last.line.pieces.at(-1)?.text ?? "");
      last.line.pieces.push({ ...piece, text: isOwnNumber ? ` ${text}` : text });
      last.end = endOf(piece);
      continue;
    }
    const line = lines
      .slice(-LINES_OF_A_CELL)
      .findLast(
        ({ y, pieces: found }) =>
          Math.abs(y - piece.y) < Math.max(2, piece.size * 0.4) &&
          found.every((other) => piece.left > other.right - piece.size * 0.3 || piece.right <= other.left),
      );
    if (line) line.pieces.push(piece);
    else lines.push({ y: piece.y, pieces: [piece] });
    last = { line: line ?? (lines.at(-1) as Line), text: piece, end: endOf(piece) };
  }
  return lines;
}

/** How wide a letter is at least, so that all texts fit between their columns. */
function letterWidth(pieces: readonly PlacedText[]): number {
  const widths = pieces
    .filter(({ text }) => text.length > 2)
    .map(({ text, width }) => width / cellsOf(text))
    .sort((one, other) => one - other);
  return widths[Math.floor(widths.length / 10)] ?? 5;
}

/** The text of a page, in which what stands in columns keeps its place below their heads. */
export function pageText(placed: readonly PlacedText[]): string {
  const pieces = placed.filter(({ text }) => text.trim() !== "").map(withInk);
  const unit = Math.max(1, letterWidth(pieces));
  const left = Math.min(...pieces.map(({ x }) => x));
  const lines = linesOf(pieces).map(({ pieces: found }) => {
    let [text, end, columns] = ["", left, 1];
    for (const piece of found.toSorted((one, other) => one.left - other.left)) {
      const gap = piece.x - end;
      if (text === "" || gap > piece.size * COLUMN_GAP) {
        if (text !== "") columns += 1;
        const place = Math.round((piece.x - left) / unit);
        text += " ".repeat(Math.max(text === "" ? 0 : 2, place - cellsOf(text)));
      } else if (gap > piece.size * WORD_GAP && !/\s$/.test(text) && !/^\s/.test(piece.text)) text += " ";
      text += piece.text;
      end = endOf(piece);
    }
    return { text: text.trimEnd(), columns };
  });
  return lines
    .map(({ text, columns }, index) => {
      const isInTable = [lines[index - 1], lines[index + 1]].some((near) => (near?.columns ?? 1) > 1);
      return columns > 1 || isInTable ? text : text.trimStart();
    })
    .join("\n");
}
