/** Lists, pages and searches over 10,000 conversations, one of them very long, and what they cost the host. */
import { rmSync } from "node:fs";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as wait } from "node:timers/promises";
import { SqliteJsonlWorkbenchSessionStore } from "../src/host/workbench/store/workbenchSessionStore.ts";
import { median, report } from "./report.ts";
import {
  FREQUENT_WORD,
  longConversation,
  owner,
  prepareConversations,
  RARE_WORD,
} from "./support/conversations.ts";

const ROUNDS = 20;

/**
 * Label, limit in milliseconds and the call itself. Nothing runs until a question is called, so
 * the list can also be built just for its labels.
 */
function questions(store: SqliteJsonlWorkbenchSessionStore) {
  const { workspaceId } = owner;
  // Halves the length and rounds down, so the page lies as far from the start of the long
  // conversation as from its end.
  const middle = {
    beforeSequence: longConversation.length >> 1,
    includeNavigation: true,
    completeTurns: true,
  };
  const search = (query: string) => () => store.search(workspaceId, query);
  return [
    ["the first page of the list", 20, () => store.listWorkbenchPage(workspaceId, 1, 30, owner)],
    ["a history page from the middle", 20, () => store.historyPage(longConversation.id, middle)],
    ["a search for a Chinese word", 50, search("影铁厂")],
    ["a search for pinyin initials", 50, search("ytc")],
    ["a search for a word that occurs once", 50, search(RARE_WORD)],
    ["a search for a word that occurs everywhere", 50, search(FREQUENT_WORD)],
    ["a search for words that occur only apart", 50, search("main the about")],
  ] as const;
}

/** The median time that each question takes, once everything is warm. */
async function runQueries(store: SqliteJsonlWorkbenchSessionStore): Promise<number[]> {
  // In the order of questions(), which the report at the end relies on to match times with labels.
  const medians: number[] = [];
  for (const [, , question] of questions(store)) {
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      const start = performance.now();
      await question();
      times.push(performance.now() - start);
    }
    medians.push(median(times));
  }
  return medians;
}

const few = new SqliteJsonlWorkbenchSessionStore(prepareConversations(1000));
const root = prepareConversations(10_000);
// Removes the index together with its write-ahead log and shared memory file, before a store opens
// them. Otherwise the search below might find a finished index and measure nothing.
for (const suffix of ["", "-wal", "-shm"])
  rmSync(path.join(root, `search.sqlite3${suffix}`), { force: true });
const many = new SqliteJsonlWorkbenchSessionStore(root);
console.log("Indexing 10,000 conversations …");
const holds = monitorEventLoopDelay({ resolution: 1 });
holds.enable();
/**
 * Processor time of the whole process, so work moved to other threads counts too. It comes in
 * microseconds, hence the division by 1e6.
 */
const usedBefore = process.cpuUsage();
// The first search has to wait for the index, so building it falls between the two readings.
await many.search(owner.workspaceId, RARE_WORD);
const { user, system } = process.cpuUsage(usedBefore);
report("a new search index of them", (user + system) / 1e6, "s of processor time", 35);
report("the longest that indexing blocks the host", holds.max / 1e6, "ms", 50);
holds.disable();
// The same histogram serves the queries later, and its maximum would otherwise still be that of
// the indexing.
holds.reset();
await many.close();

// The small store goes first, so that code and buffers which any store needs are loaded before the
// memory is read. The growth afterwards then comes from the larger one.
await runQueries(few);
const before = process.memoryUsage.rss();
await many.historyPage(longConversation.id);
// Lets work left over from the history page finish, so that it isn't blamed on a query.
await wait(100);
holds.enable();
const times = await runQueries(many);
holds.disable();
const after = process.memoryUsage.rss();

// Builds the list again for its labels and limits alone. A missing time shows as NaN and not as a
// fast 0.
questions(many).forEach(([what, limit], at) => report(what, times[at] ?? Number.NaN, "ms", limit));
report("the longest that a query blocks the host", holds.max / 1e6, "ms", 50);
report("memory for ten times as many conversations", (after - before) / 2 ** 20, "MB more", 50);
await Promise.all([few.close(), many.close()]);
