/*
 * Turns the text meant for a spreadsheet cell into that cell's XML. `write` tries the text as
 * blank, formula, boolean and number in that order and falls back to words, so an earlier match
 * wins. Numbers are read with regard to the cell that stood there or above, whose style is kept
 * unless the value would look like something else in it; then a look is added to the workbook's
 * styles. Doubtful readings leave a note in `remarks`, and refused formulas throw
 * `UnsupportedEdit`.
 */
import type { CellReader, StoredCell } from "@corvane/client-sdk/documents/spreadsheet/cells.ts";
import { DAYS_UNTIL_1904 } from "@corvane/client-sdk/documents/spreadsheet/numberFormats.ts";
import { isDateFormat, isTimeFormat } from "@corvane/client-sdk/documents/spreadsheet/formulas/formats.ts";
import { storedFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/names.ts";
import { formulaChecker } from "@corvane/client-sdk/documents/spreadsheet/formulas/syntax.ts";
import { dayNumber } from "@corvane/client-sdk/documents/spreadsheet/formulas/values.ts";
import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { REACHES_OUT, readCell, type DecimalMark, type Notation } from "../make/cellValues.ts";
import { UnsupportedEdit } from "./passage.ts";
import type { SheetCell } from "./sheet.ts";
import { paragraphLike } from "./structure.ts";
import type { WorkbookParts } from "./workbookParts.ts";

const notation = (mark: DecimalMark): Notation => ({
  decimals: { mark, hasThree: true },
  unsure: [],
  hasBrackets: true,
  isMonthFirst: undefined,
});
/** As agents read a workbook. */
const WITH_POINT = notation(".");
/** As many of their users write. */
const WITH_COMMA = notation(",");

/** In some countries they are thousands, in others decimals. */
const THREE_DIGITS = /^\D*[1-9]\d{0,2}[.,]\d{3}(?!\d|[.,]\d)/;

/** Whether one may have taken the place of the other. */
const isNear = (one: number, other: number) => Math.abs(Math.log10(Math.abs(one / other))) < 1;

/**
 * What a text comes to: the number to store, and the number format that its wording implies.
 */
interface NumberAsWritten {
  readonly value: number;
  readonly format: string;
}

/** As in "Sales[Price]" and "Sales[[#This Row],[Price]]". */
const TABLE_COLUMN = /[\p{L}_][\p{L}\p{N}_.]*\[(?:[^[\]]|\[[^[\]]*\])*\]/gu;
/**
 * Phonetic hints have text of their own inside a shared string, which would get mixed up with the
 * words to be replaced.
 */
const READING_AIDS = /<(?:rPh\b[^]*?<\/rPh>|phoneticPr\b[^<>]*\/>)/g;

const STYLES = "xl/styles.xml";
/**
 * Ids below this are set aside for built-in formats.
 */
const FIRST_OWN_FORMAT = 164;
const scan = {
  format: new XmlScanner("numFmt"),
  looks: new XmlScanner("cellXfs"),
  look: new XmlScanner("xf"),
  string: new XmlScanner("si"),
};

/** Adds a look to the workbook that differs from another only in how it shows numbers, and gives its index. */
function styleWithFormat(parts: WorkbookParts, style: number, format: string): number {
  // Set inside the callback, so the returned index relies on `change` having run it by then.
  let index = style;
  parts.change(STYLES, (xml) => {
    const ids = Array.from(scan.format.all(xml), (each) => Number(attributesOf(each).get("numFmtId")));
    // One above the highest id in use: 164 and 170 give 171, and none at all gives 164.
    const id = Math.max(FIRST_OWN_FORMAT, ...ids.map((each) => each + 1));
    // Some files write their elements with a namespace prefix, as in "x:styleSheet". What is added
    // has to bear the same one.
    const prefix = /<(\w+:)?styleSheet/.exec(xml)?.[1] ?? "";
    const added = `<${prefix}numFmt numFmtId="${id}" formatCode="${escapeHtml(format)}"/>`;
    const withFormat = /<(?:\w+:)?numFmts[\s>]/.test(xml)
      ? xml.replace(/(<(?:\w+:)?numFmts)[^<>]*>/, `$1>${added}`)
      : xml.replace(
          /<(?:\w+:)?styleSheet[^<>]*>/,
          (start) => `${start}<${prefix}numFmts>${added}</${prefix}numFmts>`,
        );
    const looks = scan.looks.first(withFormat)?.content ?? "";
    const all = Array.from(scan.look.all(looks));
    const { attributes = "", content = "" } = all[style] ?? {};
    // Both attributes are set anew below, and XML allows none twice. The slash of a self-closing
    // element goes too, as the copy gets a closing tag.
    const kept = attributes.replace(/\s(?:numFmtId|applyNumberFormat)="[^"]*"|\s*\/$/g, "");
    const look = `<${prefix}xf${kept} numFmtId="${id}" applyNumberFormat="1">${content}</${prefix}xf>`;
    // Cells refer to looks by position from 0. The new one comes last, so after three looks it has
    // index 3 and the others keep theirs.
    index = all.length;
    // The attributes of `cellXfs` are dropped, since a count among them would be one short now.
    return withFormat.replace(
      /(<(?:\w+:)?cellXfs)[^<>]*>([^]*?)(?=<\/(?:\w+:)?cellXfs>)/,
      (_, start: string, others: string) => `${start}>${others}${look}`,
    );
  });
  return index;
}

const kindOf = (format = "") =>
  isDateFormat(format) ? "date" : isTimeFormat(format) ? "time" : format.includes("%") ? "share" : "number";

/** Whether a value would look like something else in its cell, as a date like 46143. */
function needsFormat(format: string, pattern: string | undefined): boolean {
  const kind = kindOf(format);
  // A plain 5 typed into a date or percent cell takes on that cell's format, while a date typed
  // into a plain cell brings its own.
  if (kind !== kindOf(pattern)) return kind !== "number";
  return pattern === undefined && format.includes('"');
}

/** Words what agents write into cells as a workbook stores it. */
export class CellWriter {
  /** What it has taken for something that it may not be. */
  readonly remarks: string[] = [];
  readonly #parts: WorkbookParts;
  readonly #reader: CellReader;
  readonly #check: (formula: string) => string | undefined;
  readonly #prefix: string;
  /**
   * Read when a reworded cell first needs it, then kept for the cells that follow.
   */
  #strings: readonly string[] | undefined;

  constructor(parts: WorkbookParts, reader: CellReader, sheetNames: readonly string[], prefix: string) {
    this.#parts = parts;
    this.#reader = reader;
    this.#check = formulaChecker(sheetNames, (name) => name);
    this.#prefix = prefix;
  }

  /** `like` is the cell as it was, or else the one above, whose look and kind the text takes on. */
  write(name: string, text: string, like?: StoredCell, old?: SheetCell): string {
    const part = (kind: string, content: string) =>
      `<${this.#prefix}${kind}>${content}</${this.#prefix}${kind}>`;
    const cell = (content: string, type = "", style = like?.style) =>
      `<${this.#prefix}c r="${name}"${style ? ` s="${style}"` : ""}${type}>${content}</${this.#prefix}c>`;
    // The emptied cell stays as an element, because its style would vanish with it.
    if (text === "") return cell("");
    // A lone "=" or a text that begins with "==" is no formula and goes on to the checks below.
    if (/^=\s*[^=\s]/.test(text))
      return this.writeFormula(name, storedFormula(this.#checked(name, text.slice(1).trim())), like);
    if (/^(?:TRUE|FALSE)$/.test(text)) return cell(part("v", text === "TRUE" ? "1" : "0"), ' t="b"');
    const number = this.#numberFor(name, text, like);
    // The words go into the cell itself. A shared string may serve other cells, so it isn't
    // changed.
    if (!number) return cell(part("is", this.#words(text, old)), ' t="inlineStr"');
    const { value, format } = number;
    const pattern = this.#reader.formats.patternOf(like?.style ?? 0);
    if (needsFormat(format, pattern))
      return cell(part("v", String(value)), "", styleWithFormat(this.#parts, like?.style ?? 0, format));
    // As where it is typed: both 7 and 0.07 are 7% there.
    const isShare = kindOf(pattern) === "share" && kindOf(format) !== "share" && Math.abs(value) >= 1;
    // In a percent cell, 1 is stored as 0.01, while 0.5 stays and shows as 50%. Rounding to 15
    // digits drops the noise that a binary division can leave.
    return cell(part("v", String(isShare ? Number((value / 100).toPrecision(15)) : value)));
  }

  /** Takes a formula as workbooks store it, unchecked. */
  writeFormula(name: string, formula: string, like?: StoredCell): string {
    // No result is stored beside the formula, so it has to be calculated when the workbook is
    // opened.
    const [prefix, style] = [this.#prefix, like?.style ? ` s="${like.style}"` : ""];
    const xml = `<${prefix}f>${escapeHtml(formula)}</${prefix}f>`;
    return `<${prefix}c r="${name}"${style}>${xml}</${prefix}c>`;
  }

  #checked(name: string, formula: string): string {
    const columns: string[] = [];
    // `push` returns the new length, so the first column becomes "_0_" and "SUM(Sales[Price])" is
    // checked as "SUM(_0_)". Both checks below see the formula without these brackets.
    const plain = formula.replace(TABLE_COLUMN, (column) => `_${columns.push(column) - 1}_`);
    if (REACHES_OUT.test(plain))
      throw new UnsupportedEdit(
        `${name} would get a formula that can reach other files, programs or the web. Only the user can enter it: =${formula}`,
      );
    const checked = this.#check(plain);
    if (checked === undefined)
      throw new UnsupportedEdit(`${name} would get a formula that no spreadsheet can read: =${formula}`);
    // Puts the table columns back by their number. A name of this form without a column behind it
    // stays as it is.
    return checked.replace(/\b_(\d+)_\b/g, (whole, at: string) => columns[Number(at)] ?? whole);
  }

  /** The words that stay keep their looks. */
  #words(text: string, old: SheetCell | undefined): string {
    // Position of the old shared string, or -1 where the cell held none and there are no looks to
    // keep.
    const index = old?.attributes.get("t") === "s" ? Number(/<v>(\d+)<\/v>/.exec(old.content)?.[1]) : -1;
    if (index >= 0)
      this.#strings ??= Array.from(
        scan.string.all(this.#parts.read("xl/sharedStrings.xml")),
        ({ content }) => content,
      );
    const stored = this.#strings?.[index]?.replace(READING_AIDS, "") ?? "";
    // Without runs the string has a single look, so one text element will do. `xml:space` keeps
    // the blanks at its ends.
    if (!/<r[\s>]/.test(stored))
      return `<${this.#prefix}t xml:space="preserve">${escapeHtml(toPlainText(text))}</${this.#prefix}t>`;
    // The runs are wrapped as a paragraph for `paragraphLike`, and the 3 and 4 characters of its
    // tags are cut off again.
    return paragraphLike(`<p>${stored}</p>`, text).slice(3, -4);
  }

  #numberFor(name: string, text: string, like: StoredCell | undefined): NumberAsWritten | undefined {
    // What looks like a number there may be a code.
    const isCode = like?.type === "text" && this.#read(like.value) !== undefined;
    if (isCode || this.#reader.formats.patternOf(like?.style ?? 0) === "@") return undefined;
    const shown = this.#shownAs(text, like);
    if (shown) return shown;
    const read = this.#read(text);
    // Without a number to compare with, the reading with a decimal point stands.
    if (like?.type !== "number") return read;
    const other = this.#read(text, WITH_COMMA);
    return read && other && THREE_DIGITS.test(text)
      ? this.#nearer(name, text, read, other, Number(like.value))
      : (read ?? other);
  }

  /** "1.250" is thousands where 1300 stood. Commas always are, as agents read them. */
  #nearer(name: string, text: string, read: NumberAsWritten, other: NumberAsWritten, beside: number) {
    // With 1300 beside it, "1.250" reads as 1.25 or 1250. Just 1250 is within a factor of ten, so
    // it is taken and a remark offers 1.25. If neither is near, the reading with a point is taken,
    // with a remark too.
    const isOther = isNear(other.value, beside);
    if (isNear(read.value, beside) || (text.includes(",") && !isOther)) return read;
    const [taken, left] = isOther && !text.includes(",") ? [other, read] : [read, other];
    // Three decimals would be as unclear again, so 1.234 is offered as 1.2340, which
    // `THREE_DIGITS` doesn't match.
    const plain = String(left.value).replace(/\.\d{3}$/, "$&0");
    this.remarks.push(`${name} is ${taken.value} now, from “${text}”. Write ${plain} if that is meant.`);
    return taken;
  }

  /** The number that such a cell shows as that text: 12 where its format says "12 kg", or -5 where it says "(5)". */
  #shownAs(text: string, like: StoredCell | undefined): NumberAsWritten | undefined {
    if (like?.type !== "number") return undefined;
    const [first = ""] = /\d[\d,]*(?:\.\d+)?(?:E[+-]\d+)?/.exec(text) ?? [];
    // `digits` joins whatever digits the text has, for formats that put signs between them.
    const [number, digits] = [Number(first.replaceAll(",", "")), Number(text.replace(/\D/g, ""))];
    const [day, time] = text.split(" ").map((part) => this.#read(part)?.value ?? Number.NaN);
    const [above, below] = text.split("/").map(Number);
    const values = [
      number,
      -number,
      ...[1e-2, 1e3, 1e6, 1e9].flatMap((unit) => [number * unit, -number * unit]),
    ];
    // Works backwards: each guess is shown in the cell's format, and the first that gives the very
    // text wins. So "5%" tries 5 and -5 before it gets to 0.05. The closing 1 and 0 are for
    // formats that show words instead of digits.
    const value = [...values, digits, (day ?? 0) + (time ?? 0), (above ?? 0) / (below ?? 1), 1, 0]
      .map((each) => Number(each.toPrecision(15)))
      .find((each) => this.#show(each, like) === text.trim());
    // With the cell's own pattern as format, `needsFormat` finds no difference and the style
    // stays.
    return value === undefined
      ? undefined
      : { value, format: this.#reader.formats.patternOf(like.style) ?? "" };
  }

  #show(value: number, { style }: StoredCell): string | undefined {
    // Guesses from parts that aren't there come out as NaN and must not match.
    if (!Number.isFinite(value)) return undefined;
    return this.#reader.show({ style, type: "number", value: String(value), lacksResult: false }).text.trim();
  }

  #read(text: string, written = WITH_POINT): NumberAsWritten | undefined {
    const { value, formula, format = "" } = readCell(text, written);
    if (typeof value === "number") return { value, format };
    // Dates come as a DATE formula and are stored as day numbers. Words and other formulas give
    // undefined.
    const [, year, month, day] = /^DATE\((\d+),(\d+),(\d+)\)$/.exec(formula ?? "") ?? [];
    if (!year) return undefined;
    const days = dayNumber(Number(year), Number(month), Number(day));
    return { value: this.#reader.countsFrom1904 ? days - DAYS_UNTIL_1904 : days, format };
  }
}
