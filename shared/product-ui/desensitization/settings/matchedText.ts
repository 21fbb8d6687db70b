export interface TextRun {
  readonly text: string;
  readonly matched: boolean;
}

/** Spans count Unicode code points, their end is exclusive. Of two that overlap, the first counts. */
export function splitMatchedText(
  text: string,
  spans: readonly { readonly start: number; readonly end: number }[],
): TextRun[] {
  const points = Array.from(text);
  const runs: TextRun[] = [];
  let position = 0;
  const add = (end: number, matched: boolean) => {
    if (end > position) runs.push({ text: points.slice(position, end).join(""), matched });
    position = end;
  };
  for (const { start, end } of spans.toSorted((one, other) => one.start - other.start)) {
    if (!Number.isInteger(start) || !Number.isInteger(end)) continue;
    if (start < position || end <= start || end > points.length) continue;
    add(start, false);
    add(end, true);
  }
  add(points.length, false);
  return runs;
}
