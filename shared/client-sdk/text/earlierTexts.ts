import { isRecord, parseJson } from "../validation/values.ts";
import { withoutGaps } from "./ownText.ts";
import { partNote, previewText, shortenText, type PartUnit } from "./shorten.ts";

/** In characters, of all that an agent reads of what was said before: a meeting of 90 minutes, or 300 rows of a table. */
export const MAX_EARLIER_LENGTH = 120_000;
/** What stays where it is too much. */
const KEPT_SHARE = 0.75;
/** Of what an agent's user has typed before all that: their wishes still hold. */
const MAX_TYPED_LENGTH = 20_000;

/**
 * The first of the latest texts, the oldest first, for which there is room. Many go at once: while the beginning stays
 * as it was, the model's provider needn't read it anew.
 */
export function firstWithRoom(texts: readonly string[], room = MAX_EARLIER_LENGTH): number {
  const sizes = texts.map(({ length }) => Math.min(length, room));
  let [first, length] = [0, 0];
  for (const [index, size] of sizes.entries()) {
    length += size;
    if (length <= room) continue;
    for (; first < index && length > room * KEPT_SHARE; first += 1) length -= sizes[first] ?? 0;
  }
  return first;
}

/** What stays of earlier ones: of each, `text` is what the agent's user has typed. */
export function typedWithRoom<Typed extends { readonly text: string }>(earlier: readonly Typed[]): Typed[] {
  const typed = earlier.filter(({ text }) => text.trim() !== "");
  const texts = typed.map(({ text }) => shortenText(text, MAX_TYPED_LENGTH, { locale: "en-US" }));
  // Of many short ones, the lines around them are the most.
  const lines = texts.map((text) => earlierLine("member", text));
  const first = firstWithRoom(lines, MAX_TYPED_LENGTH);
  return typed.slice(first).map((each, index) => ({ ...each, text: texts[first + index] ?? "" }));
}

/** One of these texts, which is whole unless it alone is longer than all may be. Agents read English. */
export const earlierText = (text: string, place?: string): string =>
  shortenText(text, MAX_EARLIER_LENGTH, { locale: "en-US", place });

/** Where the workspace's rules refuse such lines, models are asked without what they look for. */
export const earlierLine = (from: string, text: string, more?: object): string =>
  JSON.stringify({ from, ...more, text });

/** Of what was stopped: whoever reads it later would else take it for an order that still holds. */
export const NO_LONGER_WANTED = "what is left of it is no longer wanted, unless it is asked for now";

const MAX_QUOTATION = 300;

/** The beginning of a text that stands there as a whole. */
export const quotation = (text: string): string => previewText(text, MAX_QUOTATION);

/** For such a line, the beginning of what it replies to: "Yes" and "Make it shorter" would else be about what stands above. */
export const inReplyTo = (
  from: string,
  text: string,
  files: readonly string[] = [],
  more: { readonly messageId?: string } = {},
) => ({
  inReplyTo: { from, text: quotation(text), ...(files.length > 0 && { files }), ...more },
});

/** Stands after such lines, so that their beginning stays the same: a part would pass for all. */
export const missingNote = (
  shown: number,
  all: number,
  unit: PartUnit = "messages",
  place?: string,
): string[] =>
  shown < all ? [`(The latest ${partNote(Math.max(0, shown), all, unit, { locale: "en-US", place })}.)`] : [];

export interface EarlierText {
  readonly from: string;
  /** When it was said, as models read it. */
  readonly at?: string | undefined;
  readonly text: string;
  /** The names of those that came with it: "the one from Miller" is one of them. */
  readonly files?: readonly string[] | undefined;
}

/** What was said before, one text a line, the oldest first. Says how many are missing, if there are too many. */
export function earlierLines(said: readonly EarlierText[]): string[] {
  const latest = said.slice(firstWithRoom(said.map(({ text }) => text)));
  return [
    ...latest.map(({ from, at, text, files = [] }) =>
      earlierLine(from, earlierText(text), { at, ...(files.length > 0 && { files }) }),
    ),
    ...missingNote(latest.length, said.length),
  ];
}

interface EarlierMessage extends Omit<EarlierText, "from"> {
  readonly role: string;
  /** What the member has typed of it, unless that is all. */
  readonly userText?: string | undefined;
}

/** The same of a conversation between a member and the agent that reads it. */
export function earlierMessageLines(messages: readonly EarlierMessage[]): string[] {
  const said = messages.map(({ role, ...each }) => ({ ...each, from: role === "USER" ? "member" : "you" }));
  const typed = said
    .slice(0, firstWithRoom(said.map(({ text }) => text)))
    .filter(({ from }) => from === "member")
    .map(({ at, text, userText = text }) => ({ at, text: withoutGaps({ text, userText }) }));
  return [
    ...typedWithRoom(typed).map(({ at, text }) => earlierLine("member", text, { at })),
    ...earlierLines(said),
  ];
}

/** Changes such lines within a prompt. Each begins with its sender. */
export const changeEarlierLines = (prompt: string, change: (line: string) => string): string =>
  prompt.replaceAll(/^\{"from":.*$/gm, (line) => change(line));

/** As people read the prompt. */
export const readableEarlierLines = (prompt: string): string =>
  changeEarlierLines(prompt, (line) => {
    const said = parseJson(line);
    return isRecord(said) ? [said["from"], said["text"]].join(": ") : line;
  });

const SPEAKER = /^(?=(?:user|assistant|tool): )/gm;

/** One message of a conversation that is told as a text, as when it is summarised. */
export const toldMessage = ({ role, text }: { readonly role: string; readonly text: string }): string =>
  // Else a result could pass for what somebody has said.
  `${role}: ${role === "tool" ? text.replaceAll(SPEAKER, " ") : text}`;

/** What tools have returned, within such a text. */
export const toldToolResults = (text: string): string[] =>
  text.split(SPEAKER).filter((part) => part.startsWith("tool: "));
