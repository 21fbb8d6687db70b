/*
 * Works out the label in front of each list paragraph of a Word document. `listMarkers` reads all
 * definitions once and returns a function that remembers its counts between calls. That function
 * must therefore be called exactly once for each list paragraph, in document order, and a new one
 * is needed for every document. It fills the placeholders of a level's pattern with counts written
 * by `formatNumber`.
 */
import { attributesOf, XmlScanner, type XmlElement } from "./xml.ts";

const scan = {
  abstract: new XmlScanner("abstractNum"),
  abstractId: new XmlScanner("abstractNumId"),
  format: new XmlScanner("numFmt"),
  legal: new XmlScanner("isLgl"),
  level: new XmlScanner("lvl"),
  link: new XmlScanner("numStyleLink"),
  linked: new XmlScanner("styleLink"),
  list: new XmlScanner("num"),
  override: new XmlScanner("lvlOverride"),
  overrideStart: new XmlScanner("startOverride"),
  start: new XmlScanner("start"),
  text: new XmlScanner("lvlText"),
};

/**
 * Levels count from 0, so there are nine.
 */
const MAX_LEVEL = 8;

const valueIn = (xml: string, scanner: XmlScanner) => attributesOf(scanner.first(xml)).get("w:val");

interface Level {
  readonly format: string;
  /** With "%1" for the number of the first level, and so on. */
  readonly text: string;
  readonly start: number;
  /** Whether the numbers of higher levels are plain ones here: "1.2" below "Article I". */
  readonly isLegal: boolean;
}

const levelOf = ({ content }: XmlElement): Level => ({
  format: valueIn(content, scan.format) ?? "decimal",
  text: valueIn(content, scan.text) ?? "",
  start: Number(valueIn(content, scan.start) ?? 1),
  isLegal: scan.legal.first(content) !== undefined,
});

/**
 * Past z the letter is repeated, not combined: 26 is "z", 27 is "aa" and 28 is "bb".
 */
const letter = (number: number) =>
  String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));

/**
 * Must run from the largest value to the smallest, since `roman` takes each as often as it fits:
 * 14 gives x, then iv.
 */
const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
});

function roman(number: number): string {
  let [rest, text] = [number, ""];
  for (const [digits, value] of ROMAN) for (; rest >= value; rest -= value) text += digits;
  return text;
}

/** Up to 99, as further ones are hardly used for clauses. */
function chinese(number: number): string {
  // 12 becomes 十二, 20 becomes 二十 and 35 becomes 三十五; 105 stays in digits.
  const digits = "零一二三四五六七八九";
  const [tens, ones] = [Math.floor(number / 10), number % 10];
  if (tens === 0 || tens > 9) return tens === 0 ? (digits[ones] ?? "") : String(number);
  return `${tens > 1 ? digits[tens] : ""}十${ones > 0 ? digits[ones] : ""}`;
}

const KANA = "アイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワヲン";
const CIRCLES = "①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳";
/** What some lists count with, in place of digits. */
const SERIES: Readonly<Record<string, string>> = {
  aiueo: KANA,
  aiueoFullWidth: KANA,
  decimalEnclosedCircle: CIRCLES,
  decimalEnclosedCircleChinese: CIRCLES,
  ganada: "가나다라마바사아자차카타파하",
  ideographTraditional: "甲乙丙丁戊己庚辛壬癸",
};

/**
 * A number that its format can't write falls back to digits: the eleventh item of a series of ten
 * signs is "11".
 */
export function formatNumber(number: number, format: string): string {
  const sign = SERIES[format]?.[number - 1];
  // Numbers below 1 must leave here, as `letter` would ask `repeat` for a negative count from -26
  // down.
  if (number < 1 || sign) return sign ?? String(number);
  if (/^(?:chinese|taiwanese|japaneseCounting|ideographDigital)/.test(format)) return chinese(number);
  if (format === "decimalZero") return String(number).padStart(2, "0");
  const written = format.endsWith("Letter") ? letter(number) : format.endsWith("Roman") ? roman(number) : "";
  return (format.startsWith("upper") ? written.toUpperCase() : written) || String(number);
}

/** Writes the number or bullet of each paragraph of a list, as "4.2" for a contract's clause. */
export function listMarkers(numbering: string): (list: string, level: number) => string {
  const abstracts = Array.from(scan.abstract.all(numbering), (element) => ({
    id: attributesOf(element).get("w:abstractNumId"),
    link: valueIn(element.content, scan.link),
    linked: valueIn(element.content, scan.linked),
    levels: Array.from(scan.level.all(element.content), levelOf),
    counts: [] as (number | undefined)[],
  }));
  const lists = new Map(
    Array.from(scan.list.all(numbering), (element) => {
      const abstractId = valueIn(element.content, scan.abstractId);
      // Lists of one kind go on with each other's numbers, unless one begins anew.
      const own = abstracts.find(({ id }) => id === abstractId);
      // A definition that only links to a list style takes its levels and counts from the one that
      // defines this style.
      const abstract = own?.link === undefined ? own : abstracts.find(({ linked }) => linked === own.link);
      // A copy, so that one list's overrides don't reach others of the same definition.
      const levels = [...(abstract?.levels ?? [])];
      const restarts = new Set<number>();
      for (const override of scan.override.all(element.content)) {
        const at = Number(attributesOf(override).get("w:ilvl"));
        const changed = scan.level.first(override.content);
        const level = changed ? levelOf(changed) : levels[at];
        const start = valueIn(override.content, scan.overrideStart);
        // A new start alone keeps the format and text of the level.
        if (level) levels[at] = start === undefined ? level : { ...level, start: Number(start) };
        // Only noted here: the counts are shared, and an earlier list may still be using them when
        // this one is first met.
        if (start !== undefined) restarts.add(at);
      }
      return [attributesOf(element).get("w:numId"), { counts: abstract?.counts ?? [], levels, restarts }];
    }),
  );
  return (id, givenLevel) => {
    const list = lists.get(id);
    // A level that is missing or not a number counts as the first.
    const level = Math.min(MAX_LEVEL, givenLevel || 0);
    const { format = "none", text = "", isLegal = false } = list?.levels[level] ?? {};
    if (!list || format === "none") return "";
    const { counts, levels, restarts } = list;
    // Done at the first paragraph of this list only, as the set is emptied right after.
    for (const at of restarts) counts[at] = undefined;
    restarts.clear();
    // With a start of 3 the first paragraph gets 2 + 1 = 3 and the next one 4.
    counts[level] = (counts[level] ?? (levels[level]?.start ?? 1) - 1) + 1;
    // Forgets the counts of deeper levels, so that after 1.1, 1.2 and 2 comes 2.1, not 2.3.
    counts.length = level + 1;
    if (format === "bullet") return "-";
    return text.replace(/%([1-9])/g, (_, digit: string) => {
      const at = Number(digit) - 1;
      const written = isLegal ? "decimal" : levels[at]?.format;
      // A higher level that no paragraph has used yet shows its start value without being counted.
      return formatNumber(counts[at] ?? levels[at]?.start ?? 1, written ?? "decimal");
    });
  };
}
