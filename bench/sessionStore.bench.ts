/**
 * One streamed update of a conversation, against the disk's own time for an append and an index commit, and
 * how long the host is blocked while a long conversation is written, read in full and replayed to the agent.
 */
import { fsyncSync, mkdirSync, mkdtempSync, openSync, rmSync, writeSync } from "node:fs";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as wait } from "node:timers/promises";
import { conversation, message, messages } from "../src/shared/testing/conversations.ts";
import { restoreWorkbenchContext } from "../src/host/agentRuntime/contextRecovery/restoreWorkbenchContext.ts";
import { SqliteJsonlWorkbenchSessionStore } from "../src/host/workbench/store/workbenchSessionStore.ts";
import { median, report } from "./report.ts";

const ROUNDS = 1000;
const owner = { tenantId: "tenant", workspaceId: "w1", actorId: "actor" };
/**
 * 16 characters repeated 20 times make 320, or 960 bytes in UTF-8.
 */
const ANSWER = "今天天气不错，我们把周报整理完。".repeat(20);

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

// Next to the sources, because the system's temporary folder may be in memory.
const dist = path.join(import.meta.dirname, "../dist");
mkdirSync(dist, { recursive: true });
const folder = mkdtempSync(path.join(dist, "bench-"));

const log = openSync(path.join(folder, "bare.log"), "a");
const database = new DatabaseSync(path.join(folder, "bare.sqlite3"));
// With FULL, each commit waits until the write-ahead log is synced, so the bare insert includes
// the disk's time for it.
database.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;
  CREATE TABLE bare (id INTEGER PRIMARY KEY, text TEXT)`);
const insert = database.prepare("INSERT INTO bare (text) VALUES (?)");
/**
 * The least that a durable update needs: the line is synced to the log, then a row is committed in
 * a transaction of its own.
 */
function bare(line: Buffer): void {
  writeSync(log, line);
  fsyncSync(log);
  insert.run("x".repeat(100));
}

const store = new SqliteJsonlWorkbenchSessionStore(path.join(folder, "store"));
// Both lengths are held to twice the bare time, so an update may not become dearer as the
// conversation grows.
for (const length of [50, 50_000]) {
  let session = conversation({ id: `s${length}`, history: messages(1, length) });
  // The first save writes the whole conversation and stays outside the timing; the rounds measure
  // updates only.
  await store.save(session);
  const saves: number[] = [];
  const appends: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The last entry's text grows by one character per round, as in a stream, and starts again
    // from empty at rounds 320, 640 and 960.
    const last = message(length, ANSWER.slice(0, round % ANSWER.length));
    session = { ...session, updatedAt: round, history: session.history.with(-1, last) };
    // The bare line carries the session's other fields and only the changed entry, not the 50,000
    // others.
    const line = Buffer.from(JSON.stringify({ ...session, history: [last] }));
    appends.push(await timed(() => bare(line)));
    saves.push(await timed(() => store.save(session)));
  }
  report(`an update of ${length} entries`, median(saves), "ms", 2 * median(appends));
}

const delays = monitorEventLoopDelay({ resolution: 1 });
delays.enable();
const holds: number[] = [];
for (let round = 0; round < 5; round += 1) {
  // Each round has a new id and builds its entries anew, so the save has nothing earlier of the
  // same conversation to build on.
  const history = Array.from({ length: 50_000 }, (_, index) => message(index + 1, ANSWER));
  const whole = conversation({ id: `whole${round}`, ownerScope: owner, history });
  // Building 50,000 entries blocks the event loop as well. The pause lets the monitor record that
  // delay before the reset discards it; otherwise it could count against the store.
  await wait(100);
  delays.reset();
  await store.save(whole);
  const session = (await store.load(whole.id)) ?? whole;
  await restoreWorkbenchContext({
    session,
    owner,
    privateHome: folder,
    legacySessionRoots: [],
    legacyClaimRoots: [],
  });
  // The monitor counts in nanoseconds: a maximum of 42,000,000 is 42 ms. Each round gives its
  // worst block, and the median of the five is reported.
  holds.push(delays.max / 1e6);
}
delays.disable();
report("the longest that a long conversation holds up the host", median(holds), "ms", 50);

await store.close();
rmSync(folder, { recursive: true });
