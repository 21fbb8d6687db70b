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
