import { SENTENCE_REST } from "./wordEdges.ts";

/** With or without its scheme, up to what can't be part of an address. */
const ADDRESS = /(?:https?:\/\/|(?<![\w@.:/-])(?=(?:[\w-]+\.)+[a-z]{2}))[^\s<>"`]+/gi;

/** What a server learns of an address, the same for http and https. Nothing for what is no address. */
export function addressKey(address: string): string | undefined {
  const url = URL.parse(/^https?:/i.test(address) ? address : `https://${address}`);
  return url ? url.href.slice(url.protocol.length, url.hash ? -url.hash.length : undefined) : undefined;
}

const CHINESE_MARK = /[，。；：！？、（）【】《》「」『』“”‘’].*/s;

/** What people type right behind an address. */
const SENTENCE = new RegExp(`${SENTENCE_REST}.*`, "s");

/** Up to what no address has as it is sent. */
const PLAIN_ADDRESS = /(?:https?:\/\/|(?<![\w@.:/-])(?=(?:[\w-]+\.)+[a-z]{2}))[!#-;=?-_a-~]*/gi;

/** One address may hold another, or follow it without a blank. */
const splitAddresses = (match: string): string[] => match.split(/(?=https?:\/\/)/i);

/** A sentence may go on behind an address with a full stop, brackets and quotes. */
const MAX_MARKS = 4;

/** The web addresses that stand in a text, as keys. Where it is unclear how far one reaches, each reading counts. */
export function addressesIn(text: string): string[] {
  const found = new Set<string | undefined>();
  for (const [match] of text.matchAll(ADDRESS)) {
    for (const part of [match, ...splitAddresses(match), ...(match.match(PLAIN_ADDRESS) ?? [])]) {
      for (let reading of [
        part,
        ...[CHINESE_MARK, SENTENCE, /[^!-~].*/s].map((end) => part.replace(end, "")),
      ]) {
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

/** One that ends a sentence, or stands in brackets or marks. */
const withoutEnd = (address: string): string =>
  address
    .replace(CHINESE_MARK, "")
    .replace(SENTENCE, "")
    .replace(/[^/\p{L}\p{N}=&#%_~-]+$/u, "");

/** Each once, however the sentence goes on behind it. */
function namedIn(text: string, pattern: RegExp): Map<string, string> {
  const named = new Map<string, string>();
  for (const [match] of text.matchAll(pattern)) {
    // Chinese lists have no blanks.
    const [parts = [], plain = []] = [splitAddresses(match), match.match(PLAIN_ADDRESS) ?? []].map((all) =>
      all.map(withoutEnd).filter((address) => addressKey(address) !== undefined),
    );
    for (const address of plain.length > parts.length ? plain : parts) {
      const key = addressKey(address) ?? "";
      if (!named.has(key)) named.set(key, address);
    }
  }
  return named;
}

const WHOLE_ADDRESS = /https?:\/\/[^\s<>"`]+/gi;

/** `notes.md` and `ann.lee@example.com` look like a server's name. */
const NO_PAGE =
  /^[^/]*@|^[^/]*\.(?:csv|docx?|gif|html?|jpe?g|js|json|log|md|pdf|png|pptx?|py|svg|tsx?|txt|xlsx?|xml|ya?ml|zip)$/i;

/** The pages that a text names, as people read them. */
export const pagesIn = (text: string): string[] =>
  [...namedIn(text, ADDRESS).values()]
    .filter((address) => /^https?:/i.test(address) || !NO_PAGE.test(address))
    .map((address) => (/^https?:/i.test(address) ? address : `https://${address}`));

/** Which of many an agent opens could tell their servers what it has read. */
const MAX_UNASKED = 3;

const blank = (text: string): string => text.replace(/\S/g, " ");

/** A text that somebody has sent or saved. */
export interface SaidText {
  readonly text: string;
  /** What they have typed of it, where that is known. */
  readonly userText?: string | undefined;
}

/**
 * What people have typed in several texts, with all addresses that it names. Where nobody knows who wrote, as on phones,
 * others may have: there only few addresses stay, those of the latest text first.
 */
export function joinUserTexts(texts: readonly SaidText[], latest: "first" | "last" = "last"): string {
  const inOrder = latest === "last" ? texts.toReversed() : texts;
  let whole = new Set<string>();
  const few = inOrder.map(({ text, userText }) => {
    if (userText !== undefined) return userText;
    const all = new Set([...whole, ...namedIn(text, WHOLE_ADDRESS).keys()]);
    if (all.size > MAX_UNASKED) return text.replace(PLAIN_ADDRESS, blank);
    whole = all;
    return text;
  });
  const unknown = few.filter((_text, index) => inOrder[index]?.userText === undefined);
  // In a longer list, file names don't count.
  const keepsNames = namedIn(unknown.join("\n"), ADDRESS).size <= MAX_UNASKED;
  const joined = few.map((text, index) =>
    keepsNames || inOrder[index]?.userText !== undefined
      ? text
      : text.replace(PLAIN_ADDRESS, (address) => (/^https?:/i.test(address) ? address : blank(address))),
  );
  return (latest === "last" ? joined.toReversed() : joined).filter(Boolean).join("\n");
}

/** What counts as typed of one text. */
export const userTextOf = (said: SaidText): string => said.userText ?? joinUserTexts([said]);

/** What has to be stored beside a text: nothing where all of it was typed, and it names no address. */
export const storedUserText = ({ text, userText }: SaidText): string | undefined =>
  userText === text && namedIn(text, ADDRESS).size === 0 ? undefined : userText;
