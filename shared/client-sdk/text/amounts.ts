const GROUPED = /^[-+]?\d{1,3}(?:,\d{3})+(?:\.\d+)?$/;
const CURRENCY = "[¥￥$€£₩]|(?:CNY|RMB|USD|EUR|GBP|JPY|KRW|HKD)";
const UNITS = new RegExp(`^([-+]?)(?:${CURRENCY}) ?(?=[-+\\d])|(?<=\\d) ?(?:%|元|円|원|${CURRENCY})$`, "gi");

/** Of a trimmed text that is one, also as "12,800"; not a number otherwise. */
export const numberIn = (text: string): number =>
  text === "" ? Number.NaN : Number(GROUPED.test(text) ? text.replaceAll(",", "") : text);

/** The same with its unit, as in "¥9,500.50" and "80 %". */
export const amountIn = (text: string): number => numberIn(text.replace(UNITS, "$1"));
