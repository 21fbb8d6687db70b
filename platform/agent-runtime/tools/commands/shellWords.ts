/** How a shell takes a command apart, as far as is needed to tell what it runs. */

export interface Word {
  /** As the program gets it. */
  readonly text: string;
  readonly isQuoted: boolean;
  /** Whether another command's output becomes a part of it. */
  readonly isFilled: boolean;
  /** Whether it names a file that the program reads as its input. */
  readonly isInput: boolean;
}

/** One program with its arguments. */
export interface Stage {
  readonly words: readonly Word[];
  /** The files that its output goes to. */
  readonly targets: readonly string[];
  /** The signs that part it from the last one, such as "|". */
  readonly joint: string;
  /** Whether what follows it is a command whose output it gets as an argument or a file. */
  readonly takesNext: boolean;
}

interface Dialect {
  /** What is taken as it stands. */
  readonly quoted: string;
  /** Signs between two programs. */
  readonly between: string;
  /** Before the end of a line, it goes on in the next one. */
  readonly escape: string;
}

const POSIX: Dialect = {
  quoted: String.raw`"(?:\\[\s\S]|[^"\\])*"|'[^']*'|\\[\s\S]`,
  between: ";&|()`",
  escape: "\\\\",
};
const POWER_SHELL: Dialect = {
  quoted: "\"(?:`[\\s\\S]|[^\"`])*\"|'[^']*'|`[\\s\\S]",
  between: ";&|(){}",
  escape: "`",
};

const patternsOf = ({ quoted, between, escape }: Dialect) => ({
  lineEnd: new RegExp(`${escape}\\r?\\n`, "g"),
  comment: new RegExp(`(${quoted})|(?<=^|[\\s;])#.*`, "gm"),
  part: new RegExp(`([\\s${between}]+)|(?:${quoted}|[^\\n"'${escape}${between}])+`, "g"),
  word: new RegExp(`[<>]+|(?:${quoted}|[^\\s"'<>${escape}])+`, "g"),
  quoted: new RegExp(quoted, "g"),
  escaped: new RegExp(`${escape}([\\s\\S])`, "g"),
});
const PATTERNS = { posix: patternsOf(POSIX), powerShell: patternsOf(POWER_SHELL) };

const SUBSTITUTION = /\$\(|`/;

function wordOf(raw: string, isInput: boolean, isPowerShell: boolean): Word {
  const { quoted, escaped } = isPowerShell ? PATTERNS.powerShell : PATTERNS.posix;
  const text = raw.replace(quoted, (part) => {
    const inner = /^["']/.test(part) ? part.slice(1, -1) : part;
    return part.startsWith("'") ? inner : inner.replace(escaped, "$1");
  });
  const live = raw.replace(quoted, (part) => (part.startsWith('"') ? part.replace(escaped, "") : ""));
  return {
    text: isPowerShell ? text.replaceAll("\\", "/") : text,
    isQuoted: /["']/.test(raw),
    isFilled: SUBSTITUTION.test(live),
    isInput,
  };
}

export function* stagesOf(command: string, isPowerShell: boolean): Iterable<Stage> {
  const { lineEnd, comment, part, word } = isPowerShell ? PATTERNS.powerShell : PATTERNS.posix;
  const text = command
    .replace(lineEnd, " ")
    .replace(comment, (_, quoted: string | undefined) => quoted ?? "")
    .replace(/\d?>&\d?/g, " ");
  let joint = "";
  for (const { 0: content, 1: between, index } of text.matchAll(part)) {
    if (between !== undefined) {
      joint += between;
      continue;
    }
    const words: Word[] = [];
    const targets: string[] = [];
    let sign = "";
    for (const [raw] of content.matchAll(word)) {
      if (/^[<>]/.test(raw)) sign = raw;
      else {
        const found = wordOf(raw, sign !== "", isPowerShell);
        if (sign.includes(">")) targets.push(found.text);
        else words.push(found);
        sign = "";
      }
    }
    const next = text[index + content.length];
    yield { words, targets, joint, takesNext: next === "(" || next === "`" };
    joint = sign;
  }
}

/** A text that is given in a command's own lines. */
export interface GivenText {
  readonly content: string;
  /** Whether other commands' output becomes a part of it. */
  readonly isFilled: boolean;
}

/** Stands for it in the command. */
const MARK = "\u0001";
const HERE_DOCUMENT = /(?<!<)<<-?[ \t]*(?:(["'])([^"']+)\1|(\\?)([\w.-]+))/g;
const HERE_STRING = /@(["'])[ \t]*\r?\n([\s\S]*?)\n\1@/g;

/** Takes such texts out of a command. */
export function takeTexts(command: string, isPowerShell: boolean, texts: GivenText[]): string {
  const keep = (content: string, isLive: boolean) =>
    ` ${MARK}${texts.push({ content, isFilled: isLive && SUBSTITUTION.test(content) }) - 1} `;
  const given = command.replaceAll(MARK, "?");
  if (isPowerShell)
    return given.replace(HERE_STRING, (_, quote: string, content: string) =>
      keep(content, quote === '"' && content.includes("$(")),
    );
  const lines = given.split("\n");
  /** The lines of each text, the last one first. */
  const ends = Map.groupBy(Array.from(lines.keys()).toReversed(), (at) => lines[at]?.trim() ?? "");
  const left: string[] = [];
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at]?.replace(
      HERE_DOCUMENT,
      (whole, _, quoted?: string, escape?: string, plain?: string) => {
        const places = ends.get(quoted ?? plain ?? "") ?? [];
        while ((places.at(-1) ?? Infinity) <= at) places.pop();
        const end = places.pop();
        if (end === undefined) return whole;
        const content = lines.slice(at + 1, end).join("\n");
        at = end;
        return keep(content, plain !== undefined && !escape);
      },
    );
    left.push(line ?? "");
  }
  return left.join("\n");
}

/** Which of those texts a word stands for. */
export const textAt = ({ text }: Word, texts: readonly GivenText[]): GivenText | undefined =>
  text.startsWith(MARK) ? texts[Number(text.slice(1))] : undefined;
