/** What people write in words, and readers put into figures: "zehn Prozent", "a third", "doubled", "20-25k", "八折". */

const NUMERALS: ReadonlyMap<string, number> = new Map(
  (
    [
      ["two|zwei|deux", 2],
      ["three|drei|trois", 3],
      ["four|vier|quatre", 4],
      ["five|fünf|cinq", 5],
      ["six|sechs", 6],
      ["seven|sieben|sept", 7],
      ["eight|acht|huit", 8],
      ["nine|neun|neuf", 9],
      ["ten|zehn|dix", 10],
      ["eleven|elf|onze", 11],
      ["twelve|zwölf|douze", 12],
      ["fifteen|fünfzehn|quinze", 15],
      ["twenty|zwanzig|vingt", 20],
      ["thirty|dreißig|trente", 30],
      ["forty|vierzig|quarante", 40],
      ["fifty|fünfzig|cinquante", 50],
      ["sixty|sechzig|soixante", 60],
      ["seventy|siebzig", 70],
      ["eighty|achtzig|quatre-vingts?", 80],
      ["ninety|neunzig", 90],
      ["hundert", 100],
    ] as const
  ).flatMap(([words, value]) => words.split("|").map((word) => [word, value] as const)),
);
const NUMERAL = [...NUMERALS.keys()].toSorted((one, other) => other.length - one.length).join("|");
const HAN = "零一二三四五六七八九十";
const hanDigit = (sign: string) => HAN.indexOf(sign);
const percent = (part: number, whole: number) => ` ${Math.round((part / whole) * 1e4) / 100}% `;

type Reading = readonly [RegExp, string | ((...parts: string[]) => string)];

