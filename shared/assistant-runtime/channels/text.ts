import { addedText } from "@corvane/client-sdk/text/addedText.ts";

/** Characters that each service takes in one message; WeChat takes the fewest. */
export const MAX_MESSAGE_LENGTH = 4000;

/** Cuts a long text where a paragraph, a line or a word ends. What goes beyond the last part is left out. */
export function splitText(text: string, maxLength: number, maxParts: number): string[] {
  const parts: string[] = [];
  let rest = text.trim();
  while (rest.length > maxLength && parts.length < maxParts - 1) {
    const start = rest.slice(0, maxLength);
    const gap = ["\n\n", "\n", " "].map((each) => start.lastIndexOf(each)).find((at) => at > maxLength / 2);
    // Never between the two halves of an emoji.
    const part = gap === undefined ? start.replace(/[\uD800-\uDBFF]$/, "") : start.slice(0, gap);
    parts.push(part.trimEnd());
    rest = rest.slice(part.length).trimStart();
  }
  if (rest.length > maxLength) rest = `${rest.slice(0, maxLength - 1).replace(/[\uD800-\uDBFF]$/, "")}…`;
  return rest ? [...parts, rest] : parts;
}

/**
 * What a message quotes, set apart in the lines before it, so that it can't pass for what its sender wants. "> …"
 * stands for a text that the service doesn't give.
 */
export const withQuotation = (text: string, quoted: string | undefined): string =>
  quoted === undefined ? text : `${(addedText(quoted).trim() || "…").replace(/^/gm, "> ")}\n\n${text}`;
