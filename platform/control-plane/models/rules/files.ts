/** Parses the tools' output about files and folders. */

export interface Entry {
  readonly name: string;
  readonly isFolder: boolean;
  readonly bytes: number | undefined;
}

export interface Listing {
  readonly entries: readonly Entry[];
  /** Whether the tool's listing was truncated. */
  readonly isCut: boolean;
}

const isRemark = (line: string) => line === "" || /^\(.*\)$/.test(line);

/** One entry a line: a folder with a slash at its end, a file with its size if that is known. */
export function readListing(text: string): Listing {
  const lines = text.split("\n");
  const entries = lines
    .filter((line) => !isRemark(line))
    .map((line) => {
      const [, name = line, bytes] =
        /^(.+?)(?: {2,}(\d+) bytes(?:, changed .+)?| \(link\))?$/.exec(line) ?? [];
      const isFolder = name.endsWith("/");
      return {
        name: isFolder ? name.slice(0, -1) : name,
        isFolder,
        bytes: bytes === undefined ? undefined : Number(bytes),
      };
    });
  return { entries, isCut: /^\(.*\bmore\b/i.test(lines.at(-1) ?? "") };
}

export interface Passage {
  readonly lines: readonly string[];
  /** Where to read on, when this isn't all. */
  readonly next: number | undefined;
}

export interface FileText {
  readonly file: string;
  readonly lines: readonly string[];
  readonly isWhole: boolean;
}

const NUMBERED = /^ *(\d+)(?:\t|→|: )/;

/** A file's lines without the numbers that the tool may have put before them. */
export function readPassage(text: string): Passage {
  const lines = text.split("\n");
  if (!NUMBERED.test(lines[0] ?? "")) return { lines: isRemark(text) ? [] : lines, next: undefined };
  const numbered = lines.filter((line) => NUMBERED.test(line));
  const more = numbered.length < lines.length ? /\bline (\d+)/.exec(lines.at(-1) ?? "")?.[1] : undefined;
  return {
    lines: numbered.map((line) => line.replace(NUMBERED, "")),
    next: more === undefined ? undefined : Number(more),
  };
}

/** Written Chinese and Japanese have no blanks between words: each sign counts. */
const WORD =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])[\p{L}\p{N}'’-])+/gu;

export const countWords = (text: string): number =>
  (text.match(WORD) ?? []).filter((word) => /[\p{L}\p{N}]/u.test(word)).length;

export const countOf = (text: string, part: string): number => text.split(part).length - 1;

export const headingsOf = ({ file, lines }: FileText): string[] => {
  if (!/\.(?:md|markdown|mdx)$/i.test(file)) return [];
  let isCode = false;
  return lines.filter((line) => {
    if (/^\s*(?:```|~~~)/.test(line)) isCode = !isCode;
    return !isCode && /^#{1,3} \S/.test(line);
  });
};

/** The last lines of a text that are unique in it, as an anchor to append after. */
export function ending(lines: readonly string[]): string | undefined {
  const last = lines.findLastIndex((line) => line.trim() !== "");
  const text = lines.join("\n");
  for (let first = last; first >= 0; first -= 1) {
    const end = lines.slice(first, last + 1).join("\n");
    if (text.indexOf(end) === text.lastIndexOf(end)) return end;
  }
  return undefined;
}

/** Compares names regardless of whether accents are composed or decomposed. */
export const plainName = (name: string): string => name.normalize("NFC").toLowerCase();

/** A name within running text. */
export const asName = (name: string): string => (name.includes("`") ? `\`\` ${name} \`\`` : `\`${name}\``);

/** Shown verbatim, whatever markup it contains. */
export function asCode(text: string, language = ""): string {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(({ length }) => length));
  const fence = "`".repeat(longest + 1);
  return `${fence}${language}\n${text}\n${fence}`;
}
