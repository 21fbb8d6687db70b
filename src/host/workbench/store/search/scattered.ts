import { normalizeWorkbenchSearchText } from "@corvane/client-sdk/workbench/search.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { holdsWord, withoutAccents, wordsOfQuery } from "@corvane/localization/nameSearch.ts";
import type { SessionFolder } from "../folder.ts";
import { loadListedSummary } from "../index/summaries.ts";
import { readMatch } from "./entries.ts";
import type { SearchPlaces } from "./places.ts";

export interface WordsApart {
  readonly sessionId: string;
  readonly session: StoredWorkbenchSession;
  /** The latest message with the first word that stands in one. */
  readonly shown?: { readonly entry: StructuredHistoryEntry; readonly word: string };
}

const standsIn = (text: string, word: string) => holdsWord(withoutAccents(text), word);

/**
 * The conversations that have all words of the query, whatever part of them each stands in, the newest first. Here
 * letters stand for no pinyin: among many texts, any few would be found.
 */
export function* findWordsApart(
  folder: SessionFolder,
  places: SearchPlaces,
  query: string,
  isOpen: (sessionId: string) => boolean,
): Generator<WordsApart> {
  const words = wordsOfQuery(withoutAccents(query));
  if (words.length === 0) return;
  for (const { sessionId, messagesWith } of places.scattered(words)) {
    const session = isOpen(sessionId) ? loadListedSummary(folder, sessionId) : undefined;
    if (!session) continue;
    const names = normalizeWorkbenchSearchText(`${session.title ?? ""} ${session.prompt}`);
    let shown: WordsApart["shown"];
    const hasAll = words.every((word) => {
      if (shown && standsIn(names, word)) return true;
      for (const sequence of messagesWith(word)) {
        const entry = readMatch(folder, sessionId, sequence, word, standsIn);
        if (!entry) continue;
        shown ??= { entry, word };
        return true;
      }
      return standsIn(names, word);
    });
    if (hasAll) yield { sessionId, session, ...(shown && { shown }) };
  }
}
