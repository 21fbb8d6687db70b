/** Whether the figures of a card stand in what it rests on. */

const DIGITS: ReadonlyMap<string, number> = new Map([
  ...Array.from("零一二三四五六七八九", (digit, index) => [digit, index] as const),
  ["两", 2],
  ["〇", 0],
]);

/** Reads 0 to 99 as they are written in Chinese. */
export function parseChineseNumeral(text: string): number | undefined {
  const [tens = "", units, ...others] = text.split("十");
  if (units === undefined) return DIGITS.get(text);
  if (others.length > 0 || text.length > 3) return undefined;
  const ten = tens === "" ? 1 : (DIGITS.get(tens) ?? 0);
  const unit = units === "" ? 0 : DIGITS.get(units);
  return ten > 0 && unit !== undefined ? ten * 10 + unit : undefined;
}

const CHINESE_UNITS = "万元|亿元|元|项|件|人|天|小时|份|次|条|个";
const TOKEN = new RegExp(
  `(?<![a-z0-9])[+-]?\\d+(?:[.,:/-]\\d+)*(?:\\s*(?:%|${CHINESE_UNITS}|days?|items?|people|hours?))?(?![a-z0-9])` +
    `|[零〇一二两三四五六七八九十百千万亿]+\\s*(?:${CHINESE_UNITS})`,
  "g",
);

const withoutSpace = (text: string) => text.replace(/\s/g, "");

/** Every figure of a text as it is written, with its unit. */
export const todayBriefNumberTokens = (text: string): Set<string> =>
  new Set((text.normalize("NFKC").toLowerCase().match(TOKEN) ?? []).map(withoutSpace));

const DATE_TIME =
  /20\d\d-\d\d-\d\d(?:T|\s)\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?|20\d\d-\d\d-\d\d/g;
/** Shares and sums of money: what a model counts or reckons from dates may rightly stand in no source. */
const AMOUNT = /\d+(?:[.,]\d+)*\s*(?:%|％|万元?|亿元?|元)/g;
const CHINESE_AMOUNT = /([零〇一二两三四五六七八九十]+)\s*(万元|亿元|元)/g;

/** The amounts that a text states, for comparison with another's. */
export function todayBriefNumberValues(text: string): Set<string> {
  const plain = text.replace(DATE_TIME, " ");
  const values = (plain.match(AMOUNT) ?? []).map((match) =>
    withoutSpace(match)
      .replace("％", "%")
      .replaceAll(",", "")
      .replace(/([万亿])元/, "$1")
      .toLowerCase(),
  );
  for (const [, numeral = "", unit = ""] of plain.matchAll(CHINESE_AMOUNT)) {
    const value = parseChineseNumeral(numeral);
    if (value !== undefined) values.push(`${value}${unit}`.replace(/([万亿])元/, "$1"));
  }
  return new Set(values);
}
