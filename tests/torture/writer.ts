/**
 * `npm run node -- tests/torture/writer.ts FOLDER NAME`: lets conversations grow without pause, tells each
 * save once it is confirmed, and goes on where it was killed.
 */
import { writeSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { SqliteJsonlWorkbenchSessionStore } from "../../src/host/workbench/store/workbenchSessionStore.ts";
import { conversationAt, nextConversation, stepOf } from "./conversations.ts";

const LAST_STEP = 400;

const [folder = "", name = ""] = process.argv.slice(2);
const store = new SqliteJsonlWorkbenchSessionStore(folder);
/** In one piece and at once, for the next moment may be the last. */
function tell(...words: (string | number)[]): void {
  for (;;) {
    try {
      writeSync(1, `${words.join(" ")}\n`);
      return;
    } catch (failure) {
      // Nobody has listened for a while.
      if ((failure as NodeJS.ErrnoException).code !== "EAGAIN") throw failure;
    }
  }
}

// A file that may not grow further is as good as a full disk.
process.on("SIGXFSZ", () => undefined);

async function untilItWorks<Result>(what: string, work: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      return await work();
    } catch (failure) {
      tell("failed", what, String(failure).replaceAll(/\s+/g, "_"));
      await wait(5);
    }
  }
}

/** An old index may still list a conversation that was deleted since: it begins anew. */
const find = (id: string) =>
  store.load(id).catch((failure: NodeJS.ErrnoException) => {
    if (failure.code !== "ENOENT") throw failure;
    return null;
  });

async function grow(id: string): Promise<void> {
  let session = (await untilItWorks(id, () => find(id))) ?? conversationAt(id, -1);
  while (stepOf(session) < LAST_STEP) {
    const next = nextConversation(session);
    await untilItWorks(id, () => store.save(next));
    tell("saved", id, stepOf(next));
    session = next;
  }
  tell("deleting", id);
  await untilItWorks(id, () => store.delete(id));
  tell("deleted", id);
}

async function growAll(lane: string): Promise<never> {
  const stored = (await untilItWorks(lane, () => store.list("w1"))).map(({ id }) => id);
  const generations = stored
    .filter((id) => id.startsWith(`${lane}.`))
    .map((id) => Number(id.slice(lane.length + 1)));
  for (let generation = Math.max(0, ...generations); ; generation += 1) await grow(`${lane}.${generation}`);
}

await Promise.all([growAll(`${name}-a`), growAll(`${name}-b`)]);
