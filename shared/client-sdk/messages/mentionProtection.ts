/*
 * Swaps the mention tokens of a prompt for numbered markers and returns the prompt with a function
 * that puts them back. Both share one map from marker to token.
 */
import { MENTION_TOKEN } from "./mentionTokens.ts";

/** Lets another party rewrite a prompt without losing or inventing mentions. */
export function protectMentionTokens(fullText: string, leadingPart: string, protectionId: string) {
  const tokens = new Map<string, string>();
  // The text is cut by length alone, so it has to begin with `leadingPart`.
  const prompt = fullText.slice(leadingPart.length).replace(MENTION_TOKEN, (token) => {
    const marker = `⟦CVN_MENTION_${protectionId}_${tokens.size}⟧`;
    tokens.set(marker, token);
    return marker;
  });

  function restore(rewritten: string): string | undefined {
    let text = rewritten.trim();
    if (!text || text.search(MENTION_TOKEN) >= 0) return undefined;
    // Two pieces mean that the marker occurs once: a lost one gives 1 piece, a doubled one 3.
    if (tokens.keys().some((marker) => text.split(marker).length !== 2)) return undefined;
    // A function as the replacement keeps "$&" in a name from being read as a pattern.
    for (const [marker, token] of tokens) text = text.replace(marker, () => token);
    return leadingPart ? `${leadingPart.trimEnd()} ${text}` : text;
  }
  return { prompt, restore };
}
