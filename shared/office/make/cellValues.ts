import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { shownFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/names.ts";

/** Also those of countries that write "1 200,50 zł" or "CHF 1'200.50". */
const UNIT = String.raw`(?:[€元円원]|EUR|USD|GBP|CHF|CNY|RMB|JPY|HKD|SEK|NOK|DKK|PLN|CZK|zł|Kč|kr)`;
const NUMBER = new RegExp(
  String.raw`^(-?)((?:[¥￥$€£₩]|R\$ ?|${UNIT} )?) ?(-?)(\d{1,3}(?:,\d{3})+|\d{1,3}(?:['’]\d{3})+|\d+)((?:\.\d+)?)(?: ?(%)|(\s?${UNIT}))?$`,
);
/** A number holds no more digits; identity cards and accounts have more. */
const MAX_DIGITS = 15;

/** These reach other files, programs and the web, while a table's texts may be a stranger's. */
const REACHES_OUT = /[[\]|]|\b(?:CALL|DDE|HYPERLINK|IMAGE|REGISTER(?:\.ID)?|RTD|WEBSERVICE)\b/i;

const COMMA_NUMBER = new RegExp(
  String.raw`^((?:-|R\$|${UNIT}| )*)(\d{1,3}(?:[.\u00A0\u202F]\d{3})+|\d{1,3}(?: \d{3})+(?=,\d|\s?${UNIT})|\d+)(,\d+|,[-–]+)?(?=\s?(?:%|${UNIT}|$))`,
);

/** "1.200,50 €" as "1,200.50 €". What is no such number gives nothing: "1.2" may be a chapter. */
const withPoint = (text: string): string =>
  COMMA_NUMBER.test(text) && !ADDRESS.test(text)
    ? text.replace(
        COMMA_NUMBER,
        (_, start: string, digits: string, decimals = "") =>
          start +
          digits.replace(/\D/g, ",") +
          decimals.replace(/,[-–]*/, (sign: string) => (sign === "," ? "." : "")),
      )
    : "";

const AMOUNT_WITH_COMMA = new RegExp(
  String.raw`^(?:-|R\$|${UNIT}| )*\d[\d. \u00A0\u202F]*,(?:\d\d?|\d{4,}|[-–]+)(?:\s?(?:%|${UNIT}))?$`,
);
const AMOUNT_WITH_POINT = new RegExp(
  String.raw`^(?:[-¥￥$£₩ ]|${UNIT})*(?:\d[\d,'’]*\.(?:\d\d?|\d{4,})|0\.\d+)(?:\s?(?:%|${UNIT}))?$`,
);
const THOUSANDS = /^-?[1-9]\d{0,2}(?:\.\d{3})+(?: ?€)?$/;
const ENGLISH_THOUSANDS = /^\D{0,4}[1-9]\d{0,2}(?:,\d{3})+(?!\d)/;

/** "192.168.178.101" is the address of a device. */
const ADDRESS = /^[12]?\d\d?(?:\.[12]\d\d){3}$/;

/** A name with an umlaut makes no German table. */
const ENGLISH =
  /\b(?:the|of|and|Amount|Cost|Date|Height|Latitude|Length|Price|Quantity|Qty|Rate|Revenue|Value|Weight|Width|Year)\b/i;

/** Headings and the like in languages that write "1.200,50", as not every table has an umlaut. */
const DOTTED_LANGUAGE =
  /[äöüß]|\b(?:und|Summe|Gesamt\w*|\w*betrag|\w*preis|Menge|Anzahl|Datum|Artikel|Posten|Umsatz|\w*kosten|Gewicht|Monat|Netto|Brutto|Precio|Cantidad|Importe|Prezzo|Importo|Totale|Prijs|Bedrag|Aantal|Totaal|Montant|Mois)\b/i;

/** Whether a comma stands before the decimals, as in most of Europe. "3,4" alone may be two numbers. */
function usesDecimalCommas(texts: readonly string[]): boolean {
  const holds = (pattern: RegExp) => texts.some((text) => pattern.test(text));
  const hasDots = holds(DOTTED_LANGUAGE);
  if (!hasDots && !holds(/[€À-ÖØ-öø-ž]|\b(?:EUR|CHF)\b|\d[.\s]\d{3},\d/)) return false;
  const hasThousands = hasDots && !holds(ENGLISH_THOUSANDS) && !holds(ENGLISH);
  const amounts = texts.filter(
    (text) => AMOUNT_WITH_COMMA.test(text) || (hasThousands && THOUSANDS.test(text) && !ADDRESS.test(text)),
  );
  const others = texts.filter(
    (text) => AMOUNT_WITH_POINT.test(text) || (!hasDots && ENGLISH_THOUSANDS.test(text)),
  );
  const isCertain = amounts.length > 1 || amounts.some((text) => /[%€RF]$|\.\d{3}/.test(text));
  return isCertain && amounts.length > others.length;
}

/** How a table writes what other tables write otherwise. */
export interface Notation {
  readonly hasCommas: boolean;
  /** "(1,200)" is -1,200, as accountants write it. "(500)" alone may be a remark. */
  readonly hasBrackets: boolean;
  /** Of "03/15/2026". Undefined where no date tells. */
  readonly isMonthFirst: boolean | undefined;
}

/** Models and word processors write the longer minus. */
const withPlainMinus = (text: string) => text.replace(/^(\D{0,4})[−–](?=\S)/, "$1-");

const BRACKETS = /^\(([^()]+)\)$/;
const SLASH_DATE = /^(\d{1,2})\/(\d{1,2})\/\d{4}$/;

export function notationOf(cells: readonly string[]): Notation {
  const texts = cells.map((cell) => withPlainMinus(cell.replaceAll("*", "").trim()));
  const dates = texts.flatMap((text) => SLASH_DATE.exec(text) ?? []);
  const [isDayFirst, isMonthFirst] = [1, 2].map((part) =>
    dates.some((each, at) => at % 3 === part && +each > 12),
  );
  return {
    hasCommas: usesDecimalCommas(texts),
    hasBrackets: texts.some((text) =>
      /^\([^\d()]{0,4}\d{1,3}(?:[.,]\d{3})*[.,]\d{2,3}[^\d()]{0,4}\)$/.test(text),
    ),
    isMonthFirst: isDayFirst === isMonthFirst ? undefined : isMonthFirst,
  };
}

function readNumber(text: string): WorkbookCell | undefined {
  const [whole, sign, currency = "", otherSign, digits = "", decimals = "", percent, unit = ""] =
    NUMBER.exec(text) ?? [];
  if (whole === undefined || (sign && otherSign)) return undefined;
  const plain = digits.replace(/\D/g, "");
  // A leading zero belongs to a code or a telephone number.
  if (/^0\d/.test(plain) || (plain + decimals).length > MAX_DIGITS) return undefined;
  const value = Number(`${sign || otherSign || ""}${plain}${decimals}`);
  const places = decimals && `.${"0".repeat(decimals.length - 1)}`;
  if (percent) return { value: Number((value / 100).toPrecision(MAX_DIGITS)), format: `0${places}%` };
  const hasGroups = digits !== plain || currency !== "" || unit !== "";
  const quoted = (sign: string) => sign && `"${sign}"`;
  return { value, format: `${quoted(currency)}${hasGroups ? "#,##0" : "0"}${places}${quoted(unit)}` };
}

function readAmount(text: string, { hasCommas, hasBrackets }: Notation): WorkbookCell | undefined {
  const read = (number: string) =>
    readNumber(hasCommas ? withPoint(withPlainMinus(number)) : withPlainMinus(number));
  const [, inner] = (hasBrackets && BRACKETS.exec(text)) || [];
  if (inner === undefined) return read(text);
  const { value, format = "" } = read(inner) ?? {};
  return typeof value === "number" && value > 0
    ? { value: -value, format: `${format};(${format})` }
    : undefined;
}

/** Hours add up beyond a day. "1:50" may be a scale, and stays one to the eye. */
function readTime(text: string): WorkbookCell | undefined {
  const [, hours = "", minutes, seconds, half] =
    /^(\d{1,3}):([0-5]\d)(?::([0-5]\d))?( ?[AP]M)?$/i.exec(text) ?? [];
  if (minutes === undefined || (half && !(Number(hours) >= 1 && Number(hours) <= 12))) return undefined;
  const hour = half ? (Number(hours) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hours);
  const value = (hour * 3600 + Number(minutes) * 60 + Number(seconds ?? 0)) / 86_400;
  const pattern = "h".repeat(Math.min(hours.length, 2));
  return {
    value,
    format: `${half ? pattern : `[${pattern}]`}:mm${seconds ? ":ss" : ""}${half ? " AM/PM" : ""}`,
  };
}

const DATES: readonly (readonly [RegExp, string])[] = [
  [/^(\d{4})-(\d{2})-(\d{2})$/, "yyyy-mm-dd"],
  [/^(\d{4})\/(\d{2})\/(\d{2})$/, "yyyy\\/mm\\/dd"],
  [/^(\d{4})\/(\d{1,2})\/(\d{1,2})$/, "yyyy\\/m\\/d"],
  [/^(\d{4})年(\d{1,2})月(\d{1,2})日$/, "yyyy\\年m\\月d\\日"],
  [/^(\d{2})\.(\d{2})\.(\d{4})$/, "dd.mm.yyyy"],
  [/^(\d{1,2})\.(\d{1,2})\.(\d{4})$/, "d.m.yyyy"],
];
const slashDates = (isMonthFirst: boolean): typeof DATES => {
  const [one, two] = isMonthFirst ? ["m", "d"] : ["d", "m"];
  return [
    [/^(\d{2})\/(\d{2})\/(\d{4})$/, `${one}${one}\\/${two}${two}\\/yyyy`],
    [/^(\d{1,2})\/(\d{1,2})\/(\d{4})$/, `${one}\\/${two}\\/yyyy`],
  ];
};
/** Before that, spreadsheets count a day that there never was. */
const FIRST_YEAR = 1901;

/**
 * Some programs show what is stored, which of a date would be its number of days. So it is stored as the result of a
 * formula: every program that calculates has a date to sort, filter and count with.
 */
function readDate(text: string, { isMonthFirst }: Notation): WorkbookCell | undefined {
  const patterns = isMonthFirst === undefined ? DATES : [...DATES, ...slashDates(isMonthFirst)];
  for (const [pattern, format] of patterns) {
    const parts = pattern.exec(text)?.slice(1).map(Number) ?? [];
    const order = format.replace(/[^dmy]|(.)(?=\1)/g, "");
    const [year = 0, month = 0, day = 0] = ["y", "m", "d"].map((part) => parts[order.indexOf(part)]);
    const date = new Date(Date.UTC(year, month - 1, day));
    if (year >= FIRST_YEAR && date.getUTCMonth() === month - 1 && date.getUTCDate() === day)
      return { formula: `DATE(${year},${month},${day})`, value: text, format };
  }
  return undefined;
}

const CODES =
  /^(?:(?:[\p{L}\p{N}]+[-. ])*(?:nr|no|pos|id|code|version|kapitel|abschnitt|chapter|section|raum|room)|\p{L}+(?:nr|nummer)|.*\p{L} number|.*(?:编号|版本|型号))\.?$/iu;

/** The counts below "Yes" and "No", sums, and prices "per room". */
const NO_CODES =
  /^no$|\b(?:je|per|pro)\b|\b(?:total|average|mean|median|maximum|minimum|max|min|expected|planned|estimated|new) number$/i;

/** "12.345" is no number below "Article no.", nor is "1.10" below "Version": other countries would see "1,10". */
export function holdsCode(header: string, text: string): boolean {
  const name = header.replaceAll("*", "").trim();
  // In a budget, it is what the telephone costs.
  const isPhone = /\b(?:tel|telefon|phone)\.?$/i.test(name) && /^\d+(?:\.\d{3,}){2,}$/.test(text);
  return isPhone || (CODES.test(name) && !NO_CODES.test(name));
}

/** Numbers, dates, times and formulas become such. Codes stay as they are written. */
export function readCell(text: string, notation: Notation, isCode = false): WorkbookCell {
  if (/^=\s*[^=\s]/.test(text) && !REACHES_OUT.test(text))
    return { formula: shownFormula(text.slice(1).trim()) };
  if (isCode && !/^\d+$/.test(text)) return readDate(text, notation) ?? { value: text };
  return readAmount(text, notation) ?? readTime(text) ?? readDate(text, notation) ?? { value: text };
}
