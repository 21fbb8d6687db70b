import { visibleText, withoutHiddenWords } from "@corvane/client-sdk/text/visibleText.ts";
import { createContext, use, useMemo } from "react";

/**
 * Whether somebody decides on the texts within: then all of them lies on the way down, wherever links lead is
 * written out, and no letter is invisible.
 */
export const DecidedTextContext = createContext(false);

/** The text with what hides in it. */
export function useVisibleText(text: string): string {
  const isDecided = use(DecidedTextContext);
  return useMemo(
    () => (isDecided ? visibleText(text.replace(/^\ufeff/, "")) : withoutHiddenWords(text)),
    [text, isDecided],
  );
}

/** Plain text whose place has no components of its own. */
export const VisibleText = ({ text }: { readonly text: string }) => useVisibleText(text);
