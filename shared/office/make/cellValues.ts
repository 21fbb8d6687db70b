import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { shownFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/names.ts";

const NUMBER = /^(-?)([¥￥$€£₩]?) ?(-?)(\d{1,3}(?:,\d{3})+|\d+)((?:\.\d+)?) ?(%?)$/;
/** A number holds no more digits; identity cards and accounts have more. */
const MAX_DIGITS = 15;

/** These reach other files, programs and the web, while a table's texts may be a stranger's. */
const REACHES_OUT = /[[\]|]|\b(?:CALL|DDE|HYPERLINK|IMAGE|REGISTER(?:\.ID)?|RTD|WEBSERVICE)\b/i;

function readNumber(text: string): WorkbookCell | undefined {
  const [whole, sign, currency = "", otherSign, digits = "", decimals = "", percent] =
    NUMBER.exec(text) ?? [];
  if (whole === undefined || (sign && otherSign)) return undefined;
  const plain = digits.replaceAll(",", "");
  // A leading zero belongs to a code or a telephone number.
  if (/^0\d/.test(plain) || (plain + decimals).length > MAX_DIGITS) return undefined;
  const value = Number(`${sign || otherSign || ""}${plain}${decimals}`);
  const places = decimals && `.${"0".repeat(decimals.length - 1)}`;
  if (percent) return { value: Number((value / 100).toPrecision(MAX_DIGITS)), format: `0${places}%` };
  const hasGroups = digits.includes(",") || currency !== "";
  const prefix = currency && `"${currency}"`;
  return { value, format: `${prefix}${hasGroups ? "#,##0" : "0"}${places}` };
}

const DATES: readonly (readonly [RegExp, string])[] = [
  [/^(\d{4})-(\d{2})-(\d{2})$/, "yyyy-mm-dd"],
  [/^(\d{4})\/(\d{2})\/(\d{2})$/, "yyyy\\/mm\\/dd"],
  [/^(\d{4})\/(\d{1,2})\/(\d{1,2})$/, "yyyy\\/m\\/d"],
  [/^(\d{4})年(\d{1,2})月(\d{1,2})日$/, "yyyy\\年m\\月d\\日"],
];
/** Before that, spreadsheets count a day that there never was. */
const FIRST_YEAR = 1901;

/**
 * Some programs show what is stored, which of a date would be its number of days. So it is stored as the result of a
 * formula: every program that calculates has a date to sort, filter and count with.
 */
function readDate(text: string): WorkbookCell | undefined {
  for (const [pattern, format] of DATES) {
    const [year = 0, month = 0, day = 0] = pattern.exec(text)?.slice(1).map(Number) ?? [];
    const date = new Date(Date.UTC(year, month - 1, day));
    if (year >= FIRST_YEAR && date.getUTCMonth() === month - 1 && date.getUTCDate() === day)
      return { formula: `DATE(${year},${month},${day})`, value: text, format };
  }
  return undefined;
}

/** Numbers, dates and formulas become such. Codes stay as they are written. */
export function readCell(text: string): WorkbookCell {
  if (/^=\s*[^=\s]/.test(text) && !REACHES_OUT.test(text))
    return { formula: shownFormula(text.slice(1).trim()) };
  return readNumber(text) ?? readDate(text) ?? { value: text };
}
