import { eraseEarlierPages, type SessionFolder } from "../folder.ts";
import { inTransaction, isUnusable, withSearchIndex } from "./database.ts";
import { lookAgain, UnreadableEntry } from "./entries.ts";
import { followChanges, forgetDeleted, lockSearchIndex } from "./indexing.ts";
import { allPlaces, indexedPlaces, type SearchPlaces } from "./places.ts";

/** Gives nothing when it has to be tried again. */
function attempt<Result>(folder: SessionFolder, work: () => Result): Result | undefined {
  try {
    return inTransaction(folder, work);
  } catch (failure) {
    if (!(failure instanceof UnreadableEntry)) throw failure;
    lookAgain(folder, failure);
    return undefined;
  }
}

/** Does a part of what there is to index; gives whether that was all. */
export const continueSearchIndex = (folder: SessionFolder): boolean =>
  withSearchIndex(folder, () => attempt(folder, () => followChanges(folder)) ?? false);

/** Leaves no title or prompt of a deleted conversation in the search index's files. */
export const eraseDeleted = (folder: SessionFolder): void =>
  withSearchIndex(folder, () => {
    inTransaction(folder, () => {
      lockSearchIndex(folder);
      forgetDeleted(folder);
    });
    eraseEarlierPages(folder, "search");
  });

/**
 * Searches in all that has been saved until now. Gives nothing while some of that is still to index: each call
 * does a part of it.
 */
export function searchPlaces<Result>(
  folder: SessionFolder,
  workspaceId: string,
  query: string,
  search: (places: SearchPlaces) => Result,
): Result | undefined {
  const finish = <Found>(work: () => Found): Found => {
    for (;;) {
      const found = attempt(folder, () => ({ result: work() }));
      if (found) return found.result;
    }
  };
  try {
    return withSearchIndex(folder, () =>
      finish(() => (followChanges(folder) ? search(indexedPlaces(folder, workspaceId, query)) : undefined)),
    );
  } catch (failure) {
    // Without the index, what is there is found all the same, only later.
    if (!isUnusable(failure)) throw failure;
    return finish(() => search(allPlaces(folder, workspaceId, query)));
  }
}
