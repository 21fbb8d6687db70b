import { isRecord, parseJson } from "../validation/values.ts";

const LENGTH_OF_EACH = 2000;
const LENGTH_OF_ALL = 80_000;

const cutText = (text: string, maximum: number): string => text.slice(0, maximum).toWellFormed();

/**
 * What an agent reads of what was said before, the oldest first. The latest is most often what it is to go on with, such
 * as a report of its own, so that comes whole as long as there is room. A cut is marked, or it would take a part for all.
 */
export function earlierTexts(texts: readonly string[], cut = cutText): string[] {
  let spare = LENGTH_OF_ALL - texts.reduce((sum, { length }) => sum + Math.min(length, LENGTH_OF_EACH), 0);
  return texts
    .toReversed()
    .map((text) => {
      const more = Math.max(0, Math.min(text.length - LENGTH_OF_EACH, spare));
      spare -= more;
      const maximum = LENGTH_OF_EACH + more;
      return text.length > maximum ? `${cut(text, maximum)} […]` : cut(text, maximum);
    })
    .toReversed();
}

/** Where the workspace's rules refuse such lines, models are asked without what they look for. */
export const earlierLine = (from: string, text: string, more?: object): string =>
  JSON.stringify({ from, ...more, text });

/** The same of a conversation between a member and the agent that reads it, one message a line. */
export function earlierMessageLines(
  messages: readonly { readonly role: string; readonly text: string }[],
): string[] {
  const texts = earlierTexts(messages.map(({ text }) => text));
  return messages.map(({ role }, index) =>
    earlierLine(role === "USER" ? "member" : "you", texts[index] ?? ""),
  );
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
