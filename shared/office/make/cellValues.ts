import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";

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

/**
 * Numbers and formulas become such. Codes and dates stay as they are written: previews show what is stored,
 * and of a date that would be its number of days.
 */
export function readCell(text: string): WorkbookCell {
  if (/^=\s*[^=\s]/.test(text) && !REACHES_OUT.test(text)) return { formula: text.slice(1).trim() };
  return readNumber(text) ?? { value: text };
}
