const GROUPED = /^[-+]?\d{1,3}(?:,\d{3})+(?:\.\d+)?$/;
const CURRENCY = "[¥￥$€£₩]|(?:CNY|RMB|USD|EUR|GBP|JPY|KRW|HKD)";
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

/** The same with its unit, as in "¥9,500.50", "80 %" and "1.5万元". */
export function amountIn(text: string): number {
  const amount = text.replace(UNITS, "$1");
  const scale = SCALES.get(amount.slice(-1));
  // 2.3 times 10,000 would be a little less than 23,000.
  return scale ? Math.round(numberIn(amount.slice(0, -1).trimEnd()) * scale * 100) / 100 : numberIn(amount);
}
