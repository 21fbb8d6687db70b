import { addedText } from "@corvane/client-sdk/text/addedText.ts";
import { partEnd, shortenText, type Reader } from "@corvane/client-sdk/text/shorten.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";

/** Characters that each service takes in one message; WeChat takes the fewest. */
export const MAX_MESSAGE_LENGTH = 4000;

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/gm;

interface CodeFence {
  readonly opening: string;
  readonly closing: string;
}

/** The code block that a text breaks off in. */
function openFence(text: string): CodeFence | undefined {
  let open: CodeFence | undefined;
  for (const [line, mark = "", info = ""] of text.matchAll(FENCE)) {
    if (!open) open = { opening: line, closing: `\n${mark}` };
    else if (info.trim() === "" && mark.startsWith(open.closing.slice(1))) open = undefined;
  }
  return open;
}

const TABLE_HEAD = /(?:^|\n)([ \t]*\|.*\n[ \t]*\|[ \t]*:?-[-:| \t]*)(?:\n[ \t]*\|.*)*$/;

/** The head of the table that a text breaks off in, without which its next rows would be no table. */
const openTableHead = (text: string, rest: string): string | undefined =>
  /^\n[ \t]*\|/.test(rest) ? TABLE_HEAD.exec(text)?.[1] : undefined;

/** Ends where a paragraph, a line or a word does, and in Chinese not within a number. */
function firstPart(text: string, maxLength: number): string {
  const start = text.slice(0, maxLength);
  const gap = ["\n\n", "\n", " "].map((each) => start.lastIndexOf(each)).find((at) => at > maxLength / 2);
  return start.slice(0, gap ?? partEnd(text, 0, maxLength));
}

/**
 * Cuts a long text into messages. A code block that goes on in the next one is closed, and opened there again; a table's
 * head is repeated.
 */
export function splitText(text: string, maxLength: number): string[] {
  const parts: string[] = [];
  let rest = trimText(text);
  while (rest.length > maxLength) {
    let part = firstPart(rest, maxLength);
    let fence = openFence(part);
    // A first line that fills the message can't stand in each.
    if (fence && fence.opening.length > maxLength / 4) fence = undefined;
    if (fence) {
      part = firstPart(rest, maxLength - fence.closing.length);
      fence = openFence(part);
    }
    parts.push(part.trimEnd() + (fence?.closing ?? ""));
    // The next line keeps its indent.
    const next = rest.slice(part.length).replace(/^(?:[^\S\n]*\n)+|^ /, "");
    const head = openTableHead(part, rest.slice(part.length)) ?? "";
    const again = fence?.opening ?? (head.length > maxLength / 4 ? "" : head);
    rest = again ? `${again}\n${next}` : next;
  }
  return rest.trim() ? [...parts, rest] : parts;
}

/** The beginning of a text that takes more messages than that. The last one says how much is missing, and where it is. */
export function splitBeginning(text: string, maxLength: number, maxParts: number, reader: Reader): string[] {
  for (let room = maxLength * maxParts; ; room -= maxLength / 4) {
    const parts = splitText(shortenText(text, room, reader), maxLength);
    if (parts.length <= maxParts) return parts;
  }
}

/**
 * What a message quotes, set apart in the lines before it, so that it can't pass for what its sender wants. "> …"
 * stands for a text that the service doesn't give.
 */
export const withQuotation = (text: string, quoted: string | undefined): string =>
  quoted === undefined ? text : `${(addedText(quoted).trim() || "…").replace(/^/gm, "> ")}\n\n${text}`;
