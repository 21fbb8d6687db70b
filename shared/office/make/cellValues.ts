import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { shownFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/names.ts";

/** Also those of countries that write "1 200,50 zł" or "CHF 1'200.50". */
const UNIT = String.raw`(?:[€元円원]|EUR|USD|GBP|CHF|CNY|RMB|JPY|HKD|SEK|NOK|DKK|PLN|CZK|zł|Kč|kr)`;
const NUMBER = new RegExp(
  String.raw`^([-+]?)((?:[¥￥$€£₩]|R\$ ?|${UNIT} )?) ?(-?)(\d{1,3}(?:,\d{3})+|\d{1,3}(?:['’]\d{3})+|\d+)((?:\.\d+)?)(?: ?(%)|(\s?${UNIT}))?$`,
);
/** A number holds no more digits; identity cards and accounts have more. */
const MAX_DIGITS = 15;
/** "+12.5" is a gain, "+4917112345678" a telephone number. */
const MAX_GAIN_DIGITS = 9;

/** These reach other files, programs and the web, while a table's texts may be a stranger's. */
export const REACHES_OUT = /[[\]|]|\b(?:CALL|DDE|HYPERLINK|IMAGE|REGISTER(?:\.ID)?|RTD|WEBSERVICE)\b/i;

const COMMA_NUMBER = new RegExp(
  String.raw`^((?:[-+]|R\$|${UNIT}| )*)(\d{1,3}(?:[.\u00A0\u202F]\d{3})+|\d{1,3}(?: \d{3})+(?=,\d|\s?${UNIT})|\d+)(,\d+|,[-–]+)?(?=\s?(?:%|${UNIT}|$))`,
);

/** "1.200,50 €" as "1,200.50 €". What is no such number gives nothing: "1.2" may be a chapter. */
const withPoint = (text: string): string =>
  COMMA_NUMBER.test(text)
    ? text.replace(
        COMMA_NUMBER,
        (_, start: string, digits: string, decimals = "") =>
          start +
          digits.replace(/\D/g, ",") +
          decimals.replace(/,[-–]*/, (sign: string) => (sign === "," ? "." : "")),
      )
    : "";

/** "192.168.178.101" is the address of a device. */
const ADDRESS = /^[12]?\d\d?(?:\.[12]\d\d){3}$/;

/** No sign is in two of the alternatives: a long row of them would be tried in all ways. */
const amountWith = (number: string) =>
  new RegExp(String.raw`^(?:[-+¥￥$£₩ ]|R\$|${UNIT})*(?:${number})(?:\s?(?:%|${UNIT}))?$`);
/** Such marks stand before decimals, as thousands have three digits. */
const WITH_COMMA = amountWith(
  String.raw`\d[\d. \u00A0\u202F]*,(?:\d\d?|\d{4,}|[-–]+)|0,\d+|[1-9]\d{0,2}(?:\.\d{3}){2,}`,
);
const WITH_POINT = amountWith(String.raw`\d[\d,'’]*\.(?:\d\d?|\d{4,})|0\.\d+|[1-9]\d{0,2}(?:,\d{3}){2,}`);
/** "3,4" may be two numbers, and "3.4" a chapter. With a unit or thousands, they are neither. */
const SURE = /[%€$£₩¥￥]|[A-Z]{3}|zł|Kč|kr|\d[.,\s'’]\d{3}[.,]\d/;
/** Thousands, or decimals. */
const THREE_DIGITS = /^\D{0,4}[1-9]\d{0,2}([.,])\d{3}(?!\d)/;

/** Without "der" and "das", which are in names, too. */
const COMMA_WORDS =
  /\b(?:und|eine?|Summe|Gesamt\w*|\w*(?:betrag|preis|kosten|miete|bestand|zahl|wert|stunden?|beitrag|gewicht|datum|nummer)|Menge|Einheit|Einwohner|Artikel|Bauteil|Posten|Umsatz|Monat|Jahr|Stadt|Netto|Brutto|Ergebnis|Uhrzeit|Klasse|Fach|Verein|Spieler|Punkte|Montag|Dienstag|Januar|Februar|Quartal|Produkt|Projekt|Kunden?|Mitarbeiter|Abteilung|Gehalt|Gewinn|Ausgaben|Einnahmen|Rechnung|Konto|Besucher|Mitglieder|Precio|Cantidad|Unidades|Importe|Prezzo|Importo|Prijs|Bedrag|Aantal|Totaal|Montant|Mois)\b/gi;
/** What has three decimals now and then. Tables in other languages hardly have these words. */
const MEASURED = String.raw`[\u3040-\u30FF\u4E00-\u9FFF\uAC00-\uD7AF]|\b(?:GPA|Mass|Mean|(?:Average|Depth|Diameter|Distance|Duration|Grade|Height|Hour|Latitude|Length|Pressure|Ratio|Reading|Sample|Score|Speed|Temperature|Time|Weight|Width)s?)\b`;
const POINT_WORDS = new RegExp(
  String.raw`${MEASURED}|\b(?:and|by|for|from|of|on|the|to|with|Qty|Sales|Salary|Category|Company|Loss|(?:Amount|Channel|Cost|Count|Country|Currency|Customer|Department|Employee|Expense|Fee|Income|Invoice|Item|Metric|Month|Number|Order|Player|Price|Product|Project|Quarter|Rate|Region|Result|Revenue|Share|Size|Store|Student|Supplier|Unit|Value|View|Visitor|Week|Year)s?|City|Quantity)\b`,
  "gi",
);

/** What stands before decimals. */
export type DecimalMark = "." | ",";

/** Which mark the table's language has before decimals. */
function markOfLanguage(text: string): DecimalMark | undefined {
  const count = (words: RegExp) => new Set(text.match(words)?.map((word) => word.toLowerCase())).size;
  const [commas, points] = [count(COMMA_WORDS), count(POINT_WORDS)];
  return commas === points ? undefined : commas > points ? "," : ".";
}

interface Decimals {
  readonly mark: DecimalMark;
  /** Whether three digits behind the mark are decimals, too. They stay as they are written where it isn't sure. */
  readonly hasThree: boolean;
  /** What only its zeros tell to be thousands. */
  readonly guessed?: string | undefined;
}

/** Whether a column counts from 980 on to 1.020. From 156 yen to 1.085 dollars, none does. */
function countsOn(rows: readonly (readonly string[])[]): boolean {
  const numbersLike = (pattern: RegExp) =>
    rows.flatMap((cells) =>
      cells.flatMap((cell, column) => {
        const text = cell.replaceAll("*", "").trim();
        return pattern.test(text) ? [[column, Number(text.replace(".", ""))] as const] : [];
      }),
    );
  const largest = new Map<number, number>();
  for (const [column, hundreds] of numbersLike(/^[1-9]\d\d$/))
    largest.set(column, Math.max(hundreds, largest.get(column) ?? 0));
  return numbersLike(/^[1-9]\d{0,2}\.\d{3}$/).some(
    ([column, thousands]) => thousands <= 2 * (largest.get(column) ?? 0),
  );
}

/** The table's other numbers tell what "1.200" and "3,4" are, or else who wrote it, or its language. */
function decimalsOf(
  texts: readonly string[],
  rows: readonly (readonly string[])[],
  said: DecimalMark | undefined,
): Decimals {
  const [commas = [], points = []] = [WITH_COMMA, WITH_POINT].map((pattern) =>
    texts.filter((text) => pattern.test(text) && !ADDRESS.test(text)),
  );
  const text = texts.join("\n");
  const thousands = texts.filter((each) => THREE_DIGITS.test(each));
  const hasEnglishThousands = thousands.some((each) => each.includes(","));
  const canHaveCommas = !hasEnglishThousands && (commas.length > 0 || points.length === 0);
  const looksForeign = (signs: RegExp) => (canHaveCommas && signs.test(text) ? "," : undefined);
  const language =
    said ??
    looksForeign(/^\d\d?\.\d\d?\.(?:\d\d){1,2}$/m) ??
    markOfLanguage(text) ??
    // "Müller" and "Zürich" stand in English tables, too.
    looksForeign(/[À-ÖØ-öø-ž]/);
  const isSure = (amounts: readonly string[]) => amounts.some((amount) => SURE.test(amount));
  if (isSure(commas) !== isSure(points)) {
    const mark = isSure(commas) ? "," : ".";
    return { mark, hasThree: (language ?? mark) === mark };
  }
  if (said) return { mark: said, hasThree: true };
  if (language === "," && (commas.length > 0 || points.length === 0))
    return { mark: ",", hasThree: commas.length > 0 };
  if (points.length > 0) return { mark: ".", hasThree: language !== "," };
  const isMeasured = new RegExp(MEASURED, "i").test(text);
  // Few decimals end so, except of small numbers: 7.500 may be hours. "Head of Sales" has 85.000 in German tables, too.
  const isRound = language === "." ? /\d\d\.\d00\D*$/ : /\d\d\.\d\d0\D*$/;
  const areRound = thousands.filter((each) => isRound.test(each)).length > thousands.length / 2;
  if ((areRound || countsOn(rows)) && !isMeasured && !hasEnglishThousands && commas.length === 0)
    return { mark: ",", hasThree: false, guessed: thousands[0] };
  return { mark: ".", hasThree: isMeasured };
}

/** How a table writes what other tables write otherwise. */
export interface Notation {
  readonly decimals: Decimals;
  /** What may be thousands or decimals, and stays a text. */
  readonly unsure: readonly string[];
  /** "(1,200)" is -1,200, as accountants write it. "(500)" alone may be a remark. */
  readonly hasBrackets: boolean;
  /** Of "03/15/2026". Undefined where no date tells. */
  readonly isMonthFirst: boolean | undefined;
}

/** Models and word processors write the longer minus. */
const withPlainMinus = (text: string) => text.replace(/^(\D{0,4})[−–](?=\S)/, "$1-");

const BRACKETS = /^\(([^()]+)\)$/;
const SLASH_DATE = /^(\d{1,2})\/(\d{1,2})\/\d{4}$/;

const isUnsure = (text: string, { mark, hasThree }: Decimals) =>
  !hasThree && THREE_DIGITS.exec(text)?.[1] === mark;

export function notationOf(rows: readonly (readonly string[])[], said?: DecimalMark): Notation {
  const texts = withoutCodes(rows).map((cell) => withPlainMinus(cell.replaceAll("*", "").trim()));
  const dates = texts.flatMap((text) => SLASH_DATE.exec(text) ?? []);
  const [isDayFirst, isMonthFirst] = [1, 2].map((part) =>
    dates.some((each, at) => at % 3 === part && +each > 12),
  );
  const decimals = decimalsOf(texts, rows, said);
  return {
    decimals,
    unsure: texts.filter((text) => isUnsure(text, decimals) && readWritten(text, decimals)),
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
  if (/^0\d/.test(plain) || (plain + decimals).length > (sign === "+" ? MAX_GAIN_DIGITS : MAX_DIGITS))
    return undefined;
  const value = Number(`${sign || otherSign || ""}${plain}${decimals}`);
  const places = decimals && `.${"0".repeat(decimals.length - 1)}`;
  const signed = (format: string) => (sign === "+" ? `+${format};-${format}` : format);
  if (percent) return { value: Number((value / 100).toPrecision(MAX_DIGITS)), format: signed(`0${places}%`) };
  const hasGroups = digits !== plain || currency !== "" || unit !== "";
  const quoted = (sign: string) => sign && `"${sign}"`;
  return {
    value,
    format: signed(`${quoted(currency)}${hasGroups ? "#,##0" : "0"}${places}${quoted(unit)}`),
  };
}

/** "12’500" and "12 500" are thousands in every language, "612 345 678" is a telephone number. */
const withCommas = (text: string) =>
  text
    .replace(/^([-+]?[1-9]\d{0,2}) (\d{3})$|^([-+]?[1-9]\d?) (\d{3}) (\d{3})$/, (whole) =>
      whole.replaceAll(" ", ","),
    )
    .replace(/(?<=\d)['’](?=\d{3}(?!\d))/g, ",");

function readWritten(text: string, { mark }: Decimals): WorkbookCell | undefined {
  if (ADDRESS.test(text)) return undefined;
  const grouped = withCommas(text);
  return readNumber(mark === "," && grouped === text ? withPoint(text) : grouped);
}

function readAmount(text: string, { decimals, hasBrackets }: Notation): WorkbookCell | undefined {
  const read = (given: string) => {
    const number = withPlainMinus(given);
    return isUnsure(number, decimals) ? undefined : readWritten(number, decimals);
  };
  const [, inner] = (hasBrackets && BRACKETS.exec(text)) || [];
  if (inner === undefined) return read(text);
  const { value, format = "" } = read(inner) ?? {};
  return typeof value === "number" && value > 0 && !format.includes(";")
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
  [/^(\d{4})\.(\d{1,2})\.(\d{1,2})$/, "yyyy.m.d"],
  [/^(\d{4})年(\d{1,2})月(\d{1,2})日$/, "yyyy\\年m\\月d\\日"],
  [/^(\d{2})\.(\d{2})\.(\d{4})$/, "dd.mm.yyyy"],
  [/^(\d{1,2})\.(\d{1,2})\.(\d{4})$/, "d.m.yyyy"],
  [/^(\d{2})\.(\d{2})\.(\d{2})$/, "dd.mm.yy"],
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
/** As spreadsheets read years of two digits. */
const fullYear = (year: number) => (year > 99 ? year : year + (year < 30 ? 2000 : 1900));

/**
 * Some programs show what is stored, which of a date would be its number of days. So it is stored as the result of a
 * formula: every program that calculates has a date to sort, filter and count with.
 */
function readDate(text: string, { isMonthFirst }: Notation): WorkbookCell | undefined {
  const patterns = isMonthFirst === undefined ? DATES : [...DATES, ...slashDates(isMonthFirst)];
  for (const [pattern, format] of patterns) {
    const parts = pattern.exec(text)?.slice(1).map(Number) ?? [];
    const order = format.replace(/[^dmy]|(.)(?=\1)/g, "");
    const [written = 0, month = 0, day = 0] = ["y", "m", "d"].map((part) => parts[order.indexOf(part)]);
    const year = fullYear(written);
    const date = new Date(Date.UTC(year, month - 1, day));
    if (year >= FIRST_YEAR && date.getUTCMonth() === month - 1 && date.getUTCDate() === day)
      return { formula: `DATE(${year},${month},${day})`, value: text, format };
  }
  return undefined;
}

const CODES =
  /^(?:(?:[\p{L}\p{N}]+[-. ]+)*(?:nr|no|pos|réf|ref|id|sku|code|version|kapitel|abschnitt|punkt|ziffer|chapter|section|raum|room)|\p{L}+(?:nr|nummer)|#|.*\p{L} number|.*(?:编号|版本|型号))\.?$/iu;

/** The counts below "Yes" and "No", sums, and prices "per room". */
const NO_CODES =
  /^no$|\b(?:je|per|pro)\b|\b(?:total|average|mean|median|maximum|minimum|max|min|expected|planned|estimated|new) number$/i;

/** "12.345" is no number below "Article no.", nor is "1.10" below "Version": other countries would see "1,10". */
export function holdsCode(header: string, text: string): boolean {
  const name = header.replaceAll("*", "").trim();
  // In a budget, it is what the telephone costs.
  const isPhone =
    /\b(?:tel|telefon|phone)\.?$/i.test(name) && /^\d+(?:[. ]\d{3,}){2,}$|^\d{3} \d{3}$/.test(text);
  return isPhone || (CODES.test(name) && !NO_CODES.test(name));
}

/** Versions, rooms and formulas, which are always English, tell nothing of how the table writes amounts. */
function withoutCodes(rows: readonly (readonly string[])[]): string[] {
  const headers: string[] = [];
  return rows.flatMap((cells) =>
    cells.filter((cell, column) => {
      if (/^[\s*]*=/.test(cell)) return false;
      if (/\d/.test(cell)) return !holdsCode(headers[column] ?? "", cell);
      if (/[\p{L}#]/u.test(cell)) headers[column] = cell;
      return true;
    }),
  );
}

/** Numbers, dates, times and formulas become such. Codes stay as they are written. */
export function readCell(text: string, notation: Notation, isCode = false): WorkbookCell {
  if (/^=\s*[^=\s]/.test(text) && !REACHES_OUT.test(text))
    return { formula: shownFormula(text.slice(1).trim()) };
  if (isCode && !/^\d+$/.test(text)) return readDate(text, notation) ?? { value: text };
  return readAmount(text, notation) ?? readTime(text) ?? readDate(text, notation) ?? { value: text };
}
