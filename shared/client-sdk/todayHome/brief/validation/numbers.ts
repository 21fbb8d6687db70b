import { withDecimalPoints } from "../../../text/amounts.ts";
import { unreadNumbers, withNumbersRead } from "./numberWords.ts";
import { isVaguelyTold, withFiguresForWords } from "./sourceWords.ts";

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
  /20\d\d-\d\d-\d\d(?:t|\s)\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:z|[+-]\d\d:?\d\d)?|20\d\d-\d\d-\d\d|\d\d?:\d\d/g;

/** An amount that a text states. */
export interface StatedAmount {
  readonly value: number;
  /** A currency or "%"; "" when the text names none. */
  readonly unit: string;
  /** Nothing but a number: as good as any unit in a source, and no amount by itself. */
  readonly isBare: boolean;
  /** Told in tenths, as "三成" for 28 %. */
  readonly isRough?: boolean;
  /** "五千多" is anything below six thousand. */
  readonly isMore?: boolean;
}

const NUMBER = String.raw`\d[\d,]*(?:\.\d+)?`;
const DIGIT = "零〇一二两三四五六七八九";
const SCALES: ReadonlyMap<string, number> = new Map(
  (
    [
      ["十십", 10],
      ["百백", 100],
      ["千천", 1000],
      ["万萬만", 1e4],
      ["亿億억", 1e8],
      ["兆조", 1e12],
    ] as const
  ).flatMap(([names, scale]) => Array.from(names, (name) => [name, scale] as const)),
);
const SCALE = `[${[...SCALES.keys()].join("")}]`;
const HAN = `(?:[${DIGIT}]|${SCALE})`;
const WORDS: ReadonlyMap<string, number> = new Map([
  ["thousand", 1e3],
  ["million", 1e6],
  ["billion", 1e9],
  ["trillion", 1e12],
  ["k", 1e3],
  ["mn", 1e6],
  ["m", 1e6],
  ["bn", 1e9],
  ["b", 1e9],
  ["mio", 1e6],
  ["mln", 1e6],
  ["mrd", 1e9],
]);
const TENTHS = "tenths";
/** By what stands for it; of a sign, other currencies may be meant as well. */
const UNITS: readonly (readonly [unit: string, before: string, after: string])[] = [
  ["%", "百分之", "%|percent|per cent|个?百分点|percentage points?|パーセント|퍼센트"],
  [
    TENTHS,
    "(?!)",
    String.raw`成(?=$|[\s\p{P}]|左右|以[上下内]|[的多])|割(?![らりれるろっ合当])|할(?=$|[\s\p{P}]|[이의을은])`,
  ],
  ["hkd", String.raw`hk\$|hkd`, "hkd|港元|港币|香港ドル|홍콩달러"],
  ["usd", String.raw`us\$|usd`, "usd|美元|美金|ドル|달러"],
  ["eur", "€|eur", "€|eur|euros?|欧元|ユーロ|유로"],
  ["gbp", "£|gbp", "£|gbp|quid|英镑|ポンド|파운드"],
  ["krw", "₩|krw", "krw|韩元|韩币|ウォン|원(?![칙인본])"],
  ["jpy", "jpy", "jpy|yen|日元|円(?![滑満形])|엔(?!진)"],
  [
    "cny",
    "cny|rmb|人民币",
    "cny|rmb|yuan|人民币|人民元|元(?![旦宵素件化次论])|块钱|(?<=(?:[十百千万萬亿億][零〇]?[一二两三四五六七八九]?|[多余餘来來]|\\d\\d|\\.\\d) *)块|위안",
  ],
  ["$", String.raw`\$`, String.raw`\$|dollars?|bucks`],
  ["¥", "¥", "¥"],
];
const SIGNS = new Map([
  ["$", ["usd", "hkd"]],
  ["¥", ["cny", "jpy"]],
]);
const unitsOf = (place: 1 | 2) => UNITS.map((unit) => `(${unit[place]})`).join("|");
const AMOUNT = new RegExp(
  String.raw`(?<![a-z0-9.几幾])(?:(?:${unitsOf(1)}) *)?(${NUMBER}(?: ?${SCALE}+(?:(?=\d)| (?=\d+[천백만]))${NUMBER}(?= ?${SCALE}))*(?: ?${SCALE}+)?|${HAN}+)` +
    "( ?[多余餘来來](?= *[元块美欧日港英]))?" +
    String.raw`(?: *(${[...WORDS.keys()].join("|")})(?![a-z]))?(?: *(?:${unitsOf(2)})(?![a-z]))?`,
  "gu",
);
const HAS_SCALE = new RegExp(SCALE);
/** "万元" alone is a unit. */
const HAS_DIGIT = new RegExp(`[\\d${DIGIT}]|^十`);
const PARTS = new RegExp(`${NUMBER}|${HAN}`, "g");
/** What is counted is no sum of money. */
const COUNTED =
  /^\s*(?:[天人项件份次条个年月日号点页名位]|小时|分钟|days?\b|items?\b|people\b|hours?\b|minutes?\b|tasks?\b|basis ?p|bps?\b)/;
