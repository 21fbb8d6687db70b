/*
 * Shows a diff with its uninteresting stretches folded behind buttons. `foldLines` cuts the lines
 * into runs, and `ChangedLines` draws each run either as a `FoldButton` or as `DiffLines`,
 * depending on whether its index is in `opened`.
 */
import type { DiffLine } from "@corvane/client-sdk/toolCalls/fileChanges.ts";
import { visibleText } from "@corvane/client-sdk/text/visibleText.ts";
import { useMemo, useState } from "react";
import { useTranslate } from "../i18n/useTranslate.ts";
import { DiffLines } from "../transcript/activity/DiffView.tsx";
import { FoldButton } from "./FoldButton.tsx";

const CONTEXT_LINES = 2;
/**
 * A shorter run is shown as it is, since a button would save next to no room.
 */
const MIN_FOLDED = 3;

interface Run {
  readonly lines: readonly DiffLine[];
  readonly folded?: "unchangedLines" | "blankLines";
}

const isBlank = ({ text }: DiffLine) => text.trim() === "";

/** Unchanged lines away from the changes, and empty ones in a row, need nobody's eyes. */
function foldLines(lines: readonly DiffLine[]): Run[] {
  // One flag per line. With ten lines and a change at index 5, indexes 3 to 7 are set: 0 to 2 fold
  // as a run of three, while 8 and 9 are too few and stay.
  const isNearChange = new Uint8Array(lines.length);
  lines.forEach(({ change }, index) => {
    // `fill` counts a negative start from the end, so without `Math.max` a change on the first
    // line would flag the last lines. An end past the array is harmless.
    if (change !== "kept")
      isNearChange.fill(1, Math.max(0, index - CONTEXT_LINES), index + CONTEXT_LINES + 1);
  });
  const kindOf = (line: DiffLine, index: number): Run["folded"] =>
    isNearChange[index] ? (isBlank(line) ? "blankLines" : undefined) : "unchangedLines";
  const runs: { lines: DiffLine[]; folded?: Run["folded"] }[] = [];
  lines.forEach((line, index) => {
    const folded = kindOf(line, index);
    const last = runs.at(-1);
    // Folded lines join only if they have the same `change`, so added and removed blanks get
    // separate buttons. The first line can speak for its run because the others matched it.
    const isSame = last && last.folded === folded && (!folded || last.lines[0]?.change === line.change);
    if (isSame) last.lines.push(line);
    else runs.push({ lines: [line], ...(folded && { folded }) });
  });
  return runs.map((run) => (run.lines.length < MIN_FOLDED ? { lines: run.lines } : (run as Run)));
}

/** All changed lines, without a scroll region of their own. */
export function ChangedLines({ lines }: { readonly lines: readonly DiffLine[] }) {
  const t = useTranslate();
  // `visibleText` comes before folding, so a line counts as blank by what will be shown.
  const runs = useMemo(
    () => foldLines(lines.map((line) => ({ ...line, text: visibleText(line.text) }))),
    [lines],
  );
  // Holds positions in `runs`. Each opening makes a new set, as React wouldn't notice a change
  // within the old one.
  const [opened, setOpened] = useState<ReadonlySet<number>>(new Set());
  return (
    <pre className="rounded-lg border border-line bg-canvas py-1.5 text-xs/5 wrap-anywhere whitespace-pre-wrap">
      {runs.map((run, index) =>
        run.folded && !opened.has(index) ? (
          <span key={index} className="block pl-2">
            <FoldButton onOpen={() => setOpened(new Set(opened).add(index))}>
              {t(`toolPermission.fold.${run.folded}`, { count: run.lines.length })}
            </FoldButton>
          </span>
        ) : (
          <DiffLines key={index} lines={run.lines} />
        ),
      )}
    </pre>
  );
}
