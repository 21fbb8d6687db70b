/*
 * Serves a single wiki index on a worker thread, opened at start from the data given to the
 * worker. Each request carries an id, and its reply has the same id with either a result or an
 * error text. Queries that wait may overlap, so replies can come in another order than the
 * requests.
 */
import { parentPort, workerData } from "node:worker_threads";
import type {
  PersonalWikiIndexQuery,
  PersonalWikiIndexResult,
} from "../../../shared/personalWiki/wikiIndex.ts";
import { PersonalWikiIndex } from "./personalWikiIndex.ts";
import { queryIndex } from "./query.ts";

export interface IndexThreadData {
  readonly root: string;
  readonly databasePath: string;
}

export type IndexRequest =
  | { readonly id: number; readonly query: PersonalWikiIndexQuery }
  | { readonly id: number; readonly cancel: true };

export type IndexReply =
  | { readonly id: number; readonly result: PersonalWikiIndexResult }
  | { readonly id: number; readonly error: string };

const { root, databasePath } = workerData as IndexThreadData;
const index = new PersonalWikiIndex(root, databasePath);
const running = new Map<number, AbortController>();
const reply = (message: IndexReply) => parentPort?.postMessage(message);

async function answer(id: number, query: PersonalWikiIndexQuery): Promise<void> {
  const controller = new AbortController();
  // Registered before the query starts, so a cancel that arrives during its wait finds it. A
  // cancel for an id that has ended does nothing.
  running.set(id, controller);
  try {
    reply({ id, result: await queryIndex(index, query, controller.signal) });
  } catch (failure) {
    const error = failure instanceof Error ? failure.message : "DESKTOP_PERSONAL_WIKI_INDEX_UNAVAILABLE";
    reply({ id, error });
  } finally {
    running.delete(id);
  }
}

parentPort?.on("message", (request: IndexRequest) => {
  if ("cancel" in request) running.get(request.id)?.abort();
  else void answer(request.id, request.query);
});
