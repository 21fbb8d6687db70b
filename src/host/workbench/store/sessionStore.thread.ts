import { serveCalls, notifyHost } from "../../threads/calls.ts";
import type { SessionFolder } from "./folder.ts";
import { ReadingStores, WritingStores, type StoreHandle } from "./openStores.ts";
import { reads } from "./queries/reads.ts";
import { continueSearchIndex, eraseDeleted } from "./search/searching.ts";
import { writes } from "./writing/writes.ts";

/**
 * The store has three threads: one writes, one reads beside it, and one searches. Who waits for the disk, for another
 * process or for a long log holds up nobody else there, and nothing comes between the steps of a write.
 */

/** A failure that the host is to record. */
export interface StoreFailure {
  readonly code: string;
  readonly message: string;
}

const reported = new Set<string>();

/** A corrupt conversation is reported once, however often it is listed. */
function report(code: string, failure: unknown): void {
  const message = failure instanceof Error ? failure.message : String(failure);
  if (reported.has(`${code} ${message}`)) return;
  reported.add(`${code} ${message}`);
  notifyHost({ code, message } satisfies StoreFailure);
}

const writing = new WritingStores(report);
const reading = new ReadingStores(report);

type Work = (folder: SessionFolder, ...values: unknown[]) => unknown;

/** The stores whose search indexes are being brought up to date, in steps between other work. */
const indexing = new Set<number>();

function index(store: StoreHandle): void {
  const step = () => {
    try {
      if (indexing.has(store.id) && !reading.use(store, continueSearchIndex)) return void setImmediate(step);
    } catch {
      // The next search retries and reports the error.
    }
    indexing.delete(store.id);
  };
  if (!indexing.has(store.id)) setImmediate(step);
  indexing.add(store.id);
}

const operations = {
  /** Returns whether the folder is in order, or has to wait for room on the disk. */
  initialize: (store: StoreHandle) => writing.use(store, ({ isShared }) => isShared),
  /** After a reader found the index damaged. */
  repair: (store: StoreHandle) => writing.repair(store),
  write: (store: StoreHandle, name: keyof typeof writes, ...values: unknown[]) =>
    writing.use(store, (folder) => (writes[name] as Work)(folder, ...values)),
  read: (store: StoreHandle, name: keyof typeof reads, ...values: unknown[]) =>
    reading.use(store, (folder) => (reads[name] as Work)(folder, ...values)),
  index,
  eraseDeleted: (store: StoreHandle) => reading.use(store, eraseDeleted),
  close: (store: StoreHandle) => {
    indexing.delete(store.id);
    writing.close(store);
    reading.close(store);
  },
};

export type StoreOperations = typeof operations;

serveCalls(operations);
