import type { Locale } from "@corvane/localization/locales.ts";

/**
 * The encoding of a text that doesn't say it: the one in which its characters are the most usual ones. Used wherever
 * bytes become text, in pages too.
 */

/** Four of five characters of Chinese texts, and what people are called. */
const CHINESE = new Set(
  "一是人了不在有大中国和为这上他个地年来我会以到时要出的生学说道民家子也成行下们于后就发自之对得主长可过天作分方用多你着部能市等业" +
    "全里工公经本都而高政法面门动日进区事代那去心小同北定开产前其军还然起种所如现理机体表力好外与文当两实重新三么只山水关明从化平建又制" +
    "南内西没此将员名手最东头者月间无安看见各城十相但已些正口通想度加第她合院物性战由位常点海意场武使次二向治因立数样身情入原问把路被并" +
    "利石老教万知级量任江及应省资委务元美特期世湖回系比气汉总展电科金先声提品设或义王社很统处四首共马形己儿司太目基领队直计别女权话少流命" +
    "至报米给打变果书清活几州姓址编号码李张刘陈杨黄赵吴周徐孙朱胡郭何林罗郑梁谢宋唐许邓冯韩曹曾彭萧蔡潘田董袁余叶蒋杜苏魏程吕丁沈姚卢" +
    "伟芳娜敏静秀英丽强磊军洋勇艳杰娟涛超兰霞刚桂" +
    "称价格销售额单客订购货款税票联邮箱备注状态类型规备存",
);
const KOREAN = new Set(
  "이다는에의을를가고은하로사한지도시기인아서자대정해부수제일전리어나으만들과그보스라상원장거있국여주적조구게마니비성공미모경우면며선안연실" +
    "계유동회관생산영화용학신금물분업방중소식발내세개호간위단당년월양치통최무문건요저체행명되진오러않없었았것등할될까역매출합객품량격번울차",
);
const PUNCTUATION = new Set("，。、：；！？（）“”《》「」・￥«»„’–…\u00A0°§€²³");
/** Of Western texts, and what may stand right before or after a letter there. */
const SIGNS = new Set([...PUNCTUATION, ...new Set("¿¡µ©®±×½¼¾£")]);
const STARTS = new Set("‘“„«»¿¡’–…\u00A0°§µ");
const ENDS = new Set(["’", "”", "…", "–", "»", "\u00A0", "®", "m²", "m³"]);

interface Standard {
  readonly encoding: string;
  /** The first bytes of the characters in daily use, with which each standard begins. */
  readonly daily: readonly [first: number, last: number];
  readonly trail: number;
  /** How rare one of them is. */
  readonly rarity: number;
}

const GB: Standard = { encoding: "gb18030", daily: [0xb0, 0xd7], trail: 0xa1, rarity: 8.5 };
const JIS: Standard = { encoding: "shift_jis", daily: [0x88, 0x97], trail: 0x40, rarity: 8 };
const KS: Standard = { encoding: "euc-kr", daily: [0xb0, 0xc8], trail: 0xa1, rarity: 8.5 };
const EAST_ASIAN = new Map([
  ["gb18030", GB],
  ["big5", { encoding: "big5", daily: [0xa4, 0xc6], trail: 0x40, rarity: 8 }],
  ["shift_jis", JIS],
  ["euc-jp", JIS],
  ["euc-kr", KS],
]);
/** Of languages, as a text is in one of them mostly. */
const ALPHABETS = new Map(
  Object.entries({
    "windows-1252": "äöüßé éèêëàâçôîïûùœæ áéíóúñü áàâãéêíóôõúç àèéìòù åäöé æøåé ëïéèöü",
    "windows-1250": "ąćęłńóśźż áčďéěíňóřšťúůýž áäčďéíĺľňóôŕšťúýž áéíóöőúüű čćđšž",
    "windows-1251": "абвгдежзийклмнопрстуфхцчшщъыьэюяё",
  }).map(([encoding, alphabets]) => [encoding, alphabets.split(" ").map((letters) => new Set(letters))]),
);
/** What older programs write on computers of a language. */
const LEGACY: Readonly<Record<Locale, string>> = {
  "zh-CN": "gb18030",
  "ja-JP": "shift_jis",
  "ko-KR": "euc-kr",
  "en-US": "windows-1252",
};

