/*
 * Checks how runSearch resumes a search that ended early, with a simulated worker thread and fake
 * timers. Each call of the helper starts a search, plays the thread's messages and ends it in a
 * chosen way. The calls build on each other through the shared turn, so their order matters.
 */
import { EventEmitter } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Turn } from "../../sessions/turn.ts";
import type { ToolContext } from "../tool.ts";
import { runSearch, SEARCH_TIMEOUT_MS } from "./runSearch.ts";
import type { SearchMessage, SearchOrder } from "./search.thread.ts";

/**
 * Hoisted because vi.mock is moved above the imports, and its factory needs this list.
 */
const threads = vi.hoisted((): { workerData: unknown; emit: EventEmitter["emit"] }[] => []);

vi.mock("node:worker_threads", () => ({
  Worker: class extends EventEmitter {
    readonly workerData: unknown;

    constructor(_module: URL, { workerData }: { readonly workerData: unknown }) {
      super();
      this.workerData = workerData;
      threads.push(this);
    }

    /**
     * Exits at once, so that the search settles while the timers are being advanced.
     */
    terminate = () => this.emit("exit");
  },
}));

test("the same search goes on with the documents that it hadn't come to, and only in the same answer", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const documents = ["new", "b", "c", "d"].map((name) => [name, `/${name}`] as const);
  const order = { query: "Acme" } as SearchOrder;
  const signal = new AbortController().signal;
  /** Gives the documents that were left to it, and what it says in the end. */
  async function search(turn: Turn, end: () => void, ...messages: SearchMessage[]) {
    // Not awaited yet: runSearch creates its worker before it first waits, so the newest thread is
    // already this search's, with its listeners attached.
    const found = runSearch(order, { turn, signal } as ToolContext);
    const thread = threads.at(-1);
    const left = (thread?.workerData as SearchOrder | undefined)?.documents;
    for (const message of [{ documents: left ?? documents }, ...messages]) thread?.emit("message", message);
    end();
    return [left?.map(([name]) => name), (await found)?.remarks];
  }
  const timeIsUp = () => void vi.advanceTimersByTime(SEARCH_TIMEOUT_MS);
  const itEnds = () => void threads.at(-1)?.emit("exit");
  const memoryIsFull = () => {
    // The documents were announced before, so this error rejects nothing and only marks the
    // current document as too much.
    threads.at(-1)?.emit("error", new Error("Out of memory"));
    itEnds();
  };
  const isAsked = (count: number) => expect.stringMatching(`^\\(${count} documents are still to be searched`);
  const goesOn = expect.stringContaining("goes on where");
  const isLeftOut = (name: string) => expect.stringMatching(`^\\(Not searched.*: ${name}\\)$`);
  const turn = {} as Turn;

  const first = await search(turn, timeIsUp, { reached: "new", gap: undefined });
  expect(first).toEqual([undefined, [isAsked(3)]]);
  // Three documents were left and none was reached in a whole search's time, so "b" is given up
  // and two remain.
  expect(await search(turn, timeIsUp)).toEqual([
    ["b", "c", "d"],
    [goesOn, isAsked(2), isLeftOut("b")],
  ]);
  expect(await search(turn, memoryIsFull)).toEqual([
    ["c", "d"],
    [goesOn, isAsked(1), isLeftOut("c")],
  ]);
  // Another turn has nothing to resume, though the order is the same.
  expect(await search({} as Turn, itEnds)).toEqual([undefined, expect.anything()]);
  expect(await search(turn, itEnds, { reached: "d", gap: undefined })).toEqual([["d"], [goesOn]]);
  // The search before finished the list, so the same turn starts afresh.
  expect(await search(turn, itEnds)).toEqual([undefined, expect.anything()]);
});
