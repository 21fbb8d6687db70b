import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { placeUserText } from "@corvane/client-sdk/text/ownText.ts";
import { STOPPED, USER, wholeWords, type SaidWords } from "../sessions/messages.ts";
import type { Session } from "../sessions/session.ts";
import { tokensOfText } from "./tokens.ts";

/** In tokens, of a text that was pasted: the latest ones may still be talked about. */
const PASTED_TOKENS = 200;
/** Of one that was typed. With less, none would say what it has to. */
const MIN_TYPED_TOKENS = 50;

/** The greatest length with which all of them fit, when only the longer ones are shortened to it. */
export function fittingLength(lengths: readonly number[], room: number): number {
  let left = room;
  for (const [index, length] of lengths.toSorted((one, other) => one - other).entries()) {
    const share = left / (lengths.length - index);
    if (length > share) return share;
    left -= length;
  }
  return Infinity;
}

/** A message of the user, in which what they have pasted can be shortened apart from what they have typed. */
class Said {
  /** As a summary has it, where all has room. */
  readonly whole: string;
  readonly typed: string;
  readonly day: string;
  readonly #parts: readonly { readonly text: string; readonly isPasted: boolean }[];
  readonly #end: string;
  /** Says where the rest is. */
  readonly #mark: string;

  constructor(words: SaidWords, place: string) {
    const { text, typed = text, isStopped, day = "" } = words;
    const { userText } = placeUserText({ text, userText: typed });
    this.#end = isStopped ? STOPPED : "";
    this.#mark = `[… left out here${place} …]`;
    this.whole = wholeWords(words);
    this.day = day;
    let end = 0;
    const parts = [...userText.matchAll(/\s{3,}/g)].flatMap(({ index, 0: gap }) => {
      const pasted = text.slice(index, index + gap.length);
      if (pasted.trim() === "") return [];
      const typedBefore = text.slice(end, index);
      end = index + gap.length;
      return [
        { text: typedBefore, isPasted: false },
        { text: pasted, isPasted: true },
      ];
    });
    this.#parts = [...parts, { text: text.slice(end), isPasted: false }];
    const typedParts = this.#parts.flatMap((part) => (part.isPasted ? [] : part.text));
    this.typed = typedParts.join(" ").trim();
  }

  /** All that was typed, and of what was pasted as much as has room. */
  withPasted(tokens: number): string {
    const sizes = this.#parts.flatMap(({ text, isPasted }) => (isPasted ? [tokensOfText(text)] : []));
    const length = fittingLength(sizes, tokens);
    const told = this.#parts.map(({ text, isPasted }) => (isPasted ? this.#cut(text, length) : text));
    return USER + told.join("") + this.#end;
  }

  /** What was pasted gives way first. */
  within(tokens: number): string {
    if (tokensOfText(this.whole) <= tokens) return this.whole;
    const left = tokens - tokensOfText(this.withPasted(0));
    return left >= 0 ? this.withPasted(left) : this.#cut(this.whole, tokens);
  }

  #cut(text: string, tokens: number): string {
    const size = tokensOfText(text);
    const least = tokensOfText(`\n${this.#mark}\n`) + 1;
    if (size <= Math.max(tokens, least)) return text;
    const half = Math.floor((text.length * (tokens - least)) / size / 2);
    if (half <= 0) return this.#mark;
    return `${text.slice(0, half).toWellFormed()}\n${this.#mark}\n${text.slice(-half).toWellFormed()}`;
  }
}

interface RetainedWords {
  readonly text: string;
  /** On which they were said, if that is known. */
  readonly day: string;
}

/** What was typed stays as long as there is room, the latest first; what was pasted takes what is left. */
function fitEarlier(all: readonly Said[], room: number): RetainedWords[] {
  // An order that is the same each time, such as an automation's, stands there once, where it came last.
  const orders = new Set<string>();
  const said = all.toReversed().flatMap((each) => {
    const isKnown = orders.has(each.whole);
    const isPasted = each.typed === "" || orders.has(each.typed);
    orders.add(each.whole).add(each.typed);
    return isKnown ? [] : [{ each, isPasted }];
  });
  const sizes = said.map(({ each }) => tokensOfText(each.whole));
  if (sizes.reduce((sum, size) => sum + size, 0) <= room)
    return said.map(({ each }) => ({ text: each.whole, day: each.day })).toReversed();

  const typed = said.map(({ each, isPasted }) => (isPasted ? "" : each.withPasted(0)));
  const length = Math.max(fittingLength(typed.map(tokensOfText), room), MIN_TYPED_TOKENS);
  let left = room;
  const told = said.map(({ each }, index) => {
    const text = typed[index] && each.within(Math.min(length, tokensOfText(typed[index])));
    if (!text || tokensOfText(text) > left) return "";
    left -= tokensOfText(text);
    return text;
  });
  for (const [index, { each }] of said.entries()) {
    if (typed[index] !== told[index]) continue;
    const longer = each.withPasted(PASTED_TOKENS);
    const more = tokensOfText(longer) - tokensOfText(told[index] ?? "");
    if (more > left) break;
    left -= more;
    told[index] = longer;
  }
  return said
    .flatMap(({ each: { day } }, index) => (told[index] ? { text: told[index], day } : []))
    .toReversed();
}

/** How many tokens there are for what the user has said. */
interface Room {
  readonly earlier: number;
  /** For the request that is being worked on, unless it stays as it is. */
  readonly current: number | undefined;
}

/**
 * What the user has said, to stand beside a summary. Their own words outlive every summary; where some have no room, a
 * file has them all, and is named once: its path may be as long as many a message.
 */
export async function retainWords(
  { outputFolder, settings, parent }: Session,
  words: readonly SaidWords[],
  { earlier, current }: Room,
): Promise<{ readonly retained: readonly RetainedWords[]; readonly notes: readonly string[] }> {
  // Those who work side by side share the folder.
  const file = path.join(outputFolder, parent ? `messages-${randomUUID().slice(0, 8)}.txt` : "messages.txt");
  let line = 1;
  const said = words.map((each) => {
    const place = settings.cloud ? "" : `: ${path.basename(file)}, line ${line}`;
    line += each.text.split("\n").length + 1;
    // What another agent has asked for was typed by nobody, but is no pasted material either.
    return new Said(parent && each.typed === "" ? { ...each, typed: undefined } : each, place);
  });
  const request = current === undefined ? undefined : said.pop();
  const retained = [
    ...fitEarlier(said, earlier),
    ...(request && current !== undefined ? [{ text: request.within(current), day: request.day }] : []),
  ];
  const whole = new Set(retained.map(({ text }) => text));
  if ([...said, ...(request ? [request] : [])].every((each) => whole.has(each.whole)))
    return { retained, notes: [] };
  // In the cloud, the agent's tools can't reach this computer.
  if (settings.cloud)
    return {
      retained,
      notes: ["Not all that the user has said has room here. search_history finds the rest."],
    };
  await mkdir(outputFolder, { recursive: true, mode: 0o700 });
  await writeFile(file, words.map(({ text }) => `${text}\n\n`).join(""), { mode: 0o600 });
  return {
    retained,
    notes: [`Not all that the user has said has room here. The whole messages are in ${file}`],
  };
}
