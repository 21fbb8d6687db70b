/*
 * Replaces a passage, given as lines of text, inside the XML of documents, slides, diagrams and
 * drawings. `editTexts` reads the parts into flows of text, and `findLines` looks the passage up
 * in a folded form and leads each match back to offsets in the flow. A `PassageEdit` for each
 * match then pairs old lines with new ones and records what to change, add or remove. The changes
 * of a part are gathered against its unchanged XML and applied together at the end, so offsets
 * stay valid meanwhile. Nothing is edited if the passage isn't found, or is found more than once
 * without `all`.
 */
import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { relationshipsOf, type ReadPart } from "../text/parts.ts";
import { foldText, NOTE_MARK, type FoldedText } from "./foldText.ts";
import { alignLines, passageLines, type PassageLine } from "./lines.ts";
import { dropLooseNotes } from "./looseNotes.ts";
import { newTable } from "./newTable.ts";
import { UnsupportedEdit, type EditedParts, type Passage } from "./passage.ts";
import {
  cellLike,
  cellText,
  columnsOf,
  isOnlyText,
  paragraphLike,
  rowLike,
  withParagraphs,
} from "./structure.ts";
import {
  paragraphIndexAt,
  readTextFlows,
  type Cell,
  type Paragraph,
  type Row,
  type TextFlow,
} from "./textFlow.ts";
import { WordLooks, type NewParagraph } from "./wordLooks.ts";
import { XmlChanges } from "./xmlChanges.ts";

/** Changes passages of Word documents and slides. */

const TEXT_PART =
  /^(?:word\/(?:document|header|footer|footnotes|endnotes)\d*|ppt\/(?:slides|notesSlides)\/\w+|(?:word|ppt)\/diagrams\/(?:data|drawing)\d*|xl\/(?:drawings|charts)\/\w+)\.xml$/;
/** The same may stand above the first and the other pages. */
const MARGIN = /^word\/(?:header|footer)/;
/**
 * As first line of a passage, "## Slide 3" says where to look. It is cut off before the search, as
 * no slide has it as text.
 */
const SLIDE_LINE = /^\s*## Slide (\d+)(?: \(hidden\))?[^\S\n]*(?:\n|$)/;

/** Where an old line stands in the flow's text. */
interface Place {
  /**
   * Offsets into the flow's text, not into the XML. `to` is the end, exclusive.
   */
  readonly from: number;
  readonly to: number;
  /** Whether the sign or number before it was typed. */
  readonly hasMarker: boolean;
  /** Whether even a heading's signs were typed. */
  readonly hasSigns: boolean;
}

/** What stands there of a line as it was read. */
const storedText = ({ hasMarker, hasSigns }: Place, { text, marker }: PassageLine): string =>
  hasSigns ? text : hasMarker ? text.replace(HEADING, "") : text.slice(marker.length);

/**
 * A heading's level is read from its style, so `storedText` cuts these signs off unless they were
 * typed.
 */
const HEADING = /^#{1,6} +/;

/** Signs and numbers that nobody has typed stand only where a paragraph begins. */
const isAtStart = ({ text }: TextFlow, { from }: Place) =>
  /(?:^|\n)\s*$/.test(text.slice(Math.max(0, from - 20), from));

/** As a passage of many lines has them. Within a line, the blanks around its words count. */
function foldedLine({ text, marker, cells }: PassageLine): readonly [marker: string, rest: string] {
  // Marker and words are folded apart, as the length of the marker holds just for the unfolded
  // text.
  const [start, rest] = [marker, text.slice(marker.length)].map((part) => foldText(part).text) as [
    string,
    string,
  ];
  return [start, cells ? rest.trim() : rest];
}

