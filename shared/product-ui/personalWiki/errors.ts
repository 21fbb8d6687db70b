/*
 * Turns failures into words for the user: index failures become message keys, found by the code
 * within their text, and other failures keep their own message unless it looks like a code.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { MessageKey } from "@corvane/localization";

/**
 * The first match wins. An underscore counts as a word character, so the closing boundary keeps a
 * longer code from matching its shorter beginning.
 */
const INDEX_ERRORS: readonly (readonly [RegExp, MessageKey])[] = [
  [/\bDESKTOP_PERSONAL_WIKI_REPOSITORY_LOCATION_DENIED\b/, "personalWiki.repositoryLocationDenied"],
  [/\bDESKTOP_PERSONAL_WIKI_REPOSITORY_UNAVAILABLE\b/, "personalWiki.repositoryUnavailable"],
  [/\bDESKTOP_PERSONAL_WIKI_REPOSITORY_NOT_FOUND\b/, "personalWiki.noRepositoryDescription"],
  [/\bDESKTOP_PERSONAL_WIKI_INDEX_(?:UNAVAILABLE|TIMEOUT)\b/, "personalWiki.indexQueryFailed"],
];

export const personalWikiIndexErrorKey = (failure: unknown, fallback: MessageKey): MessageKey => {
  const text = typeof failure === "string" ? failure : failureText(failure);
  return INDEX_ERRORS.find(([pattern]) => pattern.test(text))?.[1] ?? fallback;
};

/** The page words its own failures; codes of the others never reach the user. */
export const wikiFailureText = (failure: unknown, fallback: string): string => {
  const text = failure instanceof Error ? failure.message : "";
  // Both `INDEX_BUSY` within a sentence and a leading `ENOENT` give the fallback; a plain sentence
  // passes as it is.
  return text === "" || /\b[A-Z]+(?:_[A-Z]+)+\b|^E[A-Z]+\b/.test(text) ? fallback : text;
};
