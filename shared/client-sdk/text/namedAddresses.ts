/** With or without its scheme, up to what can't be part of an address. */
const ADDRESS = /(?:https?:\/\/|(?<![\w@.:/-])(?=(?:[\w-]+\.)+[a-z]{2}))[^\s<>"`]+/gi;

/** What a server learns of an address, the same for http and https. Nothing for what is no address. */
export function addressKey(address: string): string | undefined {
  const url = URL.parse(/^https?:/i.test(address) ? address : `https://${address}`);
  return url ? url.href.slice(url.protocol.length, url.hash ? -url.hash.length : undefined) : undefined;
}

const CHINESE_MARK = /[，。；：！？、（）【】《》「」『』“”‘’].*/s;

/** A sentence may go on behind an address with a full stop, brackets and quotes. */
const MAX_MARKS = 4;

/** The web addresses that stand in a text, as keys. Where it is unclear how far one reaches, each reading counts. */
export function addressesIn(text: string): string[] {
  const found = new Set<string | undefined>();
  for (const [match] of text.matchAll(ADDRESS)) {
    // One address may hold another, or follow it without a blank.
    for (const part of [match, ...match.split(/(?=https?:\/\/)/i)]) {
      for (let reading of [part, part.replace(CHINESE_MARK, ""), part.replace(/[^!-~].*/s, "")]) {
        found.add(addressKey(reading));
        for (let marks = 0; marks < MAX_MARKS && /[\p{P}\p{S}]$/u.test(reading); marks += 1) {
          reading = reading.slice(0, -1);
          found.add(addressKey(reading));
        }
      }
    }
  }
  return [...found].filter((key) => key !== undefined);
}

/** Whether the whole address stands in a text, also what only a page's own script would learn of it. */
export function namesAddress(text: string, address: string): boolean {
  const key = addressKey(address);
  return (
    key !== undefined && text.includes(URL.parse(address)?.hash ?? "") && addressesIn(text).includes(key)
  );
}

/** Which of many an agent opens could tell their servers what it has read. */
const MAX_UNASKED = 3;

const WHOLE_ADDRESS = /https?:\/\/[^\s<>"`]+/gi;

/** Each once, however the sentence goes on behind it. */
function namedIn(text: string, pattern: RegExp): Set<string | undefined> {
  const parts = Array.from(text.matchAll(pattern)).flatMap(([match]) => match.split(/(?=https?:\/\/)/i));
  return new Set(
    parts.map((part) => addressKey(part.replace(CHINESE_MARK, "").replace(/[\p{P}\p{S}]+$/u, ""))),
  );
}

/** The addresses of a message that open without a click: none of a longer list, in which file names don't count. */
export function unaskedAddresses(userText: string): string[] {
  if (namedIn(userText, ADDRESS).size <= MAX_UNASKED) return addressesIn(userText);
  if (namedIn(userText, WHOLE_ADDRESS).size > MAX_UNASKED) return [];
  return addressesIn((userText.match(WHOLE_ADDRESS) ?? []).join("\n"));
}

/**
 * What somebody has typed in several messages. Together they have no more addresses that open unasked than one; those
 * of the latest message count first.
 */
export function joinUserTexts(
  texts: readonly (string | undefined)[],
  latest: "first" | "last" = "last",
): string {
  let named = new Set<string | undefined>();
  const joined = (latest === "last" ? texts.toReversed() : texts).flatMap((text) => {
    if (!text) return [];
    const all = new Set([...named, ...namedIn(text, WHOLE_ADDRESS)]);
    if (all.size > MAX_UNASKED) return text.replace(WHOLE_ADDRESS, " ");
    named = all;
    return text;
  });
  return (latest === "last" ? joined.toReversed() : joined).join("\n");
}
