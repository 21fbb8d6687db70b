/** After these comes another command. */
const LEADING = new Set(
  "if then elif else while until do ! { time sudo env exec nohup command nice xargs".split(" "),
);
/** No programs, though they stand where one would. */
const KEYWORDS = new Set("for case select function in fi done esac } ]]".split(" "));

const TOKEN =
  /#[^\n]*|<<-?[^\S\n]*(?<quote>["']?)(?<end>[\w.-]+)\k<quote>|\d*[<>]+&?[^\S\n]*(?:[^\s;&|()<>"'`]+)?|(?<start>[\n;&|()`]|\$\()|(?<word>(?:\\[^]|'[^']*'|"(?:\\[^]|[^"\\])*"|[^\s;&|()<>"'`\\])+)|[^]/gy;
const NESTED = /\$\((?:[^()]|\([^()]*\))*\)|`[^`]*`/g;

const MAX_LENGTH = 50_000;

/** The programs that a shell script names, with the offsets of their first calls, as far as can be read. */
export function calledPrograms(script: string): ReadonlyMap<string, number> {
  const programs = new Map<string, number>();
  if (script.length > MAX_LENGTH) return programs;
  const add = (name: string, offset: number) => programs.set(name, programs.get(name) ?? offset);
  let isCommand = true;
  let textEnd: string | undefined;
  TOKEN.lastIndex = 0;
  for (let match = TOKEN.exec(script); match; match = TOKEN.exec(script)) {
    const { start, word, end } = match.groups ?? {};
    textEnd = end ?? textEnd;
    if (start !== undefined) isCommand = true;
    if (start === "\n" && textEnd !== undefined) {
      // What a command is given to read names no programs.
      const after = script.indexOf(`\n${textEnd}`, match.index);
      if (after >= 0) TOKEN.lastIndex = after + textEnd.length + 1;
      textEnd = undefined;
    }
    if (word === undefined) continue;
    if (isCommand && !/^[\w.]+\+?=|^-/.test(word) && !LEADING.has(word)) {
      isCommand = false;
      const name = word.replace(/["'\\]/g, "");
      if (name && !KEYWORDS.has(word)) add(name, match.index);
    }
    if (!word.includes('"')) continue;
    // Double quotes don't keep these from running.
    const next = TOKEN.lastIndex;
    for (const { 0: nested, index } of word.matchAll(NESTED)) {
      const command = nested.replace(/^\$\(/, "  ").replace(/^`|[)`]$/g, " ");
      for (const [name, offset] of calledPrograms(command)) add(name, match.index + index + offset);
    }
    TOKEN.lastIndex = next;
  }
  return programs;
}