/** In their order: the later ones read what the earlier ones have made. */
const READINGS: readonly Reading[] = [
  // "Fünftausend", "deux cents", "zweihundert", but not "ten cents"
  [
    new RegExp(
      String.raw`(?<!\p{L})(${NUMERAL})(?: ?(tausend|mille)| ?(hundert|(?<=(?:deux|trois|quatre|cinq|sept|huit|neuf) )cents?))?(?!\p{L})`,
      "gu",
    ),
    (_, numeral = "", thousand, hundred) =>
      String((NUMERALS.get(numeral) ?? 1) * (thousand ? 1000 : hundred ? 100 : 1)),
  ],
  // "20-25k" is from 20,000 on.
  [
    /(?<![\d.,-])(\d[\d.,]*) ?(?:[-–~]|to|bis|à|至|到) ?(?=\d[\d.,]* ?(k|m|tsd|tausend|thousand|mio|million|万|亿)(?![a-z]))/g,
    "$1 $2 - ",
  ],
  [/(?<=\d) ?(?:teur|t€|k€|keur|(?:tsd\.?|tausend|mille) ?(?:euros?|eur|€))(?!\p{L})/gu, " thousand eur"],
  [/(?<=\d) ?(?:tsd\.?|tausend|k)(?!\p{L})/gu, " thousand"],
  [/(?<=\d) ?million(?:en|s)(?!\p{L})|(?<=\d)m(?![\w²³])/gu, " million"],
  [/(\d+) ?cents?(?!\p{L})/gu, (_, cents) => String(Number(cents) / 100)],
  [/(?<=\d) ?milliard(?:en?|s)?(?!\p{L})/gu, " billion"],
  [
    /(\d+) ?(?:basis points?|basispunkte?n?|bps?|个?基点)(?!\p{L})/gu,
    (_, points) => percent(Number(points), 1e4),
  ],
  [/(?<=\d) ?(?:prozent(?:punkte?n?)?|pour ?cent|por ciento|per cento)(?!\p{L})/gu, "%"],
  [
    /([一二三四五六七八九])([一二三四五六七八九])?折/g,
    (_, tens = "", units) => ` ${hanDigit(tens)}${units ? hanDigit(units) : 0}% `,
  ],
  [
    /([二三四五六七八九十])分之([一二三四五六七八九])/g,
    (_, whole = "", part = "") => percent(hanDigit(part), hanDigit(whole)),
  ],
  [/五五分成/g, " 50% "],
  // "增长 1.5 倍" is by 150 %, "是去年的 3 倍" 200 % more.
  [/(\d+(?:\.\d+)?) ?倍/g, (_, times) => ` ${Number(times) * 100}% ${(Number(times) - 1) * 100}% `],
  [/(\d+|one) and a half(?!\p{L})/gu, (_, whole) => `${Number(whole) || 1}.5`],
  // "The second half", "half past ten", "viertel vor zehn", but not "up a quarter to 1,250"
  [
    /(?:first|second|erste|zweite) (?:half|hälfte)|half[ -](?:past|(?:an? )?(?:day|year|hour))|(?<!by a )(?:quarter|viertel) (?:past|to|after|nach|vor) \d\d?(?![\d.,])|quart d'heure/g,
    " ",
  ],
  [/(?<!\p{L})(?:one|1) (?:in|out of) (\d+)/gu, (_, whole) => percent(1, Number(whole))],
  [
    /jede[rsnm]? (dritte|vierte|fünfte|zehnte)/g,
    (_, part = "") => percent(1, { dritte: 3, vierte: 4, fünfte: 5 }[part] ?? 10),
  ],
  [
    /fifty-fifty|(?<!\p{L})(?:half|halved|hälfte|halbiert|moitié)(?!\p{L})|一半|半数|减半|半分|절반/gu,
    " 50% ",
  ],
  [/(?<!\p{L})(?:(?:an?|one) third|drittel|un tiers)(?!\p{L})/gu, percent(1, 3)],
  [/(?<!\p{L})(?:2 thirds|2 dritteln?|2 tiers)(?!\p{L})/gu, percent(2, 3)],
  [/(?<!\p{L})(?:3[ -]quarters?|3 vierteln?|dreivierteln?|3 quarts)(?!\p{L})/gu, " 75% "],
  [/(?<!\p{L})(?:(?:an?|one) quarter|viertel|un quart)(?!\p{L})/gu, " 25% "],
  [/(?<!\p{L})(?:(?:an?|one) fifth|fünftel|un cinquième)(?!\p{L})/gu, " 20% "],
  [
    /(?<!\p{L})(?:doubled|double (?:the|its|our|their)|twice (?:as|the)|verdoppelt|doublé)(?!\p{L})|翻了?一?[番倍]|倍増|두 배/gu,
    " 100% 200% ",
  ],
  [/(?<!\p{L})(?:tripled|triple (?:the|its|our|their)|verdreifacht|triplé)(?!\p{L})/gu, " 200% 300% "],
];

/** Only for sources: what a card tells in words needn't be reckoned. Expects lower case. */
export const withFiguresForWords = (source: string): string =>
  READINGS.reduce((read, [words, figures]) => read.replace(words, figures as string), source);

/** "Thousands" and the like, as they are told in each language. */
const VAGUE = [
  "(?:several |a few |many )?thousands?|tausende|(?:mehrere|einige|ein paar) tausend|(?:des|plusieurs) milliers|[几幾数數上]千(?!万)|수천(?!만)",
  "(?:several |a few |many )?millions?|(?:mehrere |einige )?millionen|(?:des|plusieurs) millions|[几幾数數上]百[万萬]|수백만",
  "tens of millions|[几幾数數上]千[万萬]|수천만",
  "hundreds of millions|[几幾数數上][亿億]|수억",
  "(?:several |a few |many )?billions?|(?:mehrere |einige )?milliarden|(?:des|plusieurs) milliards|[几幾数數上]十[亿億]|수십억",
].map((words) => ({
  whole: new RegExp(`^(?:${words})$`),
  within: new RegExp(`(?<!\\p{L})(?:${words})`, "u"),
}));

/** Whether the source speaks of as many, in whatever language. Expects lower case. */
export const isVaguelyTold = (number: string, source: string): boolean =>
  VAGUE.some(({ whole, within }) => whole.test(number) && within.test(source));
