/*
 * Runs a script in the page that removes the entries of localStorage, sessionStorage and IndexedDB
 * whose key contains the id of the deleted account or workspace. Keys are compared as JSON, so ids
 * inside IndexedDB's array keys are found, too.
 */
import type { ShellWebPage } from "../../../platform/desktop-shell/index.ts";
import type { DeletedOwner } from "./ledger.ts";

/** Drafts and lists that the pages keep in the browser. Each of their keys names the account and the workspace. */
const removal = (id: string) => `(async () => {
  const isTheirs = (key) => JSON.stringify(key).includes(${JSON.stringify(id)});
  const settled = (request) => new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
  for (const storage of [localStorage, sessionStorage])
    for (const key of Object.keys(storage).filter(isTheirs)) storage.removeItem(key);
  for (const { name } of await indexedDB.databases()) {
    const database = await settled(indexedDB.open(name));
    try {
      for (const storeName of database.objectStoreNames) {
        const store = database.transaction(storeName, "readwrite").objectStore(storeName);
        const keys = (await settled(store.getAllKeys())).filter(isTheirs);
        await Promise.all(keys.map((key) => settled(store.delete(key))));
      }
    } finally {
      database.close();
    }
  }
})()`;

export async function removePageData(
  page: Pick<ShellWebPage, "evaluate"> | undefined,
  { accountDeleted, actorId, workspaceId }: DeletedOwner,
): Promise<void> {
  // Failing, instead of skipping, keeps the owner's record open, so that the next start tries
  // again.
  if (!page) throw new Error("DESKTOP_OWNER_DATA_PAGE_MISSING");
  // The account's id finds the entries of all its workspaces, the workspace's id leaves those of
  // the others.
  await page.evaluate(removal(accountDeleted ? actorId : workspaceId));
}
