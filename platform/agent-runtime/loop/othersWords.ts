import { missingNote } from "@corvane/client-sdk/text/earlierTexts.ts";
import { EARLIER_MESSAGES } from "@corvane/client-sdk/workbench/earlierMessages.ts";
import type { Told } from "../sessions/told.ts";
import { tokensOfText } from "./tokens.ts";

const IN_HISTORY = "the history, in which search_history finds them";
const IN_CHAT = "(The chat has more. With its latest message came this:";

/**
 * What others have said in a chat, to stand beside a summary: whoever counts their votes later would else take those
 * that came since for all. As much as has room, and where the rest is.
 */
export function othersWords(
  { heard, missing }: Told,
  kept: readonly string[],
  tokens: number,
  canSearch: boolean,
): string {
  const gone = heard.map(({ line }) => line).filter((line) => !kept.some((text) => text.includes(line)));
  let left = tokens;
  const first = gone.findLastIndex((line) => (left -= tokensOfText(line)) < 0) + 1;
  const latest = gone.slice(first);
  const isMissing = missing !== undefined && !kept.some((text) => text.includes(missing));
  const notes = [
    ...missingNote(latest.length, gone.length, "messages", canSearch ? IN_HISTORY : undefined),
    ...(isMissing ? [`${IN_CHAT} ${missing.slice(1)}`] : []),
  ];
  return latest.length + notes.length > 0 ? [EARLIER_MESSAGES, ...latest, ...notes].join("\n") : "";
}
