import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { shownFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/names.ts";

const NUMBER =
  /^(-?)([¥￥$€£₩]?) ?(-?)(\d{1,3}(?:,\d{3})+|\d+)((?:\.\d+)?)(?: ?(%)|(\s?(?:[€元円원]|EUR|CHF)))?$/;
/** A number holds no more digits; identity cards and accounts have more. */
const MAX_DIGITS = 15;

/** These reach other files, programs and the web, while a table's texts may be a stranger's. */
const REACHES_OUT = /[[\]|]|\b(?:CALL|DDE|HYPERLINK|IMAGE|REGISTER(?:\.ID)?|RTD|WEBSERVICE)\b/i;

const COMMA_NUMBER =
  /^([-€ ]*)(\d{1,3}(?:[.\u00A0\u202F]\d{3})+|\d{1,3}(?: \d{3})+(?=,\d| ?€)|\d+)(,\d+)?(?=\s?(?:[%€]|EUR|CHF|$))/;

/** "1.200,50 €" as "1,200.50 €". What is no such number gives nothing: "1.2" may be a chapter. */
const withPoint = (text: string): string =>
  COMMA_NUMBER.test(text)
    ? text.replace(
        COMMA_NUMBER,
        (_, start: string, digits: string, decimals = "") =>
          start + digits.replace(/\D/g, ",") + decimals.replace(",", "."),
      )
    : "";

const AMOUNT_WITH_COMMA = /^[-€ ]*\d[\d. \u00A0\u202F]*,\d\d?(?:\s?(?:[%€]|EUR|CHF))?$/;
const AMOUNT_WITH_POINT = /^[-¥￥$€£₩ ]*\d[\d,]*\.\d\d?(?:\s?(?:[%€元円원]|EUR|CHF))?$/;
const THOUSANDS = /^-?[1-9]\d{0,2}(?:\.\d{3})+(?: ?€)?$/;

/** Whether a comma stands before the decimals, as in most of Europe. "3,4" alone may be two numbers. */
export function usesDecimalCommas(cells: readonly string[]): boolean {
  const texts = cells.map((cell) => cell.replaceAll("*", "").trim());
  const holds = (pattern: RegExp) => texts.some((text) => pattern.test(text));
  const isGerman = holds(/[äöüß]/i);
  if (!isGerman && !holds(/[€À-ÖØ-öø-ž]|\b(?:EUR|CHF)\b|\.\d{3},\d/)) return false;
  const amounts = texts.filter((text) => AMOUNT_WITH_COMMA.test(text) || (isGerman && THOUSANDS.test(text)));
  const isCertain = amounts.length > 1 || amounts.some((text) => /[%€RF]$|\.\d{3}/.test(text));
  return isCertain && amounts.length > texts.filter((text) => AMOUNT_WITH_POINT.test(text)).length;
}

function readNumber(text: string): WorkbookCell | undefined {
  const [whole, sign, currency = "", otherSign, digits = "", decimals = "", percent, unit = ""] =
    NUMBER.exec(text) ?? [];
  if (whole === undefined || (sign && otherSign)) return undefined;
  const plain = digits.replaceAll(",", "");
  // A leading zero belongs to a code or a telephone number.
  if (/^0\d/.test(plain) || (plain + decimals).length > MAX_DIGITS) return undefined;
  const value = Number(`${sign || otherSign || ""}${plain}${decimals}`);
  const places = decimals && `.${"0".repeat(decimals.length - 1)}`;
  if (percent) return { value: Number((value / 100).toPrecision(MAX_DIGITS)), format: `0${places}%` };
  const hasGroups = digits.includes(",") || currency !== "" || unit !== "";
  const quoted = (sign: string) => sign && `"${sign}"`;
  return { value, format: `${quoted(currency)}${hasGroups ? "#,##0" : "0"}${places}${quoted(unit)}` };
}

const DATES: readonly (readonly [RegExp, string])[] = [
  [/^(\d{4})-(\d{2})-(\d{2})$/, "yyyy-mm-dd"],
  [/^(\d{4})\/(\d{2})\/(\d{2})$/, "yyyy\\/mm\\/dd"],
  [/^(\d{4})\/(\d{1,2})\/(\d{1,2})$/, "yyyy\\/m\\/d"],
  [/^(\d{4})年(\d{1,2})月(\d{1,2})日$/, "yyyy\\年m\\月d\\日"],
  [/^(\d{2})\.(\d{2})\.(\d{4})$/, "dd.mm.yyyy"],
  [/^(\d{1,2})\.(\d{1,2})\.(\d{4})$/, "d.m.yyyy"],
];
/** Before that, spreadsheets count a day that there never was. */
const FIRST_YEAR = 1901;

/**
 * Some programs show what is stored, which of a date would be its number of days. So it is stored as the result of a
 * formula: every program that calculates has a date to sort, filter and count with.
 */
function readDate(text: string): WorkbookCell | undefined {
  for (const [pattern, format] of DATES) {
    const parts = pattern.exec(text)?.slice(1).map(Number) ?? [];
    const [year = 0, month = 0, day = 0] = format.startsWith("d") ? parts.toReversed() : parts;
    const date = new Date(Date.UTC(year, month - 1, day));
    if (year >= FIRST_YEAR && date.getUTCMonth() === month - 1 && date.getUTCDate() === day)
      return { formula: `DATE(${year},${month},${day})`, value: text, format };
  }
  return undefined;
}

/** Numbers, dates and formulas become such. Codes stay as they are written. */
export function readCell(text: string, hasCommas = false): WorkbookCell {
  if (/^=\s*[^=\s]/.test(text) && !REACHES_OUT.test(text))
    return { formula: shownFormula(text.slice(1).trim()) };
  return readNumber(hasCommas ? withPoint(text) : text) ?? readDate(text) ?? { value: text };
}
