/** A link between double brackets, as its text has it. */
export interface WrittenWikiLink {
  /** From the first bracket to behind the last. */
  readonly start: number;
  readonly end: number;
  /** The file's name, or a path that ends with it. */
  readonly target: string;
  readonly label: string | undefined;
  /** What a reader sees: the label, or else the name and its heading. */
  readonly text: string;
}

/**
 * The one reading of `[[target#heading|label]]`, for whoever shows, follows or lists such links. In a table the
 * bar is written as `\|`. Reads the text once, whatever it holds.
 */
export function* wikiLinks(content: string): Generator<WrittenWikiLink> {
  const targetEnd = /[\]|#]/g;
  for (let cursor = content.indexOf("[["); cursor !== -1; cursor = content.indexOf("[[", cursor)) {
    const start = cursor + 2;
    targetEnd.lastIndex = start;
    const end = targetEnd.exec(content)?.index;
    if (end === undefined) return;
    if (end === start) {
      cursor = end + 1;
      continue;
    }
    const close = content.indexOf("]", end);
    if (close === -1) return;
    const isClosed = content[close + 1] === "]";
    const written = content.slice(start, end);
    const target = (content[end] === "|" ? written.replace(/\\$/, "") : written).trim();
    if (isClosed && target !== "") {
      const [named = "", label] = content.slice(start, close).split(/\\?\|/, 2);
      yield { start: cursor, end: close + 2, target, label, text: (label?.trim() || named).trim() };
    }
    cursor = close + (isClosed ? 2 : 1);
  }
}
