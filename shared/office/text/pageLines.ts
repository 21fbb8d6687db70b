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

/** On the same line, and beside all that is there. */
const isOnLine = ({ y, pieces }: Line, piece: InkedText): boolean =>
  Math.abs(y - piece.y) < Math.max(2, piece.size * 0.4) &&
  pieces.every((other) => piece.left > other.right - piece.size * 0.3 || piece.right <= other.left);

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
    const line = lines.slice(-LINES_OF_A_CELL).findLast((each) => isOnLine(each, piece));
    if (line) line.pieces.push(piece);
    else lines.push({ y: piece.y, pieces: [piece] });
    last = { line: line ?? (lines.at(-1) as Line), text: piece, end: endOf(piece) };
  }
  return lines;
}

interface Area {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

const areaOf = (pieces: readonly InkedText[]): Area => ({
  left: Math.min(...pieces.map(({ left }) => left)),
  right: Math.max(...pieces.map(({ right }) => right)),
  top: Math.min(...pieces.map(({ y }) => y)),
  bottom: Math.max(...pieces.map(({ y }) => y)),
});

const isAbove = (one: Area, other: Area): boolean => one.left < other.right && one.right > other.left;

const goesOn = (area: Area, next: Area, distance: number): boolean =>
  next.top >= area.bottom - 1 && next.top - area.bottom < distance && isAbove(area, next);

function extend(area: Area, { left, right, bottom }: Area): void {
  area.left = Math.min(area.left, left);
  area.right = Math.max(area.right, right);
  area.bottom = Math.max(area.bottom, bottom);
}

/** What has gaps of this width between it from top to bottom, as a part of the letters' height. */
function columnsOf(pieces: readonly InkedText[], gap: number): Area[] {
  const columns: Area[] = [];
  for (const piece of pieces.toSorted((one, other) => one.left - other.left)) {
    const last = columns.at(-1);
    if (last && piece.left - last.right <= piece.size * gap) extend(last, areaOf([piece]));
    else columns.push(areaOf([piece]));
  }
  return columns;
}

interface Table extends Area {
  readonly first: Line;
  rows: number;
}

/** What has three columns and more in several lines. */
function tablesOf(lines: readonly Line[]): Table[] {
  const tables: Table[] = [];
  for (const line of lines) {
    if (columnsOf(line.pieces, COLUMN_GAP).length < 3) continue;
    const area = areaOf(line.pieces);
    const height = (line.pieces[0]?.size ?? 0) * 1.5 * LINES_OF_A_CELL;
    const table = tables.findLast((each) => goesOn(each, area, height));
    if (table) {
      // Heads are often narrower than their numbers. Beside later rows, a chart may stand.
      if (table.rows === 1) extend(table, area);
      table.bottom = area.bottom;
      table.rows += 1;
    } else tables.push({ ...area, first: line, rows: 1 });
  }
  return tables.filter(({ rows }) => rows > 1);
}

const IS_NUMBER = /^[^\p{L}]*\d[^\p{L}]*$/u;

/** Texts that the file has one below the other at equal distances, such as the lines of a table's cell. */
function blocksOf(pieces: readonly InkedText[]): Area[] {
  const blocks: Area[] = [];
  let distance = Infinity;
  for (const [index, piece] of pieces.entries()) {
    const [block, area] = [blocks.at(-1), areaOf([piece])];
    const isNextWord =
      block && Math.abs(piece.y - block.bottom) < 1 && Math.abs(piece.left - block.right) < piece.size * 0.5;
    // A sum is in a row of its own.
    const isNextNumber = IS_NUMBER.test(piece.text) && IS_NUMBER.test(pieces[index - 1]?.text ?? "");
    const isNextLine = block && !isNextNumber && goesOn(block, area, Math.min(piece.size * 2, distance));
    if (isNextWord || isNextLine) {
      if (piece.y > block.bottom + 1) distance = piece.y - block.bottom + 0.5;
      extend(block, area);
    } else {
      blocks.push(area);
      distance = Infinity;
    }
  }
  return blocks;
}

const piecesOf = (lines: readonly Line[]): InkedText[] => lines.flatMap(({ pieces }) => pieces);

/** Lines that a cell runs through are of one row. */
function rowsOf(lines: readonly Line[], blocks: readonly Area[]): Line[][] {
  const rows: Line[][] = [];
  let last = -Infinity;
  for (const line of lines.toSorted((one, other) => one.y - other.y)) {
    const top = line.y - (line.pieces[0]?.size ?? 0) * 0.7;
    if (blocks.some((block) => block.top < last + 1 && block.bottom > top)) rows.at(-1)?.push(line);
    else rows.push([line]);
    last = line.y;
  }
  // What follows a table isn't part of it.
  return rows.slice(0, rows.findLastIndex((row) => columnsOf(piecesOf(row), COLUMN_GAP).length > 1) + 1);
}

/** Where a line ends in a letter of a language without blanks, or in a hyphen that may be the word's own. */
const GOES_ON = /(?:[\u2E80-\u9FFF\uF900-\uFAFF\uFF00-\uFF60]|\S[-\u2010\u00AD])$/;

/** What a row's lines have from here to there. */
function cellText(row: readonly Line[], from: number, to: number): string {
  let text = "";
  for (const { pieces } of row) {
    let end = Infinity;
    const found = pieces.filter(({ left }) => left >= from && left < to);
    if (text !== "" && found.length > 0 && !GOES_ON.test(text)) text += " ";
    for (const piece of found.toSorted((one, other) => one.left - other.left)) {
      text += piece.x - end > piece.size * WORD_GAP ? ` ${piece.text}` : piece.text;
      end = endOf(piece);
    }
    text = text.trimEnd();
  }
  return text.replace(/\s+/g, " ").trim();
}

/** Heads often stand on the left, and their numbers on the right, so that neither is above the other. */
function withHeads(rows: readonly (readonly string[])[]): string[][] {
  const [first = [], ...others] = rows;
  const head = [...first];
  const isMoved = first.map((name, at) => {
    if (name === "" || /\d/.test(name) || others.some((cells) => cells[at] !== "")) return false;
    const place = [at + 1, at - 1].find((each) => head[each] === "");
    if (place !== undefined) head[place] = name;
    return place !== undefined;
  });
  return [head, ...others].map((cells) => cells.filter((_, at) => !isMoved[at]));
}

/** Nothing where it can't be told which row or column a text is in. */
function tableText(rows: readonly (readonly Line[])[], blocks: readonly Area[]): string[] | undefined {
  const groups = rows.map((row) => columnsOf(piecesOf(row), COLUMN_GAP));
  const columns = columnsOf(
    rows.flatMap((row, at) => ((groups[at]?.length ?? 0) > 1 ? piecesOf(row) : [])),
    0.05,
  );
  const areSeveral = (row: readonly Line[]) => {
    const { top, bottom } = areaOf(piecesOf(row));
    const inRow = blocks.filter((block) => block.top > top - 1 && block.bottom < bottom + 1);
    return columns.filter((column) => inRow.filter((block) => isAbove(block, column)).length > 1).length > 1;
  };
  // Lines of two cells would come mixed, where other rows reach over the gap between them.
  const areInOne = (row: readonly Area[]) =>
    columns.some((column) => row.filter((group) => isAbove(group, column)).length > 1);
  if (groups.some(areInOne) || rows.some(areSeveral)) return undefined;
  const starts = [-Infinity, ...columns.slice(1).map(({ left }) => left), Infinity];
  const cells = rows.map((row, index) => {
    const area = areaOf(piecesOf(row));
    // What runs on below several columns is no cell of theirs.
    const first = columns.findIndex((column) => isAbove(column, area));
    const isText =
      groups[index]?.length === 1 && columns.filter((column) => isAbove(column, area)).length > 1;
    if (isText) return columns.map((_, at) => (at === first ? cellText(row, -Infinity, Infinity) : ""));
    return columns.map((_, at) => cellText(row, starts[at] ?? 0, starts[at + 1] ?? 0));
  });
  return withHeads(cells).map((row) => row.join(" | "));
}

/**
 * Many programs write a table's long cells behind all others, or the middle of a centred row before what is above it.
 * Nobody could tell then whose line it is, so such a table comes with one line for each row.
 */
function withWholeRows(lines: readonly Line[], pieces: readonly InkedText[]): readonly (Line | string)[] {
  const tables = tablesOf(lines);
  if (tables.length === 0) return lines;
  const rest = new Set(lines);
  return lines.flatMap((line, index): (Line | string)[] => {
    if (!rest.has(line)) return [];
    const table = tables.find(({ first }) => first === line);
    if (!table) return [line];
    const height = (table.bottom - table.top) / (table.rows - 1);
    const isInTable = (each: Line) =>
      rest.has(each) &&
      each.y > table.top - height &&
      each.y < table.bottom + height &&
      isAbove(table, areaOf(each.pieces));
    const found = lines.slice(index).filter(isInTable);
    if (found.every((each, at) => each.y > (found[at - 1]?.y ?? -Infinity) - 2)) return [line];
    const blocks = blocksOf(pieces);
    const rows = rowsOf(found, blocks);
    const inRows = new Set(rows.flat());
    const { top, bottom } = areaOf(piecesOf([...inRows]));
    // What stands beside the rows may be a column of theirs, such as dates, and would come behind them all.
    const isBesideRows = (each: Line) => !inRows.has(each) && each.y > top - 1 && each.y < bottom + 1;
    if (!inRows.has(line) || lines.some(isBesideRows)) return [line];
    const text = tableText(rows, blocks);
    if (!text) return [line];
    for (const each of inRows) rest.delete(each);
    return text;
  });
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
  const lines = withWholeRows(linesOf(pieces), pieces).map((line) => {
    if (typeof line === "string") return { text: line, columns: 2 };
    let [text, end, columns] = ["", left, 1];
    for (const piece of line.pieces.toSorted((one, other) => one.left - other.left)) {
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
