/*
 * Stores the attempt ids of runs in a folder per owner, with the store at the root as the fallback
 * for older entries. New entries go to the current owner's store, or to the root when there is no
 * access.
 */
import type { RunJournal } from "../../main/agents/delegation/mentionRuns.ts";
import { currentWorkbenchAccess, workbenchOwnerDirectory } from "../../main/identity/ownerAccess.ts";
import { JsonDesktopRealtimeCursorStore } from "../realtime/cursorStore.ts";

/** A folder for each member: a turn works as its owner. Earlier releases kept all entries in one. */
export function createRunJournal(root: string): RunJournal {
  const earlier = new JsonDesktopRealtimeCursorStore(root);
  const stores = new Map<string, JsonDesktopRealtimeCursorStore>();
  // Looked up on every call, since the current access can differ between calls on the same
  // journal.
  function own() {
    const access = currentWorkbenchAccess();
    if (!access) return earlier;
    const folder = workbenchOwnerDirectory(root, access.owner);
    const store = stores.get(folder) ?? new JsonDesktopRealtimeCursorStore(folder);
    stores.set(folder, store);
    return store;
  }
  return {
    load: async (key) => (await own().load(key)) ?? earlier.load(key),
    save: (key, attemptId) => own().save(key, attemptId),
    async clear(key) {
      // Both must be cleared: an entry left in the earlier store would be found again by the next
      // load.
      await Promise.all([own().clear(key), earlier.clear(key)]);
    },
  };
}