/** The empty row below or above another one. Forms have them to be filled in. */
function emptyRowBeside(flow: TextFlow, place: Place | undefined, step: 1 | -1): Place | undefined {
  const row = place && flow.paragraphs[paragraphIndexAt(flow, place.from)]?.row;
  // Above the first row or below the last one there is no row, which gives undefined here.
  const beside = row?.table.rows[row.table.rows.indexOf(row) + step]?.cells.flatMap(
    ({ paragraphs }) => paragraphs,
  );
  const [first] = beside ?? [];
  // A single cell with text in it is enough to rule the row out.
  if (!first || beside?.some(({ from, to }) => flow.text.slice(from, to).trim() !== "")) return undefined;
  // An empty range at the row's first paragraph, enough for `#rowAt` to find the row by.
  return { from: first.from, to: first.from, hasMarker: true, hasSigns: true };
}

function findLines(
  flow: TextFlow,
  folded: FoldedText,
  lines: readonly PassageLine[],
  areMarkersTyped: boolean,
): Place[][] {
  // Blank lines can't be searched for. They are left out of the pattern, and `at` remembers where
  // the others belong.
  const filled = lines
    .map(foldedLine)
    .flatMap(([marker, rest], at) => (marker + rest ? [{ at, marker, rest }] : []));
  // An empty pattern would match everywhere.
  if (filled.length === 0) return [];
  // Every line adds two groups, one for a typed marker and one for its words, so line n has groups
  // 2n+1 and 2n+2. With typed markers the first stays empty and the second has it all.
  const patterns = filled.map((line) => {
    const [marker, rest] = [line.marker, line.rest].map(escapePattern) as [string, string];
    return areMarkersTyped ? `()(${marker}${rest})` : `(${marker.replace(HEADING, "")})?(${rest})`;
  });
  const found: Place[][] = [];
  // The flag "d" gives the offsets of the groups, which `folded.starts` and `folded.ends` lead
  // back to the unfolded text.
  for (const { indices } of folded.text.matchAll(new RegExp(patterns.join(" "), "dg"))) {
    const places: (Place | undefined)[] = lines.map(() => undefined);
    for (const [group, { at, marker }] of filled.entries()) {
      const typed = indices?.[2 * group + 1];
      const [start, end] = indices?.[2 * group + 2] ?? [0, 0];
      // A match of the folded characters 10 to 15, end exclusive, runs from `starts[10]` to
      // `ends[14]`. A typed marker belongs to the place.
      const place = {
        from: folded.starts[typed?.[0] ?? start] ?? 0,
        to: folded.ends[end - 1] ?? 0,
        hasMarker: areMarkersTyped || typed !== undefined,
        hasSigns: areMarkersTyped,
      };
      // Where "1. Scope" is looked for and no number was typed, "Scope" counts at the start of a
      // line but not within "see Scope".
      const isWhole = areMarkersTyped || marker === "" || (place.hasMarker && !HEADING.test(marker));
      if (isWhole || isAtStart(flow, place)) places[at] = place;
    }
    // Blank lines take the empty rows beside a line that was found. Going down first and then up
    // lets several in a row be filled, each from the one before.
    for (const at of places.keys()) places[at] ??= emptyRowBeside(flow, places[at - 1], 1);
    for (const at of [...places.keys()].toReversed()) places[at] ??= emptyRowBeside(flow, places[at + 1], -1);
    // A match with even one line that has no place is dropped.
    if (places.every((place) => place !== undefined)) found.push(places);
  }
  return found;
}

function refuseMovedNotes(old: string, text: string): void {
  const marks: readonly string[] = old.match(NOTE_MARK) ?? [];
  let next = 0;
  for (const mark of text.match(NOTE_MARK) ?? []) {
    // Searches on behind the mark found last, so the marks must keep their order. Of the old marks
    // A and B, "B A" fails at A, and so does "A A" at the second. Leaving one out is fine.
    next = marks.indexOf(mark, next) + 1;
    if (next === 0)
      throw new UnsupportedEdit(
        `Notes and comments can't be moved: leave the paragraph with ${mark} where it is, and move those around it.`,
      );
  }
}

