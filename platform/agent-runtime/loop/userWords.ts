import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { isRequest, USER, type Message } from "../sessions/conversation.ts";
import type { Session } from "../sessions/session.ts";
import { shorten, tokensOfText } from "./tokens.ts";

/** The share of the context window for all that the user has said before the request that is being worked on. */
const EARLIER_SHARE = 0.1;
/** What the user wants right now may take more. */
export const REQUEST_SHARE = 0.5;
/** A shorter message is not worth a file: its end is found in the history. */
const MIN_SAVED_TOKENS = 500;
const SAVED = `${USER}(shortened here; the whole message is in `;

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

async function shortenWords({ outputFolder }: Session, words: string, tokens: number): Promise<string> {
  const size = tokensOfText(words);
  if (size <= tokens) return words;
  if (size < MIN_SAVED_TOKENS || words.startsWith(SAVED)) return shorten(words, tokens);
  const file = path.join(outputFolder, `${randomUUID()}.txt`);
  const message = words.slice(USER.length);
  await mkdir(outputFolder, { recursive: true, mode: 0o700 });
  await writeFile(file, message, { mode: 0o600 });
  return shorten(`${SAVED}${file})\n${message}`, Math.max(tokens, MIN_SAVED_TOKENS));
}

/**
 * What the user has said, to stand beside a summary of these messages. Their own words outlive every summary; what
 * takes too much room is in a file that is named.
 */
export async function retainWords(
  session: Session,
  summarized: readonly Message[],
  kept: readonly Message[],
  contextTokens: number,
): Promise<string[]> {
  const requests = summarized
    .filter(isRequest)
    .map((message) => USER + ((message.role === "user" && message.words) || message.text));
  const words = [...session.conversation.earlierWords, ...requests];
  const current = kept.some(isRequest) ? undefined : words.pop();
  const length = fittingLength(words.map(tokensOfText), contextTokens * EARLIER_SHARE);
  const retained = await Promise.all(words.map((text) => shortenWords(session, text, length)));
  if (current === undefined) return retained;
  return [...retained, await shortenWords(session, current, contextTokens * REQUEST_SHARE)];
}
