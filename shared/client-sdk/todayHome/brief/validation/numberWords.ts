/** Large numbers in words, in all four languages, as digits: what is told in words is checked like all else. */

const COUNTS = [
  "zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen",
  "twenty thirty forty fifty sixty seventy eighty ninety",
].map((words) => words.split(" "));
const ENGLISH: ReadonlyMap<string, number> = new Map([
  ["a", 1],
  ["an", 1],
  ...(COUNTS[0] ?? []).map((word, value) => [word, value] as const),
  ...(COUNTS[1] ?? []).map((word, index) => [word, (index + 2) * 10] as const),
]);
const ENGLISH_SCALES = new Map([
  ["thousand", 1e3],
  ["million", 1e6],
  ["billion", 1e9],
  ["trillion", 1e12],
]);
const LARGE = [...ENGLISH_SCALES.keys()].join("|");
const COUNT = COUNTS.flat().join("|");
const MONEY =
  "(?:us |hk )?(?:dollars?|bucks|quid|euros?|pounds?|yuan|yen|won|rmb|usd|eur|gbp|cny|jpy|krw|percent|per cent)";
const ENGLISH_NUMBER = new RegExp(
  String.raw`(?<![\w-])(?:(?<!(?:of|half|quarter) )an?(?= (?:hundred|${LARGE})\b)|${COUNT})(?:(?: |-| (?<=hundred )and )(?:${COUNT}|hundred|${LARGE})(?![\w]))*(?! (?:and )?(?:a )?(?:half|quarter))(?![\w])(?: (?=${MONEY}\b))?`,
  "g",
);

function readEnglish(words: string): string {
  let [total, section] = [0, 0];
  let isLarge = false;
  for (const word of words.split(/[ -]/)) {
    const scale = ENGLISH_SCALES.get(word);
    if (scale !== undefined) {
      total += (section || 1) * scale;
      section = 0;
      isLarge = true;
    } else if (word === "hundred") section = (section || 1) * 100;
    else section += ENGLISH.get(word) ?? 0;
  }
  const value = total + section;
  // Numbers that count things are left in words, like "one" that stands for somebody.
  if (isLarge) return `${value / 1e3} thousand${words.endsWith(" ") ? " " : ""}`;
  return words.endsWith(" ") ? `${value} ` : words;
}

/** As they are written on cheques. */
const FORMAL = new Map(
  Array.from("壹贰叁肆伍陆柒捌玖拾佰仟兩", (sign, index) => [sign, "一二三四五六七八九十百千两"[index]]),
);
const FORMAL_SIGN = new RegExp(`[${[...FORMAL.keys()].join("")}]`, "g");

const KOREAN_DIGITS = "일이삼사오육칠팔구";
const KOREAN_MONEY = "(?:원(?![칙인본])|달러|유로|엔(?!진)|위안|파운드)";
/** Most of these syllables are parts of other words, unless money follows, or a number of several. */
const KOREAN_NUMBER = new RegExp(
  String.raw`(?<![가-힣])(?<!(?:[\d(:]|몇) *)(?:(?:[${KOREAN_DIGITS}]?[십백천만억조])+[${KOREAN_DIGITS}]? ?)+(?=${KOREAN_MONEY})` +
    `|(?<![가-힣])(?:[${KOREAN_DIGITS}][십백천])+[만억]`,
  "g",
);
const readKorean = (words: string) =>
  (/^[십백천만억조]/.test(words) ? `一${words}` : words)
    .replaceAll(" ", "")
    .replace(
      new RegExp(`[${KOREAN_DIGITS}]`, "g"),
      (digit) => "一二三四五六七八九"[KOREAN_DIGITS.indexOf(digit)] ?? digit,
    );

const HAN = "零〇一二两三四五六七八九十百千";
/** No sums, though they are made of numerals. */
const IDIOMS = new RegExp(
  `(?<![${HAN}\\d] *)万が?一|十万火急|十万八千里|成千上万|千千万万|(?:one|an?) hundred per ?cent (?=sure|certain)|thanks a million|one in a million`,
  "g",
);
/** "百万元" is one million, unless it is a column's heading or follows digits. */
const BARE_SCALE = new RegExp(
  `(?<![${HAN}\\d几幾数數上何(:] *)([百千][万萬亿億]?)(?=(?:美|欧|日|港)?元|円|块)`,
  "g",
);