/** A flow's one passage, as it stands and as it is to be. */
class PassageEdit {
  /**
   * As it was read. Edits never change it, so offsets into it hold throughout.
   */
  readonly #xml: string;
  readonly #flow: TextFlow;
  readonly #changes: XmlChanges;
  readonly #old: readonly PassageLine[];
  /**
   * Goes by the same index as `#old`.
   */
  readonly #places: readonly Place[];
  /** Of a Word document. */
  readonly #looks: WordLooks | undefined;
  /** The old lines below which paragraphs were added. */
  readonly #followed = new Set<number | undefined>();
  /** What cells hold that went on with one above, and stand for themselves now. */
  readonly #parted = new Map<Cell, string>();

  constructor(
    xml: string,
    flow: TextFlow,
    changes: XmlChanges,
    old: readonly PassageLine[],
    places: readonly Place[],
    looks: WordLooks | undefined,
  ) {
    this.#looks = looks;
    this.#xml = xml;
    this.#flow = flow;
    this.#changes = changes;
    this.#old = old;
    this.#places = places;
  }

  replaceWith(lines: readonly PassageLine[]): void {
    const wordsOf = ({ text, marker }: PassageLine) => text.slice(marker.length);
    // Lines are compared without their markers, so items that only get new numbers still pair up
    // with their old lines.
    const pairs = alignLines(this.#old.map(wordsOf), lines.map(wordsOf));
    // Whether the passage has rows of an existing table. If not, lines with cells are gathered to
    // become new tables.
    const hasRows = this.#old.some((_, at) => this.#rowAt(at));
    const newRows: (readonly string[])[] = [];
    // The old line passed last, below which new ones go. It is undefined as long as they belong
    // above the passage.
    let last: number | undefined;
    for (const [old, at] of pairs) {
      const line = at === undefined ? undefined : lines[at];
      refuseMovedNotes(this.#old[old ?? -1]?.text ?? "", line?.text ?? "");
      if (line?.cells && !hasRows) {
        // A row that stands apart begins another table, so those gathered so far are written
        // first. `splice(0)` hands them over and empties the list.
        if (line.isApart) this.#addTable(newRows.splice(0), last);
        newRows.push(line.cells);
        // The words in whose place the table comes.
        if (old !== undefined) this.#remove((last = old));
        continue;
      }
      // The gathered rows come before this line, so their table has to be added first.
      this.#addTable(newRows.splice(0), last);
      if (old === undefined) this.#add(line as PassageLine, last);
      else if (line && lines.length > 1 && line.text === this.#old[old]?.text.trim()) {
        // Only of a single line, the blanks around its words count.
      } else if (line && !this.#isEmptied(old, line)) this.#change(old, line);
      else this.#remove(old);
      // An added line has no old one, so several in succession refer to the same line above.
      last = old ?? last;
    }
    this.#addTable(newRows, last);
    // Kept until the end, because later lines may still hand these cells down or remove their row.
    for (const [{ start, end }, xml] of this.#parted) this.#changes.replaceElement(start, end, xml);
  }

  /** Whether only the sign or number of a list's item is left, which nobody has typed. */
  #isEmptied(at: number, line: PassageLine): boolean {
    // If "1. Scope" becomes "1." and the number comes from the list, the item is removed and not
    // left with a typed "1.".
    const [marker = "", place] = [this.#old[at]?.marker.trim(), this.#places[at]];
    return marker !== "" && place?.hasMarker === false && line.text.trim() === marker;
  }

  #paragraphAt(place: Place | undefined): Paragraph | undefined {
    return place && this.#flow.paragraphs[paragraphIndexAt(this.#flow, place.from)];
  }

  #rowAt(at: number): Row | undefined {
    return this.#old[at]?.cells && this.#paragraphAt(this.#places[at])?.row;
  }

  #change(at: number, line: PassageLine): void {
    const [old, place, row] = [this.#old[at], this.#places[at], this.#rowAt(at)];
    if (!old || !place || old.text === line.text) return;
    const columns = row && columnsOf(row);
    // With equal numbers of columns, cells are changed one by one and those that stay as they were
    // aren't touched. Otherwise the line is replaced as a whole.
    if (columns && old.cells?.length === columns.length && line.cells?.length === columns.length) {
      for (const [column, cell] of columns.entries()) {
        const [first, end] = [cell?.paragraphs[0], cell?.paragraphs.at(-1)];
        const [before, text] = [old.cells[column] ?? "", line.cells[column] ?? ""];
        if (before === text) continue;
        // A merged cell can leave a column without a cell, and text for it has nowhere to go.
        if (!cell || !first || !end) throw new UnsupportedEdit(`There is no cell of its own for “${text}”.`);
        // Text can't be put into a cell that merely continues one above, as what shows there
        // belongs to the upper cell.
        if (cell.goesOn || this.#parted.has(cell)) {
          this.#part(row, column, cell, text);
          continue;
        }
        this.#changes.replaceText(this.#flow, first.from, end.to, before, text);
      }
      return;
    }
    // Both texts lose the same untyped markers, so a list's number doesn't end up as words.
    const [before, text] = [storedText(place, old), storedText(place, line)];
    this.#changes.replaceText(this.#flow, place.from, place.to, before, text);
  }

  /** Gives a cell that goes on with the one above a text of its own. */
  #part(row: Row, column: number, cell: Cell, text: string): void {
    const { rows } = row.table;
    const above = rows.slice(0, rows.indexOf(row)).map((each) => columnsOf(each)[column]);
    // The nearest cell above that doesn't go on with another is the one whose text shows here.
    const first = above.findLast((each) => each?.goesOn === false);
    const xml = this.#parted.get(cell) ?? (first && this.#xml.slice(first.start, first.end));
    // Blank, or the same text as the merged cell, means that nothing is to be parted.
    if (text === "" || !xml || cellText(xml) === text) return;
    this.#refuseOnSlide(row);
    cell.goesOn = false;
    this.#parted.set(cell, cellLike(xml, text));
  }

  /** Slides count the rows of a merged cell where it begins. */
  #refuseOnSlide({ start, end }: Row): void {
    // Matches the attributes of slide tables. Word marks merged cells by an element, so its rows
    // get past this.
    if (/\s(?:rowSpan|vMerge)="/.test(this.#xml.slice(start, end)))
      throw new UnsupportedEdit(
        "Its cells are merged with those of other rows: only the user can part them.",
      );
  }

  /** What stands once for several rows goes on standing there for those that stay. */
  #handDown(row: Row): void {
    this.#refuseOnSlide(row);
    const { rows } = row.table;
    // The last row has none below and is compared with itself, where no cell both begins and goes
    // on, so nothing is handed down.
    const below = columnsOf(rows[rows.indexOf(row) + 1] ?? row);
    for (const [column, cell] of columnsOf(row).entries()) {
      const next = below[column];
      // Only a cell that begins here and continues below is passed on. When "North" spans rows 2
      // to 4 and row 2 goes, row 3 gets the cell and row 4 goes on with that one.
      if (!cell || cell.goesOn || !next?.goesOn) continue;
      next.goesOn = false;
      this.#parted.set(next, this.#parted.get(cell) ?? this.#xml.slice(cell.start, cell.end));
    }
    // The row is taken out whole, so a change to one of its cells would fall inside the removed
    // range.
    for (const cell of row.cells) this.#parted.delete(cell);
  }

