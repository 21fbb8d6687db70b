import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { dateToSerial } from "numfmt";

const NUMBER = /^(-?)([¥￥$€£₩]?) ?(-?)(\d{1,3}(?:,\d{3})+|\d+)((?:\.\d+)?) ?(%?)$/;
const DATE = /^(\d{4})([-/.年])(\d{1,2})[-/.月](\d{1,2})日?$/;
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

function readDate(text: string): WorkbookCell | undefined {
  const [whole, year, separator, month, day] = DATE.exec(text) ?? [];
  if (whole === undefined) return undefined;
  const parts = [year, month, day].map(Number) as [number, number, number];
  const date = new Date(Date.UTC(parts[0], parts[1] - 1, parts[2]));
  if (date.getUTCMonth() !== parts[1] - 1 || parts[0] < 1901) return undefined;
  const format = separator === "年" ? 'yyyy"年"m"月"d"日"' : separator === "/" ? "yyyy/mm/dd" : "yyyy-mm-dd";
  return { value: dateToSerial(parts) ?? undefined, format };
}

/** A cell as somebody would get it who types the text into a workbook, but for codes, which stay as they are. */
export function readCell(text: string): WorkbookCell {
  if (/^=\s*[^=\s]/.test(text) && !REACHES_OUT.test(text)) return { formula: text.slice(1).trim() };
  return readNumber(text) ?? readDate(text) ?? { value: text };
}
