import { useEffect, useSyncExternalStore } from "react";
import { createKeyedStore } from "../data/keyedStore.ts";
import { createSignal } from "../data/signal.ts";

/**
 * Files of drafts and of messages that wait to be sent, each under the key of its text. The browser's database holds
 * them across restarts; where it can't, they last until the page is reloaded.
 */

const withStore = createKeyedStore("cvn.chat-files", "files");
const NONE: readonly File[] = [];

const known = new Map<string, readonly File[]>();
const reading = new Set<string>();
const { emit, subscribe } = createSignal();

export function keepFiles(key: string, files: readonly File[]): Promise<void> {
  const before = known.get(key);
  // While only the text changes, nothing is written.
  if (before === files || (before?.length === 0 && files.length === 0)) return Promise.resolve();
  known.set(key, files);
  emit();
  const written =
    files.length > 0
      ? withStore("readwrite", (store) => store.put(files, key))
      : withStore("readwrite", (store) => store.delete(key));
  return written.then(
    () => undefined,
    () => undefined,
  );
}

/** Those that have been kept or read since the page was loaded. */
export const knownFiles = (key: string): readonly File[] => known.get(key) ?? NONE;

export async function readKeptFiles(key: string): Promise<readonly File[]> {
  const files = known.get(key);
  if (files) return files;
  const stored = await withStore<unknown>("readonly", (store) => store.get(key)).catch(() => undefined);
  // Something may have been kept meanwhile.
  const read = known.get(key) ?? (Array.isArray(stored) ? (stored as File[]) : NONE);
  known.set(key, read);
  return read;
}

export function useKeptFiles(key: string): readonly File[] {
  const files = useSyncExternalStore(subscribe, () => known.get(key));
  useEffect(() => {
    if (files || reading.has(key)) return;
    reading.add(key);
    void readKeptFiles(key).finally(() => {
      reading.delete(key);
      emit();
    });
  }, [files, key]);
  return files ?? NONE;
}