  #remove(at: number): void {
    const [place, row] = [this.#places[at], this.#rowAt(at)];
    const paragraph = this.#paragraphAt(place);
    if (!place || !paragraph) return;
    if (row) {
      const { rows } = row.table;
      // Has to come before the `splice`, as it finds the next row by this row's position.
      this.#handDown(row);
      rows.splice(rows.indexOf(row), 1);
      // There is no table without rows.
      const { start, end } = rows.length > 0 ? row : row.table;
      return this.#changes.replaceElement(start, end, "");
    }
    const { text } = this.#flow;
    // Whether the paragraph has no words besides this line.
    const isWhole = !(text.slice(paragraph.from, place.from) + text.slice(place.to, paragraph.to)).trim();
    // A paragraph with more than text, such as a picture, stays and loses just its words.
    if (isWhole && isOnlyText(this.#xml.slice(paragraph.start, paragraph.end)))
      return this.#changes.replaceElement(paragraph.start, paragraph.end, "");
    // A line within a paragraph takes the break before it along: removing "b" from "a\nb\nc"
    // leaves "a\nc".
    const from = text[place.from - 1] === "\n" && place.from > paragraph.from ? place.from - 1 : place.from;
    this.#changes.replaceText(this.#flow, from, place.to, text.slice(from, place.to), "");
  }

  /** Adds a line below an old one, or above the passage, that looks like the nearest of its kind. */
  #add(line: PassageLine, last: number | undefined): void {
    const distance = (at: number) => Math.abs(at - (last ?? 0));
    // With five old lines and `last` at 2, the order is 2, 1, 3, 0, 4. At equal distance the upper
    // one comes first, as sorting is stable.
    const nearest = Array.from(this.#old.keys()).toSorted((one, other) => distance(one) - distance(other));
    if (line.cells) this.#addRow(line.cells, nearest, last);
    else this.#addParagraph(line, nearest, last);
  }

  #addRow(cells: readonly string[], nearest: readonly number[], last = -1): void {
    const like = nearest.find((at) => this.#rowAt(at)) ?? -1;
    const row = this.#rowAt(like);
    if (!row)
      throw new UnsupportedEdit("Tables can't be added, only rows to one: give the row above in old, too.");
    const { rows } = row.table;
    let above = rows.indexOf(row);
    // No row comes between those that share a cell, unless it shares it, too.
    while (columnsOf(rows[above + 1] ?? row).some((cell, column) => cell?.goesOn && cells[column]))
      above += 1;
    // The new row goes below a model row at or above `last`, and above one that stands further
    // down. Above the passage `last` is -1, so it comes before the model.
    const place = like <= last ? (rows[above] ?? row).end : row.start;
    // An empty range inserts without replacing. The copy of the model row brings its looks.
    this.#changes.replaceElement(place, place, rowLike(this.#xml.slice(row.start, row.end), cells));
  }

  #addParagraph(line: PassageLine, nearest: readonly number[], last: number | undefined): void {
    // Old lines whose marker has the same form: "2. " and "10. " both come to "1. ".
    const alike = nearest.filter((at) => {
      const old = this.#old[at];
      return old && !old.cells && kindOf(old) === kindOf(line);
    });
    // An item of the same depth is the best model. Without one, a Word document is searched for a
    // look before another depth is taken.
    const same = alike.find((at) => this.#old[at]?.depth === line.depth);
    const [place, beside] = [this.#places[last ?? 0], this.#paragraphAt(this.#places[last ?? 0])];
    if (!place || !beside) return;
    const found = same === undefined ? this.#looks?.find(this.#xml, this.#flow, beside, line) : undefined;
    const { template, text } =
      found ?? this.#paragraphLike(line, same ?? alike[0] ?? nearest.find((at) => !this.#rowAt(at)) ?? 0);
    const table = this.#rowAt(last ?? 0)?.table;
    const rest = this.#flow.text.slice(place.to, beside.to).trim();
    const hasLines = this.#flow.text.slice(beside.from, beside.to).includes("\n");
    // Whether the new line belongs into the paragraph above, after a line break. It does if that
    // paragraph has words behind the place, or consists of lines itself and no paragraph was added
    // below it yet.
    const isLine = rest !== "" || (hasLines && !line.isApart && !this.#followed.has(last));
    if (last !== undefined && !table && isLine)
      return this.#changes.replaceText(this.#flow, place.to, place.to, "", `\n${text}`);
    const before =
      this.#flow.text.slice(beside.from, place.from) + /^\s*/.exec(this.#flow.text.slice(place.from))?.[0];
    // The passage begins within a paragraph, so a line above it must go between the words in front
    // and the passage.
    if (last === undefined && !table && before.trim() !== "") {
      // If just a break and blanks come before, the text goes right behind the break: for
      // "Intro:\n " that is offset 7. Otherwise it goes directly before the passage's words.
      const start = beside.from + (/\n[^\S\n]*$/.test(before) ? before.lastIndexOf("\n") + 1 : before.length);
      return this.#changes.replaceText(this.#flow, start, start, "", `${text}\n`);
    }
    this.#insertBeside(paragraphLike(template, text), last);
  }

  #paragraphLike(line: PassageLine, like: number): NewParagraph {
    const { start, end } = this.#paragraphAt(this.#places[like]) ?? { start: 0, end: 0 };
    const template = this.#xml.slice(start, end);
    // No heading is typed with the signs that it is read with.
    const isTyped = this.#places[like]?.hasMarker;
    // A number from the list's settings would show twice if it were typed as well, so the marker
    // is cut off unless the model line has a typed one.
    return { template, text: isTyped ? line.text.replace(HEADING, "") : line.text.slice(line.marker.length) };
  }

  /** Below the paragraph or table of an old line, or above the passage. */
  #insertBeside(xml: string, last: number | undefined): void {
    // Next to a row the whole table counts, so that the paragraph doesn't land in one of its
    // cells.
    const { start, end } = this.#rowAt(last ?? 0)?.table ??
      this.#paragraphAt(this.#places[last ?? 0]) ?? { start: 0, end: 0 };
    const place = last === undefined ? start : end;
    // Tells `#addParagraph` that the next line below the same old one needs a paragraph, too, or
    // it would slip in above this one.
    this.#followed.add(last);
    this.#changes.replaceElement(place, place, xml);
  }

  #addTable(rows: readonly (readonly string[])[], last: number | undefined): void {
    const [place, beside] = [this.#places[last ?? 0], this.#paragraphAt(this.#places[last ?? 0])];
    // Without rows there is nothing to do, so `replaceWith` can call this before any line.
    if (!place || !beside || rows.length === 0) return;
    // `#looks` is there for Word parts alone, and a place within a table's cell is refused as
    // well.
    if (!this.#looks || beside.row)
      throw new UnsupportedEdit(
        "Tables can't be added there, only rows to one: give the row above in old, too.",
      );
    if (this.#flow.text.slice(place.to, beside.to).trim() !== "")
      throw new UnsupportedEdit("A table stands between paragraphs: give the whole one above it in old.");
    // Two tables without anything between them become one, and none may end a cell or a box.
    const isBeforeText =
      last === undefined || /^\s*<w:p[\s/>]/.test(this.#xml.slice(beside.end, beside.end + 40));
    this.#insertBeside(newTable(this.#xml, this.#flow, beside, rows) + (isBeforeText ? "" : "<w:p/>"), last);
  }
}

/** Headings of one level, or items that are numbered in the same way. */
const kindOf = ({ marker }: PassageLine) => marker.replace(/[\p{L}\p{N}]+/gu, "1");

function slideParts(read: ReadPart, number: number): readonly string[] {
  const parts = relationshipsOf(read, "ppt/presentation.xml");
  // Slides are numbered from 1 by their order in this list, not by the names of their parts.
  const slide = Array.from(new XmlScanner("sldId").all(read("ppt/presentation.xml")), attributesOf)[
    number - 1
  ];
  const part = parts.find(({ id }) => id === slide?.get("r:id"))?.target;
  // A number beyond the last slide leaves nothing to search, and the passage counts as not found.
  if (part === undefined) return [];
  // An agenda has links to other slides.
  const own = relationshipsOf(read, part).filter(({ type }) => type !== "slide");
  return [part, ...own.map(({ target }) => target)];
}

interface FoundFlow {
  readonly flow: TextFlow;
  /**
   * One entry for each time the passage was found, with a place for every old line.
   */
  readonly matches: readonly (readonly Place[])[];
  /** It repeats what counts elsewhere. */
  readonly isCopy: boolean;
}

interface FoundPart {
  readonly name: string;
  readonly xml: string;
  readonly found: readonly FoundFlow[];
}

/**
 * Copies are changed along with the rest but don't count, so a passage that is merely repeated
 * isn't taken for ambiguous.
 */
const countOf = (parts: readonly FoundPart[]): number =>
  parts
    .flatMap(({ found }) => found)
    .reduce((count, { isCopy, matches }) => count + (isCopy ? 0 : matches.length), 0);

/** Whether nothing stands behind them on their last line. */
const isWhole = ({ text }: TextFlow, places: readonly Place[]): boolean =>
  /^\s*?(?:\n|$)/.test(text.slice(places.at(-1)?.to));

/** Whoever gives "## Prices" means the heading, not the list's item "Prices include tax". */
function preferWhole(parts: readonly FoundPart[]): readonly FoundPart[] {
  const only = parts.map((part) => ({
    ...part,
    found: part.found.map((each) => ({
      ...each,
      matches: each.matches.filter((places) => isWhole(each.flow, places)),
    })),
  }));
  // If no match ends its line, the passage may be a part of one, and the matches stay as they
  // were.
  return countOf(only) > 0 ? only : parts;
}

export function editTexts(
  read: ReadPart,
  names: readonly string[],
  { old: given, new: replacement, all = false }: Passage,
): EditedParts {
  const slide = SLIDE_LINE.exec(given)?.[1];
  const [old = [], text = []] = [given, replacement].map((each) =>
    passageLines(slide === undefined ? each : each.replace(SLIDE_LINE, "")),
  );
  // With no lines to look for, there is nothing to find.
  if (old.length === 0) return { count: 0, parts: new Map() };
  const stored = (slide === undefined ? names : slideParts(read, Number(slide)))
    .filter((name) => TEXT_PART.test(name))
    .map((name) => {
      const xml = read(name);
      const { main, copies } = readTextFlows(xml);
      return { name, xml, flows: [main, copies].map((flow) => ({ flow, folded: foldText(flow.text) })) };
    });

  function findPassage(areMarkersTyped: boolean): FoundPart[] {
    // Begun anew for each search, or the second would take every header for a copy.
    const margins = new Set<string>();
    return stored.map(({ name, xml, flows }) => {
      // Older programs draw a diagram by what was entered, others show it as it was drawn last.
      const drawing = name.replace("/data", "/drawing");
      // With a drawing beside it, the diagram's data is changed too but doesn't count.
      const isRepeated = drawing !== name && names.includes(drawing);
      const found = flows.map(({ flow, folded }, at): FoundFlow => {
        const isCopy = at > 0 || isRepeated || margins.has(flow.text);
        // Noted after the check, so the first header with a text counts and later ones with the
        // same text are copies.
        if (MARGIN.test(name)) margins.add(flow.text);
        return { flow, isCopy, matches: findLines(flow, folded, old, areMarkersTyped) };
      });
      return { name, xml, found };
    });
  }

  const typed = findPassage(true);
  // Signs such as "1. " or "## " are first taken as typed. Only if that finds nothing are they
  // taken for numbers and headings that the text doesn't have.
  const parts = countOf(typed) > 0 ? typed : preferWhole(findPassage(false));
  const count = countOf(parts);
  // The count goes back without any parts, so the caller can tell "not found" from "found several
  // times".
  if (count === 0 || (count > 1 && !all)) return { count, parts: new Map() };
  // Looks for a mark that the old passage lacks before anything is edited.
  const added = replacement.match(NOTE_MARK)?.find((mark) => !given.includes(mark));
  if (added !== undefined)
    throw new UnsupportedEdit(`Notes and comments can't be added: ${added} is none that stands there.`);
  const edited = new Map<string, string>();
  for (const { name, xml, found } of parts) {
    if (found.every(({ matches }) => matches.length === 0)) continue;
    // One for the whole part, as all matches in it have offsets into the same XML.
    const changes = new XmlChanges(xml);
    const looks = name.startsWith("word/") ? new WordLooks(read) : undefined;
    for (const { flow, matches } of found)
      for (const places of matches) new PassageEdit(xml, flow, changes, old, places, looks).replaceWith(text);
    edited.set(name, withParagraphs(changes.apply()));
  }
  // Comes after the loop, when `edited` has all changed parts.
  dropLooseNotes(read, edited);
  return { count, parts: edited };
}
