/** The lines of a passage as an agent has read and written it. */
export interface PassageLine {
  readonly text: string;
  /** Of a table, as Markdown has it. */
  readonly cells?: readonly string[];
  /** What agents read before a heading or in a list: its sign or number. Some documents have that typed. */
  readonly marker: string;
  /** Whether the line before it is a blank one. */
  readonly isApart: boolean;
  /** The level of a list's item, by the blanks before it. */
  readonly depth: number;
}

const MARKER = new RegExp(
  String.raw`^(?:#{1,6} +)?(?:\s*(?:[-•]|(?:\p{L}+ |§ ?)?\(?(?:\p{N}{1,3}|\p{L}{1,5}(?=[.)]))(?:\.\p{N}{1,3})*[.):、]?|第\S{1,5}[条章节款]|Speaker's notes:) +)?`,
  "u",
);
const MERGED = /\(merged, as above\)$/;

export function passageLines(passage: string): PassageLine[] {
  let isApart = true;
  const lines = passage.split(/\r\n?|\n/);
  return lines.flatMap((line): PassageLine[] => {
    // Within a line, the blanks around a word belong to it.
    const text = lines.length === 1 && !/^\s*(?:\||$)/.test(line) ? line : line.trim();
    if (text === "" || /^\|[\s:|-]*-[\s:|-]*\|$/.test(text)) {
      isApart ||= text === "";
      return [];
    }
    const found = { isApart, marker: "", depth: Math.round((/^ */.exec(line)?.[0].length ?? 0) / 3) };
    isApart = false;
    if (!/^\|.*\|$/.test(text)) return [{ ...found, text, marker: MARKER.exec(text)?.[0] ?? "" }];
    const cells = text
      .slice(1, -1)
      .split(/(?<!\\)\|/)
      .map((cell) => cell.trim().replaceAll(String.raw`\|`, "|"))
      .map((cell) => (MERGED.test(cell) ? "" : cell));
    return [{ ...found, text: cells.join(" | "), cells }];
  });
}

const wordsOf = (line: string): ReadonlySet<string> =>
  new Set(line.toLowerCase().match(/\p{L}+|\p{N}+(?:[.,]\p{N}+)*/gu));

/** From 0 to 1. */
function likenessOf(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  let common = 0;
  for (const word of one) common += Number(other.has(word));
  return (2 * common) / Math.max(1, one.size + other.size);
}

/** Even lines that have nothing in common are one line that is written anew, if they stand in the same place. */
const ANY_PAIR = 0.01;
const MAX_COMPARED = 1 << 20;

/** By their indexes. Without an old one, a line is new; without a new one, it has gone. */
type LinePair = readonly [old: number | undefined, text: number | undefined];

/** Which new line takes the place of which old one, in their order. */
export function alignLines(old: readonly string[], text: readonly string[]): LinePair[] {
  if (old.length === text.length) return old.map((_, at) => [at, at]);
  const shorter = Math.min(old.length, text.length);
  let start = 0;
  while (start < shorter && old[start] === text[start]) start += 1;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === text.at(-1 - end)) end += 1;
  const [olds, texts] = [old, text].map((lines) => lines.slice(start, lines.length - end)) as [
    string[],
    string[],
  ];
  const moved = (at: number | undefined) => (at === undefined ? undefined : at + start);
  return [
    ...old.slice(0, start).map((_, at): LinePair => [at, at]),
    ...alignDifferent(olds, texts).map(([one, other]): LinePair => [moved(one), moved(other)]),
    ...old.slice(old.length - end).map((_, at): LinePair => [old.length - end + at, text.length - end + at]),
  ];
}

/** In the way in which most of their words are alike. */
function alignDifferent(old: readonly string[], text: readonly string[]): LinePair[] {
  if (old.length * text.length > MAX_COMPARED)
    return Array.from({ length: Math.max(old.length, text.length) }, (_, at) => [
      at < old.length ? at : undefined,
      at < text.length ? at : undefined,
    ]);
  const [olds, texts] = [old.map(wordsOf), text.map(wordsOf)];
  const pairScore = (at: number, other: number) =>
    ANY_PAIR + likenessOf(olds[at] as ReadonlySet<string>, texts[other] as ReadonlySet<string>);
  const scores = new Float64Array((old.length + 1) * (text.length + 1));
  const indexOf = (at: number, other: number) => at * (text.length + 1) + other;
  const scoreFrom = (at: number, other: number) => scores[indexOf(at, other)] ?? 0;
  for (let at = old.length - 1; at >= 0; at -= 1)
    for (let other = text.length - 1; other >= 0; other -= 1)
      scores[indexOf(at, other)] = Math.max(
        scoreFrom(at + 1, other + 1) + pairScore(at, other),
        scoreFrom(at + 1, other),
        scoreFrom(at, other + 1),
      );
  const pairs: LinePair[] = [];
  let [at, other] = [0, 0];
  while (at < old.length && other < text.length) {
    const best = scoreFrom(at, other);
    if (best === scoreFrom(at + 1, other + 1) + pairScore(at, other)) pairs.push([at++, other++]);
    else if (best === scoreFrom(at + 1, other)) pairs.push([at++, undefined]);
    else pairs.push([undefined, other++]);
  }
  while (at < old.length) pairs.push([at++, undefined]);
  while (other < text.length) pairs.push([undefined, other++]);
  return pairs;
}
