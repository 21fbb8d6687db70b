import { readJsonRecord } from "../text/embeddedJson.ts";
import { isString } from "../validation/values.ts";
import type { ToolCallHeader } from "./names.ts";

export interface DiffLine {
  readonly change: "added" | "removed" | "kept";
  readonly text: string;
}

/** What the output of a call says while the model still writes the file's text. */
export interface WritingProgress {
  readonly writtenLines: number;
}

/** Beyond this many line pairs, what differs is taken apart first. */
const MAX_COMPARISONS = 250_000;

const splitLines = (text: string) => (text === "" ? [] : text.replace(/\r?\n$/, "").split(/\r?\n/));
const mark = (change: DiffLine["change"], lines: readonly string[]) =>
  lines.map((text) => ({ change, text }));

/** The places of a line near the middle that each of them has once. */
function findAnchor(before: readonly string[], after: readonly string[]): [number, number] | undefined {
  const placesOf = (lines: readonly string[]) => {
    const places = new Map<string, number>();
    lines.forEach((line, index) => places.set(line, places.has(line) ? -1 : index));
    return places;
  };
  const [own, others] = [placesOf(before), placesOf(after)];
  const offCentre = (index: number) => Math.abs(index - before.length / 2);
  let found: [number, number] | undefined;
  for (const [line, index] of own) {
    const other = others.get(line) ?? -1;
    if (index >= 0 && other >= 0 && (!found || offCentre(index) < offCentre(found[0])))
      found = [index, other];
  }
  return found;
}

/** By longest common subsequence. */
function diffMiddle(before: readonly string[], after: readonly string[]): DiffLine[] {
  const lines: DiffLine[] = [];
  let [row, column] = [0, 0];
  if (before.length * after.length <= MAX_COMPARISONS) {
    const width = after.length + 1;
    const table = new Uint16Array((before.length + 1) * width);
    const common = (i: number, j: number) => table[i * width + j] ?? 0;
    for (let i = before.length - 1; i >= 0; i -= 1) {
      for (let j = after.length - 1; j >= 0; j -= 1) {
        table[i * width + j] =
          before[i] === after[j] ? common(i + 1, j + 1) + 1 : Math.max(common(i + 1, j), common(i, j + 1));
      }
    }
    while (row < before.length && column < after.length) {
      const change =
        before[row] === after[column]
          ? "kept"
          : common(row + 1, column) >= common(row, column + 1)
            ? "removed"
            : "added";
      lines.push({ change, text: (change === "added" ? after[column] : before[row]) ?? "" });
      if (change !== "added") row += 1;
      if (change !== "removed") column += 1;
    }
  } else {
    const [own, other] = findAnchor(before, after) ?? [];
    if (own !== undefined && other !== undefined)
      return diffOf(before.slice(0, own), after.slice(0, other)).concat(
        diffOf(before.slice(own), after.slice(other)),
      );
  }
  return lines.concat(mark("removed", before.slice(row)), mark("added", after.slice(column)));
}

function diffOf(before: readonly string[], after: readonly string[]): DiffLine[] {
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head += 1;
  let tail = 0;
  while (head + tail < shorter && before.at(-1 - tail) === after.at(-1 - tail)) tail += 1;
  return mark("kept", before.slice(0, head)).concat(
    diffMiddle(before.slice(head, before.length - tail), after.slice(head, after.length - tail)),
    mark("kept", after.slice(after.length - tail)),
  );
}

export const diffLines = (oldText: string, newText: string): DiffLine[] =>
  diffOf(splitLines(oldText), splitLines(newText));

/** The fields of an editing call that say what it changes. */
export function changedFields({ kind, input }: ToolCallHeader): readonly string[] {
  const fields = kind === "edit" ? readJsonRecord(input) : undefined;
  const given = (...names: readonly string[]) => names.find((name) => (fields?.[name] ?? null) !== null);
  const [before, after] = [given("old", "oldText"), given("new", "newText", "content")];
  const found = [before, after].filter((name) => name !== undefined);
  return after && found.every((name) => isString(fields?.[name])) ? found : [];
}

/** What an editing call changes, as far as its input says. A written file counts as all new. */
export function toolCallDiff(call: ToolCallHeader): DiffLine[] | undefined {
  const texts = changedFields(call).map((name) => readJsonRecord(call.input)?.[name] as string);
  const after = texts.pop();
  return after === undefined ? undefined : diffLines(texts[0] ?? "", after);
}
