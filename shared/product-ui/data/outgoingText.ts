import { createKeyedStore } from "./keyedStore.ts";

// Conversations with agents were the first to use it.
const withTexts = createKeyedStore("cvn.workbench-outgoing", "messages", "strict");

/** A database that hangs must not keep messages back. */
const LOAD_TIMEOUT_MS = 10_000;
const STORE_TIMEOUT_MS = 1000;

export const inTime = (work: Promise<unknown>, limit = STORE_TIMEOUT_MS): Promise<unknown> =>
  Promise.race([work, new Promise((resolve) => setTimeout(resolve, limit))]);

export interface OutgoingText {
  /** Settles once `restore` has had what an earlier run has left. */
  readonly restored: Promise<unknown>;
  /** Resolves to whether the disk has what `read` gives. */
  readonly store: () => Promise<boolean>;
}

/**
 * Keeps in the browser's database what the user has sent, until somebody else has it: what `localStorage` got in the last
 * second is lost in a crash. The key names the account and the workspace.
 */
export function keepOutgoingText(
  key: string,
  read: () => string,
  restore: (left: string) => void,
): OutgoingText {
  let written = "";
  async function load(): Promise<void> {
    const left = await withTexts<unknown>("readonly", (store) => store.get(key));
    if (typeof left !== "string") return;
    written = left;
    restore(left);
  }
  async function write(): Promise<boolean> {
    const next = read();
    if (next !== written) await withTexts("readwrite", (store) => store.put(next, key));
    written = next;
    return true;
  }
  const loaded = load().catch(() => undefined);
  let last: Promise<unknown> = loaded;
  function store(): Promise<boolean> {
    const stored = last.then(write).catch(() => false);
    last = stored;
    return stored;
  }
  return { restored: inTime(loaded, LOAD_TIMEOUT_MS), store };
}
