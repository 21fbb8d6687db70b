import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { format, getFormatDateInfo, getFormatFromId } from "numfmt";

const scan = {
  formats: new XmlScanner("numFmt"),
  cells: new XmlScanner("cellXfs"),
  cell: new XmlScanner("xf"),
};

/** Old workbooks of Macs count their days from 1904. */
const DAYS_UNTIL_1904 = 1462;
const DAYS_UNTIL_YEAR_10000 = 2_958_466;

export interface ShownNumber {
  readonly text: string;
  /** The stored number, where the text shows less of it. */
  readonly exact?: string;
}

/** Whether a reader could tell the number from its text. */
function showsAll(text: string, value: number): boolean {
  const shown = Number(text.replace(/[^\d.]/g, ""));
  return [shown, shown / 100].some((each) => Number(each.toPrecision(12)) === Math.abs(value));
}

function showNumber(stored: number, pattern: string): ShownNumber {
  // Without the rounding errors of binary fractions.
  const value = Number(stored.toPrecision(15));
  const { type } = getFormatDateInfo(pattern);
  if (type !== "none" && value >= 0 && value < DAYS_UNTIL_YEAR_10000) {
    // A date must read the same to everybody, whatever order of day and month the workbook shows.
    if (type === "time") return { text: format(pattern, value).trim() };
    return {
      text: format(type === "date" ? "yyyy-mm-dd" : "yyyy-mm-dd hh:mm:ss", value).replace(/:00$/, ""),
    };
  }
  if (pattern === "General") return { text: String(value) };
  const text = format(pattern, value).trim();
  return showsAll(text, Number(value.toPrecision(12))) ? { text } : { text, exact: String(value) };
}

/** Shows a cell's number as its format says. */
export function numberFormats(
  styles: string,
  countsFrom1904: boolean,
): (stored: string, style: number) => ShownNumber {
  const own = new Map(
    Array.from(scan.formats.all(styles), (element) => {
      const attributes = attributesOf(element);
      return [Number(attributes.get("numFmtId")), attributes.get("formatCode") ?? ""];
    }),
  );
  const patterns = Array.from(scan.cell.all(scan.cells.first(styles)?.content ?? ""), (element) => {
    const id = Number(attributesOf(element).get("numFmtId") ?? 0);
    return own.get(id) ?? getFormatFromId(id);
  });
  return (stored, style) => {
    const [value, pattern = "General"] = [Number(stored), patterns[style]];
    if (!stored.trim() || !Number.isFinite(value)) return { text: stored };
    try {
      const isDate = countsFrom1904 && getFormatDateInfo(pattern).type.startsWith("date");
      return showNumber(isDate ? value + DAYS_UNTIL_1904 : value, pattern);
    } catch {
      // A format that is none.
      return { text: String(value) };
    }
  };
}