const DATED = /[年月日号点页]/;
/** The heading of a form's field, as in "Amount (万元)". */
const HEADING_SCALE = /[（(](?:单位[:：])?\s*([百千万亿]+)元?[)）]/g;

/** "3,48" is no 348. */
const numberOf = (digits: string) =>
  Number(/^\d+,\d\d?$/.test(digits) ? digits.replace(",", ".") : digits.replaceAll(",", ""));

/** Reads "1亿2000万" and "三百二十万" alike. */
function valueOf(text: string): number {
  let [total, section, digit] = [0, 0, 0];
  for (const [part] of text.matchAll(PARTS)) {
    const scale = SCALES.get(part);
    if (scale === undefined) digit = DIGITS.get(part) ?? numberOf(part);
    else if (scale < 1e4) section += (digit || 1) * scale;
    else if (scale === 1e4) total += (section + digit || 1) * scale;
    else total = (total + section + digit || 1) * scale;
    if (scale !== undefined) digit = 0;
    if (scale !== undefined && scale >= 1e4) section = 0;
  }
  return total + section + digit;
}

const plainText = (text: string) =>
  text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\S\n]+/g, " ");

/** The shares and sums of money that a text states, the bare numbers that may be some, and what it counts on request. */
export function todayBriefNumberValues(text: string, withCounts = false): StatedAmount[] {
  const plain = withNumbersRead(plainText(text).replace(DATE_TIME, " "));
  return [...plain.matchAll(AMOUNT)].flatMap((match): readonly StatedAmount[] => {
    const units = match.slice(1);
    const [number = "", more = "", word = ""] = units.splice(UNITS.length, 3);
    const unit = UNITS[units.findIndex(Boolean) % UNITS.length]?.[0] ?? "";
    // Chinese words are full of small numerals, and a single letter may be a unit of length.
    if (!HAS_DIGIT.test(number) || (unit === "" && !/[\d万萬亿億만억]/.test(number))) return [];
    const scale = unit === "" && word.length < 3 ? 1 : (WORDS.get(word) ?? 1);
    if (unit === TENTHS) return [{ value: 10 * valueOf(number), unit: "%", isBare: false, isRough: true }];
    const isBare = unit === "" && scale === 1 && !HAS_SCALE.test(number);
    const counted = isBare ? COUNTED.exec(plain.slice(match.index + match[0].length))?.[0].trim() : undefined;
    if (counted !== undefined)
      return withCounts && !DATED.test(counted) ? [{ value: valueOf(number), unit: counted, isBare }] : [];
    return [{ value: valueOf(number) * scale, unit, isBare, ...(more !== "" && { isMore: true }) }];
  });
}

const isSameUnit = (one: string, other: string) =>
  one === "" ||
  other === "" ||
  one === other ||
  [one, other].some((sign) => SIGNS.get(sign)?.some((unit) => unit === one || unit === other));

/** From more sums than that, almost any amount could be worked out. */
const MAX_RECKONED = 50;

const lastPlaceOf = (value: number) => 10 ** (/0*$/.exec(String(value))?.[0].length ?? 0);
const digitsOf = (value: number) => value.toExponential().replace(/e.*|\./g, "").length;

