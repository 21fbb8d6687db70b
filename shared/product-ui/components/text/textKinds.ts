import { mixedTextKind } from "@corvane/client-sdk/text/textBetween.ts";
import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { createContext, use, useCallback } from "react";

/** What people have typed of the texts within, as far as that would read otherwise as Markdown. */
export const LiteralTextsContext = createContext<readonly string[]>([]);

export function useTextKind(): (text: string) => TextKind {
  const literalTexts = use(LiteralTextsContext);
  return useCallback((text: string) => mixedTextKind(text, literalTexts), [literalTexts]);
}
