/*
 * Runs the index of one folder in a worker thread and turns its messages into promises. A query
 * gets a number, waits in the pending map under it, and is settled by the reply with that number,
 * by its timeout or by the end of the thread. Once closed, a host stays closed and refuses
 * queries; whoever needs the index again creates another host.
 */
import path from "node:path";
import { Worker } from "node:worker_threads";
import type {
  PersonalWikiIndexQuery,
  PersonalWikiIndexResult,
} from "../../../shared/personalWiki/wikiIndex.ts";
import { sha256Bytes } from "../../files/digests.ts";
import type { IndexReply, IndexRequest, IndexThreadData } from "./wikiIndex.thread.ts";

export const INDEX_UNAVAILABLE = "DESKTOP_PERSONAL_WIKI_INDEX_UNAVAILABLE";
const QUERY_TIMEOUT_MS = 30_000;
const MAX_PENDING = 64;
const MAX_HEAP_MB = 256;

/**
 * Takes over this module's own extension, so the thread is found whether the code runs as .ts or
 * as .js.
 */
const THREAD = new URL(
  `./wikiIndex.thread${path.extname(new URL(import.meta.url).pathname)}`,
  import.meta.url,
);

interface Pending {
  readonly resolve: (result: PersonalWikiIndexResult) => void;
  readonly reject: (failure: Error) => void;
  readonly timer: NodeJS.Timeout;
}

/**
 * The key holds a path and colons; its hash gives a file name of fixed length without such
 * characters.
 */
export const wikiIndexFile = (databaseFolder: string, key: string): string =>
  path.join(databaseFolder, `${sha256Bytes(key)}.sqlite`);

/** The thread that lists, watches and searches one folder. */
export class PersonalWikiIndexHost {
  readonly #worker: Worker;
  readonly #release: () => void;
  readonly #pending = new Map<number, Pending>();
  #requests = 0;
  #stopped = false;

  /** `release` ends the access to the folder, which lasts as long as the thread. */
  constructor(root: string, databaseFolder: string, key: string, release: () => void) {
    const data: IndexThreadData = { root, databasePath: wikiIndexFile(databaseFolder, key) };
    this.#release = release;
    this.#worker = new Worker(THREAD, {
      workerData: data,
      resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
    });
    // A waiting thread alone doesn't keep the process alive.
    this.#worker.unref();
    this.#worker.on("message", (reply: IndexReply) => this.#settle(reply));
    this.#worker.on("error", () => this.close());
    // Terminating the thread also ends up here, where the stopped flag makes the second close do
    // nothing.
    this.#worker.on("exit", () => this.close());
  }

  get available(): boolean {
    return !this.#stopped;
  }

  query(query: PersonalWikiIndexQuery): Promise<PersonalWikiIndexResult> {
    if (this.#stopped || this.#pending.size >= MAX_PENDING)
      return Promise.reject(new Error(INDEX_UNAVAILABLE));
    const id = (this.#requests += 1);
    const { promise, resolve, reject } = Promise.withResolvers<PersonalWikiIndexResult>();
    // The entry goes first, so a reply that still arrives finds nothing to settle. The thread is
    // told to cancel, as the caller has given up.
    const timer = setTimeout(() => {
      this.#pending.delete(id);
      this.#post({ id, cancel: true });
      reject(new Error("DESKTOP_PERSONAL_WIKI_INDEX_TIMEOUT"));
    }, QUERY_TIMEOUT_MS);
    // Posting throws if the query can't be cloned. The entry is added after it, so a failed query
    // takes up none of the 64 places.
    try {
      this.#post({ id, query });
      this.#pending.set(id, { resolve, reject, timer });
    } catch (failure) {
      clearTimeout(timer);
      reject(failure);
    }
    return promise;
  }

  close(): void {
    if (this.#stopped) return;
    this.#stopped = true;
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer);
      reject(new Error(INDEX_UNAVAILABLE));
    }
    this.#pending.clear();
    // The folder's access ends after the thread has, whether terminating succeeds or fails.
    void this.#worker.terminate().then(this.#release, this.#release);
  }

  #post(request: IndexRequest): void {
    this.#worker.postMessage(request);
  }

  #settle(reply: IndexReply): void {
    const pending = this.#pending.get(reply.id);
    if (!pending) return;
    this.#pending.delete(reply.id);
    clearTimeout(pending.timer);
    if ("result" in reply) pending.resolve(reply.result);
    else pending.reject(new Error(reply.error || INDEX_UNAVAILABLE));
  }
}
