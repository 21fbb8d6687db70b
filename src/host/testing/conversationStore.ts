import { onTestFinished } from "vitest";
import { SqliteJsonlWorkbenchSessionStore } from "../workbench/store/workbenchSessionStore.ts";

/** A store that is closed with the test, before its folder goes. */
export function openStore(root: string): SqliteJsonlWorkbenchSessionStore {
  const store = new SqliteJsonlWorkbenchSessionStore(root);
  onTestFinished(() => store.close());
  return store;
}