/** The same, or told less precisely, as "about 4.9 million" for 4,873,500. */
function isSameValue(
  { value: told, unit, isRough = false, isMore = false }: StatedAmount,
  value: number,
): boolean {
  if (isMore && value >= told && value < told + lastPlaceOf(told)) return true;
  const difference = Math.abs(told - value);
  if (difference <= 1e-9 * Math.max(told, value)) return true;
  const rounding = Math.max(0.01 * value, Math.min(0.02 * value, lastPlaceOf(told) / 2));
  return digitsOf(told) < digitsOf(value) && difference <= (isRough ? 5 : unit === "%" ? 0.5 : rounding);
}

function pairsOf(amounts: readonly StatedAmount[]) {
  const sorted = amounts.toSorted((one, other) => one.value - other.value);
  return sorted.flatMap((less, index) => sorted.slice(index + 1).map((more) => ({ less, more })));
}

/** What several sums that are told one after the other come to. */
function totalsOf(amounts: readonly StatedAmount[]): StatedAmount[] {
  return amounts.flatMap((first, start) => {
    const following = amounts.slice(start + 1);
    const end = following.findIndex(({ unit }) => !isSameUnit(first.unit, unit));
    let { value } = first;
    return following
      .slice(0, end < 0 ? undefined : end)
      .map((next) => ({ ...first, value: (value += next.value) }));
  });
}

/** "Taxi 34, dinner 112.80, parking 18" */
function totalOf(amounts: readonly StatedAmount[]): StatedAmount[] {
  const [first] = amounts.toSorted((one, other) => other.unit.length - one.unit.length);
  const isSum = amounts.every(({ unit }) => unit !== "%" && isSameUnit(unit, first?.unit ?? ""));
  return first && isSum ? [{ ...first, value: amounts.reduce((sum, { value }) => sum + value, 0) }] : [];
}

/**
 * A share of a sum, what is left or comes on top, what several cost or one of them does, and how far "1,800" is from
 * "1,950 EUR".
 */
const workedOut = ({ value: sum }: StatedAmount, { value, unit }: StatedAmount): readonly number[] =>
  unit === "%"
    ? [(sum * value) / 100, sum * (1 - value / 100), sum * (1 + value / 100)]
    : [sum * value, sum / value, sum + value, Math.abs(sum - value)];

const MONTHLY =
  /months?\b|monthly|monat|mois|mensuel|每个?月|\/ ?月|一个月|月額|매월|annual|yearly|(?:a|per) year|jährlich|im jahr|每年|一年|年額|매년/i;
const MONTHS: StatedAmount = { value: 12, unit: "", isBare: true };

/** "3 of 5 teams": in a sentence with more numbers than that, some pair would make almost any share. */
const MAX_RELATED = 4;

const isNearly = (told: number, value: number) => Math.abs(told - value) <= 0.001 * value;

/** What a reader works out from a source's amounts: how far they are apart, what they come to, and their shares. */
function createReckoning(source: string): (amount: StatedAmount) => boolean {
  const stated = todayBriefNumberValues(source).filter(({ isBare, unit }) => !isBare && unit !== "%");
  const sums = pairsOf(stated)
    .filter(({ less, more }) => isSameUnit(less.unit, more.unit))
    .flatMap(({ less, more }) =>
      [more.value - less.value, more.value + less.value].map((value) => ({ ...more, value })),
    );
  // Of numbers that have nothing to do with each other, some pair would make any share.
  const sentences = source
    .split(/[\n。；;]/)
    .map((sentence) => [
      ...todayBriefNumberValues(sentence, true),
      ...(MONTHLY.test(sentence) ? [MONTHS] : []),
    ])
    .filter(({ length }) => length > 0);
  const shares = sentences.flatMap((amounts) => [
    ...amounts.filter(({ unit }) => unit === "%").map(({ value }) => 1 - value / 100),
    ...pairsOf(amounts)
      .filter(({ less }) => less.value > 0)
      .filter(({ less, more }) =>
        amounts.length <= MAX_RELATED
          ? isSameUnit(less.unit, more.unit)
          : less.unit === more.unit && (less.unit !== "" || !(less.isBare || more.isBare)),
      )
      .flatMap(({ less: { value: less, unit }, more: { value: more } }) => [
        less / more,
        more / less - 1,
        1 - less / more,
        // "7 are done, 3 are left"
        ...(amounts.length === 2 ? [less / (less + more), more / (less + more)] : []),
        // Between two shares lie percentage points.
        ...(unit === "%" ? [(more - less) / 100] : []),
      ]),
  ]);
  const isShort = stated.length <= MAX_RECKONED;
  const exact = [
    ...totalsOf(isShort ? stated : []),
    ...sentences.flatMap(totalOf),
    ...(isShort ? sentences : []).flatMap((amounts) =>
      amounts
        .filter(({ isBare, unit }) => unit !== "%" && (!isBare || amounts.length <= MAX_RELATED))
        .flatMap((sum) =>
          amounts
            .filter(({ isBare, unit, value }) => value > 0 && (isBare || unit === "%"))
            .flatMap((other) => workedOut(sum, other).map((value) => ({ ...sum, value }))),
        ),
    ),
  ];
  return (amount) =>
    amount.unit === "%"
      ? shares.some((share) => isSameValue(amount, share * 100))
      : sums.some((sum) => isSameUnit(amount.unit, sum.unit) && isSameValue(amount, sum.value)) ||
        exact.some(({ unit, value }) => isSameUnit(amount.unit, unit) && isNearly(amount.value, value));
}

