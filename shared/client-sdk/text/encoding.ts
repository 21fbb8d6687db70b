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
/** What may follow a Western letter. */
const ENDS = new Set("’”…–»²³");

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
const LETTERS = new Map([
  ["windows-1252", new Set("äöüßéèêàâçôîûëïñáíóúãõåøæ¿¡µ©®±×½¼¾")],
  ["windows-1250", new Set("ąćęłńóśźżáčďéěíňřšťúůýžäöüßőű")],
  ["windows-1251", new Set("абвгдежзийклмнопрстуфхцчшщъыьэюяё")],
]);
/** What older programs write on computers of a language. */
const LEGACY: Readonly<Record<Locale, string>> = {
  "zh-CN": "gb18030",
  "ja-JP": "shift_jis",
  "ko-KR": "euc-kr",
  "en-US": "windows-1252",
};

const [ASCII, BROKEN, RARE, ODD, UNLIKELY] = [3, 30, 14, 5, 4];
const MAX_SAMPLE_BYTES = 4_000;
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

const isPrivate = (character: string) => character >= "\uE000" && character < "\uF900";
const isAscii = (character: string) => character < "\x80";
const isLetter = (character: string) => (isAscii(character) ? /[a-z]/i : /\p{L}/u).test(character);

/** How improbable a text is, in any unit that is the same for all encodings. */
function surpriseOf(text: string, encoding: string): number {
  const [letters, standard] = [LETTERS.get(encoding), EAST_ASIAN.get(encoding)];
  const isWestern = letters !== undefined && encoding !== "windows-1251";
  let total = 0;
  let before = { isAscii: true, isLetter: false };
  for (const character of text) {
    const own = { isAscii: isAscii(character), isLetter: isLetter(character) };
    if (character === "\uFFFD" || isPrivate(character)) total += BROKEN;
    else if (own.isAscii) total += ASCII;
    else if (standard) total += rarityOf(character, standard);
    else if (letters) {
      const isUsual = letters.has(character.toLowerCase()) || PUNCTUATION.has(character);
      total += isUsual && (own.isLetter || !before.isLetter || ENDS.has(character)) ? 5 : 9;
    } else total += 7;
    // Western letters with accents stand alone among ASCII's, all others among themselves.
    const isOdd = isWestern ? !own.isAscii && !before.isAscii : own.isAscii !== before.isAscii;
    if (isOdd && own.isLetter && before.isLetter && encoding !== "utf-8") total += ODD;
    before = own;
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
  for (const encoding of new Set([...likely, ...EAST_ASIAN.keys(), ...LETTERS.keys()])) {
    // The last character may be cut off.
    const text = new TextDecoder(encoding).decode(sample, { stream: sample.length === MAX_SAMPLE_BYTES });
    const surprise = surpriseOf(text, encoding) + (likely.has(encoding) ? 0 : UNLIKELY);
    if (surprise < best.surprise) best = { encoding, surprise };
  }
  return best.encoding;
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

/** UTF-16 by its byte order mark, else UTF-8, else the encoding that the text declares or looks like. */
export function decodeText(bytes: Uint8Array, { declared, locale }: TextOrigin = {}): string {
  const marked = markedEncoding(bytes);
  if (marked) return new TextDecoder(marked).decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    const known = decoderFor(declared);
    // Other encodings than UTF-16 have no zeros, but pictures and programs do.
    const isBinary = !known && bytes.includes(0);
    return (known ?? new TextDecoder(isBinary ? "utf-8" : guessEncoding(bytes, locale))).decode(bytes);
  }
}

interface TextOrigin {
  readonly declared?: string | undefined;
  /** Of whoever reads it. */
  readonly locale?: Locale | undefined;
}
