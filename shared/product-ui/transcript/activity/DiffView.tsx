/*
 * Shows a file change line by line, with a count of what was added and removed. `DiffView` holds
 * the scroll box and the current limit and hands the visible slice to `DiffLines`, which looks up
 * the element and colours for each line. `DiffStat` works on the full list, so its numbers do not
 * depend on how much is displayed.
 */
import type { DiffLine } from "@corvane/client-sdk/toolCalls/fileChanges.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { isolatedWords } from "../../components/text/isolatedWords.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

const LINES_PER_PAGE = 300;

/**
 * Needs an entry for every value of `change`. The signs are CSS content, so they are not part of
 * the line's text.
 */
const LINES = {
  added: { Element: "ins", className: "bg-success-soft before:text-success-ink before:content-['+']" },
  removed: { Element: "del", className: "bg-danger-soft before:text-danger-ink before:content-['−']" },
  kept: { Element: "span", className: "text-muted" },
} as const;

export const DiffLines = ({ lines }: { readonly lines: readonly DiffLine[] }) =>
  lines.map(({ change, text }, index) => {
    const { Element, className } = LINES[change];
    return (
      <Element
        key={index}
        className={`relative block min-h-5 pr-3 pl-7 no-underline before:absolute before:left-2.5 ${className}`}
      >
        {isolatedWords(text)}
      </Element>
    );
  });

export function DiffView({ lines }: { readonly lines: readonly DiffLine[] }) {
  const t = useTranslate();
  // Grows by one page per click: 700 lines show 300, then 600, then all, while the button
  // announces 400 and then 100 remaining.
  const [limit, setLimit] = useState(LINES_PER_PAGE);
  return (
    <div
      tabIndex={0}
      data-slot="diff"
      className="max-h-96 overflow-auto rounded-lg border border-line bg-canvas py-1.5"
    >
      <pre className="text-xs/5 whitespace-pre-wrap">
        <DiffLines lines={lines.slice(0, limit)} />
      </pre>
      {lines.length > limit && (
        <Button
          tone="ghost"
          size="compact"
          className="mt-1 ml-4"
          onClick={() => setLimit(limit + LINES_PER_PAGE)}
        >
          {t("desktop.workbench.transcript.toolResult.more", { count: lines.length - limit })}
        </Button>
      )}
    </div>
  );
}

export function DiffStat({ lines }: { readonly lines: readonly DiffLine[] }) {
  // `Object.groupBy` creates no key for an empty group, so a diff with three added lines and none
  // removed shows only "+3".
  const { added, removed } = Object.groupBy(lines, ({ change }) => change);
  return (
    <>
      {added && <span className="text-success-ink">+{added.length}</span>}{" "}
      {removed && <span className="text-danger-ink">−{removed.length}</span>}
    </>
  );
}
