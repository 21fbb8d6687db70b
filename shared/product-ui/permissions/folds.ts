/** A stretch in which there is nothing to read. */
export type Fold = { readonly blankLines: number } | { readonly spaces: number };
export type Piece = string | (Fold & { readonly text: string });

const MIN_BLANK_LINES = 3;
const BLANK = new RegExp(`(?:(?<=\\n)|^)(?:[^\\S\\n]*\\n){${MIN_BLANK_LINES},}|[^\\S\\n]{40,}`, "g");

/** Scrolling past emptiness must not hide what comes after it. */
export function foldText(text: string): Piece[] {
  const pieces: Piece[] = [];
  let end = 0;
  for (const { 0: gap, index } of text.matchAll(BLANK)) {
    if (index > end) pieces.push(text.slice(end, index));
    const blankLines = gap.split("\n").length - 1;
    pieces.push(blankLines > 0 ? { blankLines, text: gap } : { spaces: gap.length, text: gap });
    end = index + gap.length;
  }
  return end < text.length ? [...pieces, text.slice(end)] : pieces;
}
