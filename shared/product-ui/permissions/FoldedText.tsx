/*
 * Draws a text in pieces, with long gaps replaced by buttons that open them. `foldText` returns
 * strings for what is shown and objects for gaps; strings go to `HighlightedCode` or `Marked`, and
 * a gap stays a `FoldButton` until its index is in `opened`.
 */
import { visibleText } from "@corvane/client-sdk/text/visibleText.ts";
import { useMemo, useState } from "react";
import { HighlightedCode } from "../components/text/code/HighlightedCode.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { foldText } from "./folds.ts";
import { FoldButton } from "./FoldButton.tsx";
import { Marked } from "./Marked.tsx";

interface FoldedTextProps {
  readonly text: string;
  readonly language?: string;
}

/** A text whole, but for folded emptiness. What can't be seen shows as its code. */
export function FoldedText({ text, language }: FoldedTextProps) {
  const t = useTranslate();
  // The order matters: `visibleText` first, so that `foldText` judges gaps by the text that will
  // be shown.
  const pieces = useMemo(() => foldText(visibleText(text)), [text]);
  // Holds positions in `pieces`, and nothing here takes one out, so an opened gap can't be folded
  // again.
  const [opened, setOpened] = useState<ReadonlySet<number>>(new Set());
  return pieces.map((piece, index) => {
    if (typeof piece === "string") {
      // A gap within a line leaves parts of lines, which stay beside each other.
      return language && !pieces.some((each) => typeof each === "object" && "spaces" in each) ? (
        <HighlightedCode
          key={index}
          code={piece.replace(/\n$/, "")}
          language={language}
          focusable={false}
          className="overflow-visible p-0 wrap-anywhere whitespace-pre-wrap"
        />
      ) : (
        <span key={index}>
          <Marked text={piece} />
        </span>
      );
    }
    // An opened gap shows its own `text`, which puts the folded characters back in place.
    if (opened.has(index)) return <span key={index}>{piece.text}</span>;
    // Blank lines get a block of their own, while a gap of spaces stays inline so that the words
    // around it keep their line.
    const isLine = "blankLines" in piece;
    return (
      <span key={index} className={isLine ? "block" : "mx-1"}>
        <FoldButton onOpen={() => setOpened(new Set(opened).add(index))}>
          {isLine
            ? t("toolPermission.fold.blankLines", { count: piece.blankLines })
            : t("toolPermission.fold.spaces", { count: piece.spaces })}
        </FoldButton>
      </span>
    );
  });
}
