import { format, getFormatDateInfo, getFormatFromId } from "numfmt";
import { attributesOf, XmlScanner } from "../xml.ts";

const scan = {
  formats: new XmlScanner("numFmts"),
  format: new XmlScanner("numFmt"),
  cells: new XmlScanner("cellXfs"),
  cell: new XmlScanner("xf"),
};

/** Old workbooks of Macs count their days from 1904. */
export const DAYS_UNTIL_1904 = 1462;
const DAYS_UNTIL_YEAR_10000 = 2_958_466;
const GENERAL = "General";
const [ISO_DATE, ISO_DATE_AND_TIME] = ["yyyy-mm-dd", "yyyy-mm-dd hh:mm:ss"];

/** Such a date is shown in the order that its reader's computer is set to, so it must read the same to everybody. */
function withFixedOrder(id: number, pattern: string): string {
  const isBuiltIn = id === 14 || (id >= 27 && id <= 36) || (id >= 50 && id <= 58);
  if (id === 22) return "yyyy-mm-dd hh:mm";
  const isReaders = isBuiltIn || /^\[\$-F800\]/i.test(pattern);
  return isReaders && getFormatDateInfo(pattern).type === "date" ? ISO_DATE : pattern;
}

/** The language after a currency names only where the currency is from. */
const withoutCurrencyLanguage = (pattern: string) =>
  pattern.replace(/\[\$([^\]-]+)-[^\]]*\]/g, (_, symbol: string) => `[$${symbol}]`);

export interface ShownValue {
  readonly text: string;
  /** What is stored, where the text shows less of it. */
  readonly exact?: string;
}

/** Most numbers are whole, and have so few digits that rounding, which takes long, leaves them as they are. */
const rounded = (value: number, digits: number) =>
  Number.isInteger(value) && Math.abs(value) < 10 ** digits ? value : Number(value.toPrecision(digits));

/** Whether a reader could tell the number from its text. */
function showsAll(text: string, value: number): boolean {
  const [shown, exact] = [Number(text.replace(/[^\d.]/g, "")), Math.abs(rounded(value, 12))];
  return rounded(shown, 12) === exact || rounded(shown / 100, 12) === exact;
}

/** The formats of most amounts, such as "0", "0.00" and "#,##0.00". */
const PLAIN_FORMAT = /^(#,##)?0(?:\.(0+))?$/;

/** A number that such a format shows whole needs none of the library's rounding, which takes long. */
function plainNumber(value: number, pattern: string): string | undefined {
  const [isPlain, groups, zeros = ""] = PLAIN_FORMAT.exec(pattern) ?? [];
  const [, whole, decimals = ""] = /^(\d{1,15})(?:\.(\d+))?$/.exec(String(Math.abs(value))) ?? [];
  if (!isPlain || !whole || decimals.length > zeros.length) return undefined;
  let digits = whole;
  for (let at = groups ? whole.length - 3 : 0; at > 0; at -= 3)
    digits = `${digits.slice(0, at)},${digits.slice(at)}`;
  return `${value < 0 ? "-" : ""}${digits}${zeros && `.${decimals.padEnd(zeros.length, "0")}`}`;
}

/** Without the rounding errors of binary fractions. */
const withoutNoise = (value: number) => rounded(value, 15);

/**
 * Words a workbook's values as its formats say. With `areDatesFixed`, every date reads as 2026-05-12, whatever order
 * of day and month the workbook shows.
 */
export class NumberFormats {
  readonly #patterns: readonly (string | undefined)[];
  readonly #countsFrom1904: boolean;
  readonly #areDatesFixed: boolean;
  readonly #dateTypes = new Map<string, string>();
  readonly #changesTexts = new Map<string, boolean>();

  constructor(styles: string, countsFrom1904: boolean, areDatesFixed: boolean) {
    this.#countsFrom1904 = countsFrom1904;
    this.#areDatesFixed = areDatesFixed;
    const own = new Map(
      Array.from(scan.format.all(scan.formats.first(styles)?.content ?? ""), (element) => {
        const attributes = attributesOf(element);
        return [Number(attributes.get("numFmtId")), attributes.get("formatCode") ?? ""];
      }),
    );
    const known = new Map<number, string>();
    this.#patterns = Array.from(scan.cell.all(scan.cells.first(styles)?.content ?? ""), (element) => {
      const id = Number(attributesOf(element).get("numFmtId") ?? 0);
      const pattern =
        known.get(id) ?? withFixedOrder(id, withoutCurrencyLanguage(own.get(id) ?? getFormatFromId(id)));
      known.set(id, pattern);
      return pattern.toLowerCase() === "general" ? undefined : pattern;
    });
  }

  /** Nothing for a cell whose number is shown as it is. */
  patternOf(style: number): string | undefined {
    return this.#patterns[style];
  }

  /** A formula's cell without a format shows dates, times, shares and amounts as such, by the `pattern` of its sources. */
  patternOfResult(value: number, pattern: string | undefined): string | undefined {
    if (pattern === undefined || pattern.includes("[$")) return pattern;
    if (pattern.includes("%")) return "0.00%";
    const type = this.#dateTypeOf(pattern);
    if (type === "none") return undefined;
    return type === "time" && value >= 1 ? "[h]:mm" : pattern;
  }

  #dateTypeOf(pattern: string): string {
    const known = this.#dateTypes.get(pattern);
    if (known !== undefined) return known;
    const { type, year, day } = getFormatDateInfo(pattern);
    // The minutes of "mm:ss" look like a month.
    const own = type === "datetime" && !year && !day ? "time" : type;
    this.#dateTypes.set(pattern, own);
    return own;
  }

  number(stored: number, pattern = GENERAL): ShownValue {
    const value = withoutNoise(stored);
    try {
      const type = this.#dateTypeOf(pattern);
      if (type === "none") {
        if (pattern === GENERAL) return { text: String(value).toUpperCase() };
        const plain = plainNumber(value, pattern);
        if (plain) return { text: plain };
        const text = format(pattern, value).trim();
        return showsAll(text, value) ? { text } : { text, exact: String(value) };
      }
      const days = this.#countsFrom1904 && type.startsWith("date") ? value + DAYS_UNTIL_1904 : value;
      if (days < 0 || days >= DAYS_UNTIL_YEAR_10000) return { text: String(value) };
      if (type === "time" || !this.#areDatesFixed) return { text: format(pattern, days).trim() };
      return {
        text: format(type === "date" ? ISO_DATE : ISO_DATE_AND_TIME, days).replace(/:00$/, ""),
      };
    } catch {
      // A format that is none.
      return { text: String(value) };
    }
  }

  /** A format can also put something beside a text, or hide it. */
  text(stored: string, pattern = GENERAL): ShownValue {
    const shown = (text: string) => {
      try {
        return format(pattern, text).trim();
      } catch {
        return text;
      }
    };
    const changes = this.#changesTexts.get(pattern) ?? (pattern.includes("@") && shown("x") !== "x");
    this.#changesTexts.set(pattern, changes);
    return changes ? { text: shown(stored), exact: stored } : { text: stored };
  }
}