const [ASCII, BROKEN, RARE, ODD, UNLIKELY] = [3, 30, 14, 5, 4];
const MAX_SAMPLE_BYTES = 2_000;
/** Of a line, before its first character that tells something. */
const MAX_LEAD_BYTES = 100;

const dailyUse = new Map<Standard, ReadonlySet<string>>();

function isInDailyUse(character: string, standard: Standard): boolean {
  let characters = dailyUse.get(standard);
  if (!characters) {
    const [first, last] = standard.daily;
    const codes: number[] = [];
    for (let lead = first; lead <= last; lead += 1)
      for (let trail = standard.trail; trail < 0xff; trail += 1) codes.push(lead, trail, 0x0a);
    characters = new Set(new TextDecoder(standard.encoding).decode(Uint8Array.from(codes)).split("\n"));
    dailyUse.set(standard, characters);
  }
  return characters.has(character);
}

function rarityOf(character: string, standard: Standard): number {
  if (PUNCTUATION.has(character)) return 5;
  if (standard === GB && CHINESE.has(character)) return 6.5;
  if (standard === KS && KOREAN.has(character)) return 5.5;
  if (standard === JIS && character >= "\u3040" && character < "\u3100") return 4.5;
  if (standard === JIS && character >= "\uFF61" && character < "\uFFA0") return 6;
  return isInDailyUse(character, standard) ? standard.rarity : RARE;
}

function westernRarity(character: string, before: string, alphabet: ReadonlySet<string>): number {
  if (isLetter(character)) return alphabet.has(character.toLowerCase()) ? 5 : 10;
  const mayFollow = !isLetter(before) || ENDS.has(character) || ENDS.has(before + character);
  return SIGNS.has(character) && mayFollow ? 5 : 12;
}

const isPrivate = (character: string) => character >= "\uE000" && character < "\uF900";
const isAscii = (character: string) => character < "\x80";
const isLetter = (character: string) => (isAscii(character) ? /[a-z]/i : /\p{L}/u).test(character);
const isUpper = (character: string) => character !== character.toLowerCase();

/** Whether a letter hardly ever follows what stands before it. */
function isOddAfter(before: string, letter: string, encoding: string): boolean {
  const isOfWords = ALPHABETS.has(encoding);
  if (!isLetter(before)) return isOfWords && !isAscii(before) && !STARTS.has(before);
  if (isOfWords && isUpper(letter) && !isUpper(before)) return true;
  // Western letters with accents stand alone among ASCII's, all others among themselves.
  return isOfWords && encoding !== "windows-1251"
    ? !isAscii(letter) && !isAscii(before)
    : isAscii(letter) !== isAscii(before);
}

/** How improbable a text is, in any unit that is the same for all encodings. Stops at `limit`. */
function surpriseOf(
  text: string,
  encoding: string,
  alphabet: ReadonlySet<string> | undefined,
  limit: number,
): number {
  const standard = EAST_ASIAN.get(encoding);
  let [total, before] = [0, " "];
  for (const character of text) {
    if (character === "\uFFFD" || isPrivate(character)) total += BROKEN;
    else if (isAscii(character)) total += ASCII;
    else if (standard) total += rarityOf(character, standard);
    else total += alphabet ? westernRarity(character, before, alphabet) : 7;
    if (total >= limit) return total;
    const isPlain = encoding === "utf-8" || (isAscii(character) && isAscii(before));
    if (!isPlain && isLetter(character) && isOddAfter(before, character, encoding)) total += ODD;
    before = character;
  }
  return total;
}

/** The lines with other characters than ASCII's. */
function sampleOf(bytes: Uint8Array): Uint8Array {
  const sample = new Uint8Array(MAX_SAMPLE_BYTES);
  let size = 0;
  for (let at = 0; at < bytes.length && size < sample.length; at += 1) {
    if ((bytes[at] ?? 0) < 0x80) continue;
    const start = Math.max(bytes.lastIndexOf(0x0a, at) + 1, at - MAX_LEAD_BYTES);
    at = bytes.indexOf(0x0a, at);
    if (at < 0) at = bytes.length;
    const line = bytes.subarray(start, Math.min(at + 1, start + sample.length - size));
    sample.set(line, size);
    size += line.length;
  }
  return sample.subarray(0, size);
}

