import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { onTestFinished } from "vitest";
import { SqliteJsonlWorkbenchSessionStore } from "../workbench/store/workbenchSessionStore.ts";

/** A store that is closed with the test, before its folder goes. */
export function openStore(root: string): SqliteJsonlWorkbenchSessionStore {
  const store = new SqliteJsonlWorkbenchSessionStore(root);
  onTestFinished(() => store.close());
  return store;
}

/** Starts the store's threads, which on a busy machine would take the first test's time. */
async function warmUp(): Promise<void> {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-"));
  const store = new SqliteJsonlWorkbenchSessionStore(folder);
  await Promise.all([store.list("w1"), store.search("w1", "a")]);
  await store.close();
  await rm(folder, { recursive: true });
}

await warmUp();