const GROUPED = String.raw`[1-9]\d{0,2}(?:\.\d{3})+`;
/** "12.500 €", "€12.500" and "1.250,50", in which nobody means thousandths; but "€1.234 billion" does. */
const EUROPEAN_AMOUNT = new RegExp(
  String.raw`(?<![\d.,])${GROUPED}(?:,\d\d?(?!\d)|(?= ?(?:€|eur)))` +
    String.raw`|(?<=(?:€|eur) ?)${GROUPED}(?![\d.]|,\d{3}| ?(?:${[...WORDS.keys()].join("|")})(?![a-z])| ?${SCALE})`,
  "gi",
);

/** Tells what its sources say, in their words or written in another way, from what they don't. */
export function createForeignAmountTest(source: string) {
  const pointed = withDecimalPoints(source);
  const readings = [
    ...new Set([
      source.replace(EUROPEAN_AMOUNT, withDecimalPoints),
      pointed,
      withFiguresForWords(plainText(pointed)),
    ]),
  ];
  // "200,000 people" are "20 万人".
  const known = readings.flatMap((reading) => todayBriefNumberValues(reading, true));
  const headings = Array.from(source.matchAll(HEADING_SCALE), ([, scale = ""]) => valueOf(scale));
  const numbers = readings.join("\n").normalize("NFKC").match(new RegExp(NUMBER, "g")) ?? [];
  const written = new Set(numbers.map(numberOf));
  const stands = (amount: StatedAmount) =>
    known.some(
      (each) =>
        isSameUnit(amount.unit, each.unit) &&
        [1, ...(each.isBare ? headings : [])].some((scale) => isSameValue(amount, each.value * scale)),
    );
  const words = plainText(source);
  /** What can't be read as a number must be told in the same words. */
  const hasForeignWords = (text: string) =>
    unreadNumbers(plainText(text)).some((number) => !words.includes(number) && !isVaguelyTold(number, words));
  let reckonings: readonly ReturnType<typeof createReckoning>[] | undefined;
  const follows = (amount: StatedAmount) =>
    (reckonings ??= readings.map(createReckoning)).some((isReckoned) => isReckoned(amount));
  /** Cards write numbers in their reader's way, too. */
  const isForeign = (text: string, isTold: (amount: StatedAmount) => boolean) =>
    hasForeignWords(text) ||
    [text, withDecimalPoints(text)].every((reading) =>
      todayBriefNumberValues(reading).some((amount) => !amount.isBare && !isTold(amount)),
    );
  return {
    stands,
    isInText: (text: string): boolean => isForeign(text, stands),
    /** The same for a text that explains, which may say what follows from its sources. */
    isInExplanation: (text: string): boolean =>
      isForeign(text, (amount) => stands(amount) || follows(amount)),
    /** For the figures of a chart, whose unit stands elsewhere. */
    isNumber: (value: number): boolean => !written.has(value) && !stands({ value, unit: "", isBare: true }),
  };
}