/** For bytes that are no UTF-8, or a damaged one. Between equally good encodings, the language decides. */
export function guessEncoding(bytes: Uint8Array, locale: Locale = "zh-CN"): string {
  const sample = sampleOf(bytes);
  const own = LEGACY[locale];
  const likely = new Set([own, "utf-8", "gb18030", "windows-1252"]);
  let best = { encoding: own, surprise: Infinity };
  for (const encoding of new Set([...likely, ...EAST_ASIAN.keys(), ...ALPHABETS.keys()])) {
    // The last character may be cut off.
    const text = new TextDecoder(encoding).decode(sample, { stream: sample.length === MAX_SAMPLE_BYTES });
    const start = likely.has(encoding) ? 0 : UNLIKELY;
    for (const alphabet of ALPHABETS.get(encoding) ?? [undefined]) {
      const surprise = start + surpriseOf(text, encoding, alphabet, best.surprise - start);
      if (surprise < best.surprise) best = { encoding, surprise };
    }
  }
  return best.encoding;
}

/** Of no language in daily use, but for some that need others beside them. */
const RARE_LETTERS =
  /[\u0591-\u05C7\u0329-\u0385\u0180-\u019F\u01A2-\u01AE\u01B1-\u0217\u021C-\u02BA\u02C0-\u0325\u03D0-\u0400\u0460-\u0530]/;

/** A few Chinese words, such as "状态" in GB18030, are valid UTF-8 by chance. Nobody uses the letters that they show. */
export function isUtf8ByChance(bytes: Uint8Array): boolean {
  const sample = sampleOf(bytes);
  const shown = new TextDecoder().decode(sample);
  const isOdd = sample.length < MAX_SAMPLE_BYTES && RARE_LETTERS.test(shown) && !shown.includes("\uFFFD");
  if (!isOdd) return false;
  const text = new TextDecoder(GB.encoding).decode(sample);
  return Array.from(text).every(
    (character) => isAscii(character) || isInDailyUse(character, GB) || PUNCTUATION.has(character),
  );
}

export function markedEncoding([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return "utf-16le";
  return first === 0xfe && second === 0xff ? "utf-16be" : undefined;
}

/** Nothing for an unknown encoding. */
export const decoderFor = (label: string | undefined) => {
  try {
    return label === undefined ? undefined : new TextDecoder(label);
  } catch {
    return undefined;
  }
};

function readText(bytes: Uint8Array, { declared, locale }: TextOrigin) {
  const decoded = (encoding: string) => ({ encoding, text: new TextDecoder(encoding).decode(bytes) });
  const marked = markedEncoding(bytes);
  if (marked) return decoded(marked);
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    const isCertain = declared !== undefined || text.length === bytes.length || !isUtf8ByChance(bytes);
    return isCertain ? { encoding: "utf-8", text } : decoded(GB.encoding);
  } catch {
    const known = decoderFor(declared)?.encoding;
    // Other encodings than UTF-16 have no zeros, but pictures and programs do.
    const isBinary = !known && bytes.includes(0);
    return decoded(known ?? (isBinary ? "utf-8" : guessEncoding(bytes, locale)));
  }
}

/** UTF-16 by its byte order mark, else UTF-8, else the encoding that the text declares or looks like. */
export const decodeText = (bytes: Uint8Array, origin: TextOrigin = {}): string =>
  readText(bytes, origin).text;

/** The encoding in which `decodeText` reads a text. */
export const textEncodingOf = (bytes: Uint8Array): string => readText(bytes, {}).encoding;

/** The same text in UTF-8. What is UTF-8 or no text stays byte for byte. */
export function toUtf8<Bytes extends Uint8Array>(bytes: Bytes): Bytes | Uint8Array<ArrayBuffer> {
  const text = decodeText(bytes);
  return text === new TextDecoder().decode(bytes) ? bytes : new TextEncoder().encode(text);
}

interface TextOrigin {
  readonly declared?: string | undefined;
  /** Of whoever reads it. */
  readonly locale?: Locale | undefined;
}
