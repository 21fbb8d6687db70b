const GROUPED = /^[-+]?\d{1,3}(?:,\d{3})+(?:\.\d+)?$/;
const CURRENCY = "[¥￥$€£₩]|(?:CNY|RMB|USD|EUR|GBP|JPY|KRW|HKD|CHF)";
const SCALES = new Map([
  ["万", 1e4],
  ["萬", 1e4],
  ["만", 1e4],
  ["亿", 1e8],
  ["億", 1e8],
  ["억", 1e8],
]);
const UNITS = new RegExp(
  `^([-+]?)(?:${CURRENCY}) ?(?=[-+\\d])|(?<=[\\d万萬만亿億억]) ?(?:%|元|円|원|${CURRENCY})$`,
  "gi",
);

/** Of a trimmed text that is one, also as "12,800"; not a number otherwise. */
export const numberIn = (text: string): number =>
  text === "" ? Number.NaN : Number(GROUPED.test(text) ? text.replaceAll(",", "") : text);

/** "1.250,00", "1 250,00" and "1'250.00", as much of Europe writes them, as "1250.00". */
export const withDecimalPoints = (text: string): string =>
  text
    .replace(/(?<![\d.,])(?!0)\d{1,3}([.\s'’])\d{3}(?:\1\d{3})*(?!\d|[.'’]\d{3})/g, (number) =>
      number.replace(/\D/g, ""),
    )
    .replace(/(?<![\d.,])(\d+),(\d{1,2})(?![\d,])/g, "$1.$2");

/** "25.000 €" has no thousandths of a cent. */
const GROUPED_EUROS = /^(?:(?:€|eur) ?)?[-+]?[1-9]\d{0,2}\.\d{3}(?: ?(?:€|eur))?$/i;

/** The same with its unit, as in "¥9,500.50", "80 %" and "1.5万元". */
export function amountIn(text: string): number {
  const amount = text.replace(UNITS, "$1");
  const scale = SCALES.get(amount.slice(-1));
  // 2.3 times 10,000 would be a little less than 23,000.
  if (scale) return Math.round(numberIn(amount.slice(0, -1).trimEnd()) * scale * 100) / 100;
  const number = numberIn(amount);
  const isOtherwise = Number.isNaN(number) || (amount !== text && GROUPED_EUROS.test(text));
  return isOtherwise ? numberIn(withDecimalPoints(amount)) : number;
}