const NEXT_PLACES = new Map([
  ["百", "十"],
  ["千", "百"],
  ["万", "千"],
  ["萬", "千"],
  ["亿", "千万"],
  ["億", "千万"],
]);
/** How sums are told in talk. What may be something else, as in "five grand pianos" or "a 5k run", isn't read. */
const SPOKEN: readonly (readonly [RegExp, string | ((...parts: string[]) => string)])[] = [
  [
    /(?<![\w-])(?<!(?:and|quarters? of) )(?:half an? |(?:eine )?halbe |une? demi[- ])(?=(?:million|milliard|billion)\b)/g,
    "0.5 ",
  ],
  [/(?<![\w-])(?:eine|une?) (?=(?:million|milliard)\b)/g, "1 "],
  [
    new RegExp(
      String.raw`(?<=(?:\d|\b(?:${COUNT}|hundred)) )grand(?=$|[^\w\s-]| (?:for|from|in|on|to|per|by|each|more|less|today)\b)`,
      "g",
    ),
    "thousand",
  ],
  [
    /(?<![\w.,-])(?!401k)(\d[\d,.]*)k(?![\w-]| ?(?:runs?|races?|context|tokens?|monitors?|screens?|displays?|tvs?|videos?|resolution|跑|马拉松|屏|显示|视频|分辨率|ラン|マラソン|モニター|動画|달리기|마라톤|모니터|영상))/g,
    "$1 thousand",
  ],
  [
    /반값|절반 가격|半[价價额額]|(?<![一二三四五六七八九\d.])[五5]折|half[ -](?:price|off)\b|half the price\b/g,
    " 50% ",
  ],
  // "三点五万" is 35,000, unless something is due at three.
  [
    new RegExp(
      `(?<![上下中]午|凌晨|[早晚]上?)(?<![${HAN}\\d])([${HAN}]+)点([零〇一二三四五六七八九]{1,3})([万萬亿億])`,
      "g",
    ),
    (_, whole = "", tenths = "", scale = "") =>
      (/^[零〇]$/.test(whole) ? "" : whole + scale) +
      Array.from(tenths, (digit, place) => (/[零〇]/.test(digit) ? "" : `${digit}${"千百十"[place]}`)).join(
        "",
      ) +
      (/[亿億]/.test(scale) ? "万" : ""),
  ],
  // "五万一个月" is 50,000 for each month, and "千万一定" no sum at all.
  [
    /(?<=[百千万萬亿億][一二两三四五六七八九]?)一(?=[个個年月周季天晚次场期人件套台辆部张份位间户家桌亩平斤吨箱瓶盒定起直样])/g,
    " 一",
  ],
  // "五万三个月" is 50,000 for three months.
  [/(?<=[百千万萬亿億])(?=[二两三四五六七八九](?:[个個]月|天|次|人|年(?![薪终底度])))/g, " "],
  // "两万五" is 25,000, whatever stands after it: 20,005 has a "零". In Japanese it hasn't.
  [
    new RegExp(
      `(?<=[一二两三四五六七八九十\\d])([百千万萬亿億])([一二两三四五六七八九1-9])(?![${HAN}万萬亿億\\d円]|[.,点]\\d)`,
      "gu",
    ),
    (_, scale, digit) => `${scale}${digit}${NEXT_PLACES.get(scale)}`,
  ],
];

/** Expects lower case. */
export const withNumbersRead = (text: string): string =>
  SPOKEN.reduce((read, [words, sum]) => read.replace(words, sum as string), text.replace(IDIOMS, " "))
    // "A 5-million budget"
    .replace(new RegExp(`(?<=\\d)-(?=(?:${LARGE})\\b)`, "g"), " ")
    .replace(FORMAL_SIGN, (sign) => FORMAL.get(sign) ?? sign)
    // "两个亿"
    .replace(new RegExp(`(?<=[${HAN}\\d] ?)个(?=[万亿])`, "g"), "")
    .replace(BARE_SCALE, "一$1")
    .replace(KOREAN_NUMBER, readKorean)
    .replace(ENGLISH_NUMBER, readEnglish);

const VAGUE = "an?|and|of|the|half|quarter|third|several|few|couple|dozens?|tens|hundreds?|many|some";
const UNREAD = new RegExp(
  [
    String.raw`(?<!\d[ -]?)(?<![\w-])(?:(?:${VAGUE}|${COUNT})[ -])*(?:${LARGE})s?(?!\w)`,
    `(?<![早晚以网线马])(?:[几幾数數上何][十百千]*|[${HAN}\\d] ?[多余餘来來])[万萬亿億]`,
    "半个?[万亿億]",
    `(?:수|몇 ?)[십백천]*[만억조](?= ?${KOREAN_MONEY})`,
  ].join("|"),
  "g",
);

/** The large numbers that `withNumbersRead` leaves in words, such as "half a million" and "几千万". */
export const unreadNumbers = (text: string): readonly string[] => withNumbersRead(text).match(UNREAD) ?? [];
