import { wikiLinks } from "@corvane/client-sdk/personalWiki/links.ts";

/** Parentheses within one another in a link's destination. With more, hostile texts would take long. */
const MAX_NESTED = 3;

/** Finds the next match at or after a position; for ever later ones, no stretch is searched twice. */
function finder(content: string, pattern: RegExp): (from: number) => number {
  let [searched, found] = [0, -1];
  return (from) => {
    if (from >= searched && from <= found) return found;
    pattern.lastIndex = from;
    found = pattern.exec(content)?.index ?? content.length;
    searched = from;
    return found;
  };
}

/**
 * The targets that a document's links are written with: first all of `[[target|label]]`, then all of
 * `[label](target "title")`, those in code included. Reads the text once, whatever it holds.
 */
export function* extractPersonalWikiMarkdownLinks(content: string): Generator<string> {
  for (const { target } of wikiLinks(content)) yield target;
  yield* inlineLinks(content);
}

function* inlineLinks(content: string): Generator<string> {
  const nextBracket = finder(content, /\[/g);
  const nextStop = finder(content, /[\s()]/g);
  const nextAngle = finder(content, /[<>\r\n]/g);
  let title = { from: -1, end: 0 };

  /** Before white space, or the `)` that none of the destination's own `(` opens, as in `Notes%20(May).md`. */
  function destinationEnd(start: number): number {
    let stop = nextStop(start);
    for (let depth = 0; content[stop] === "(" || (content[stop] === ")" && depth > 0);) {
      depth += content[stop] === "(" ? 1 : -1;
      if (depth > MAX_NESTED) return start;
      stop = nextStop(stop + 1);
    }
    return stop;
  }

  /** After a destination: `)`, or white space and a title before it. 0 when neither follows. */
  function linkEnd(from: number): number {
    if (content[from] === ")") return from + 1;
    if (title.from !== from) title = { from, end: titleEnd(from) };
    return title.end;
  }

  function titleEnd(from: number): number {
    const opening = /\s+["']/y;
    opening.lastIndex = from;
    if (!opening.test(content)) return 0;
    const closing = /["']/g;
    closing.lastIndex = opening.lastIndex;
    const quote = closing.exec(content)?.index;
    return quote !== undefined && content[quote + 1] === ")" ? quote + 2 : 0;
  }

  let cursor = 0;
  for (let close = content.indexOf("]("); close !== -1; close = content.indexOf("](", close)) {
    const start = close + 2;
    // Only a destination in angle brackets may hold blanks.
    const angle = content[start] === "<" ? nextAngle(start + 1) : -1;
    const stop = angle !== -1 && content[angle] === ">" ? angle + 1 : destinationEnd(start);
    const end = stop > start && nextBracket(cursor) < close ? linkEnd(stop) : 0;
    if (end > 0) {
      yield content.slice(start, stop);
      cursor = end;
    }
    close = Math.max(end, start);
  }
}

/** Whether a target leads somewhere else than to a file of the wiki; a drive's letter counts too. */
export const hasUrlScheme = (target: string): boolean => /^[a-z][a-z0-9+.-]*:/i.test(target);
