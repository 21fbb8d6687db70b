export const PINYIN_INITIALS = "ABCDEFGHJKLMNOPQRSTWXYZ";

/** Sorts last among the characters that the pinyin order gives a syllable. */
const LAST_INDEXED = "咗";
const CACHED_NAMES = 2000;

const collator = typeof Intl === "undefined" ? undefined : new Intl.Collator("zh-CN-u-co-pinyin");

/** In pinyin order, U+FDD0 and a letter sort just before the first syllable that begins with that letter. */
const boundaries = Array.from(PINYIN_INITIALS, (initial) => `\uFDD0${initial}`);

/** Whether the platform's collation really carries the pinyin index. */
export const hasPinyinIndex =
  collator !== undefined && collator.compare("\uFDD0A", "阿") < 0 && collator.compare("阿", "\uFDD0B") < 0;

const keys = new Map<string, string>();

/** The name with each Han character as the initial of its pinyin syllable: 王小明 can be found as "wxm". */
export function toNameSearchKey(name: string): string {
  if (!collator) return name;
  const known = keys.get(name);
  if (known !== undefined) return known;

  const key = Array.from(name, (character) => initialOf(character, collator)).join("");
  if (keys.size >= CACHED_NAMES) {
    const [oldest] = keys.keys();
    if (oldest !== undefined) keys.delete(oldest);
  }
  keys.set(name, key);
  return key;
}

function initialOf(character: string, { compare }: Intl.Collator): string {
  if (!/\p{Script=Han}/u.test(character) || compare(character, LAST_INDEXED) > 0) return character;
  let [low, high] = [0, boundaries.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (compare(character, boundaries[middle] ?? "") >= 0) low = middle + 1;
    else high = middle;
  }
  return PINYIN_INITIALS[low - 1]?.toLowerCase() ?? character;
}
