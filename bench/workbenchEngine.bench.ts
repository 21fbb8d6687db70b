/** What streaming costs the workbench engine over the real session store. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as wait } from "node:timers/promises";
import { SqliteJsonlWorkbenchSessionStore } from "../src/host/workbench/store/workbenchSessionStore.ts";
import { DesktopWorkbench } from "../src/main/workbench/desktopWorkbench.ts";
import { createFakeRuntime, type FakePrompt } from "../src/main/workbench/testing/fakeRuntime.ts";
import { asOwner, chunk, owner, place } from "../src/main/workbench/testing/workbench.ts";
import { conversation, messages } from "../src/shared/testing/conversations.ts";
import { median, report } from "./report.ts";

/**
 * Every measured round streams this many chunks into a conversation, and each of the two
 * conversations gets 15 rounds.
 */
const CHUNKS = 2000;
const ROUNDS = 15;

const root = await mkdtemp(path.join(tmpdir(), "corvane-"));
const store = new SqliteJsonlWorkbenchSessionStore(root);
const { cli, prompts } = createFakeRuntime();
const directories = {
  authorizeDirectory: async (directory: string) => directory,
  approve() {},
  async forgetProject() {},
};
const workbench = new DesktopWorkbench(cli, directories, store);

/**
 * Stores a finished conversation of the given length, resumes it with a new prompt and returns the
 * prompt that reaches the fake runtime. Calls must follow one another, as the next prompt is taken
 * without checking which conversation it belongs to.
 */
async function startTurn(id: string, entries: number): Promise<FakePrompt> {
  await store.save(
    conversation({ id, ownerScope: owner, state: "completed", history: messages(1, entries) }),
  );
  await asOwner(() =>
    workbench.createSession({ ...place, resumeSessionId: id, prompt: "go on", userText: "go on" }),
  );
  return prompts.next();
}

let messageCount = 0;

/** Microseconds per chunk, with one save for the lot. */
async function stream({ agent }: FakePrompt): Promise<number> {
  const messageId = `m${(messageCount += 1)}`;
  const done = Promise.withResolvers<void>();
  let deltas = 0;
  // The subscription isn't bound to one conversation, so the count holds only while a single
  // stream runs. It relies on one delta for each chunk.
  const unsubscribe = workbench.subscribeHistoryDeltas(() => ++deltas === CHUNKS && done.resolve());
  const start = performance.now();
  // Index 0 and each tenth after it give a line break, so 200 of the 2000 chunks end a line.
  for (let index = 0; index < CHUNKS; index += 1)
    agent.emit(chunk(index % 10 ? "word " : "line\n", messageId));
  await done.promise;
  await workbench.flushSessionPersistence();
  unsubscribe();
  // A round of 40 ms, for example, comes to 0.02 ms a chunk, which is 20 µs.
  return ((performance.now() - start) / CHUNKS) * 1000;
}

const [short, long] = [await startTurn("short", 50), await startTurn("long", 50_000)];
const costs = { short: [] as number[], long: [] as number[] };
for (let round = 0; round < ROUNDS; round += 1) {
  costs.short.push(await stream(short));
  costs.long.push(await stream(long));
}
report("a chunk in a conversation of 50,000 entries", median(costs.long), "µs", median(costs.short) * 1.5);

const turns = [short, long];
// Six more conversations, s2 to s7, join the two that are already open.
while (turns.length < 8) turns.push(await startTurn(`s${turns.length}`, 1000));
const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
await Promise.all(
  turns.map(async ({ agent }) => {
    // In bursts, as they come out of a pipe.
    for (let burst = 0; burst < 30; burst += 1) {
      // A burst is emitted without a pause, and 30 of them make 6000 chunks for each conversation.
      for (let index = 0; index < 200; index += 1)
        agent.emit(chunk(index % 10 ? "word " : "line\n", "answer"));
      await wait(100);
    }
  }),
);
// Comes before the delay is read, so that a block while quitting counts too. The histogram is in
// nanoseconds, hence the division by 1e6.
await workbench.prepareForQuit();
report("the longest block of the event loop while 8 conversations stream", delay.max / 1e6, "ms", 50);

await store.close();
await rm(root, { recursive: true });
