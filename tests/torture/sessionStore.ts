/**
 * `npm run node -- tests/torture/sessionStore.ts [ROUNDS] [SEED]`: processes save conversations without pause
 * and are killed at random moments, while their folder suffers all that can happen to files. After every
 * round each conversation must hold what was confirmed: in order, once, and nothing else.
 */
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import {
  appendFileSync,
  closeSync,
  copyFileSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  rmSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";
import { SqliteJsonlWorkbenchSessionStore } from "../../src/host/workbench/store/workbenchSessionStore.ts";
import { conversationAt, stepOf } from "./conversations.ts";

type Random = (below: number) => number;

function createRandom(seed: number): Random {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/** What the writers were told of each conversation. */
class Confirmed {
  /** The last step that was saved, or how far its deletion is. */
  readonly #states = new Map<string, number | "deleting" | "deleted">();
  /** The step that was found after the last round: one more than was confirmed may be on disk. */
  readonly #found = new Map<string, number>();
  saves = 0;
  failures = 0;

  hear(line: string): void {
    const [event, id = "", step] = line.split(" ");
    if (event === "saved") {
      this.#states.set(id, Number(step));
      this.saves += 1;
    } else if (event === "deleting" || event === "deleted") {
      this.#states.set(id, event);
      this.#found.delete(id);
    } else this.failures += 1;
  }

  async check(store: SqliteJsonlWorkbenchSessionStore): Promise<void> {
    const listed = new Set((await store.list("w1")).map(({ id }) => id));
    for (const id of new Set([...listed, ...this.#states.keys()])) {
      const state = this.#states.get(id) ?? -1;
      const confirmed = typeof state === "number" ? state : -1;
      const session = await store.load(id).catch((failure: NodeJS.ErrnoException) => {
        // An old index may still list what was deleted since.
        if (typeof state === "string" && failure.code === "ENOENT") return null;
        throw failure;
      });
      if (!session) {
        assert.equal(confirmed, -1, `${id} is lost after step ${confirmed}`);
        this.#found.delete(id);
        continue;
      }
      assert.notEqual(state, "deleted", `${id} came back`);
      const step = stepOf(session);
      const last = Math.max(confirmed, this.#found.get(id) ?? -1);
      const isNext = step === last || step === last + 1;
      assert.ok(typeof state === "string" || isNext, `${id} is at step ${step} after ${last}`);
      assert.deepEqual(session, conversationAt(id, step));
      this.#found.set(id, step);

      // On a full disk the index may not show yet what nobody has confirmed.
      assert.ok(listed.has(id) || confirmed === -1, `${id} is not listed`);
      const working = await store.loadWorkingSession(id, 5);
      if (!working) continue;
      assert.ok(stepOf(working) >= confirmed, `${id} is at step ${stepOf(working)} after ${confirmed}`);
      assert.deepEqual(working.history, conversationAt(id, stepOf(working)).history.slice(-5));
    }
  }
}

/** What may happen to a folder while nobody has it open. */
const accidents: ((folder: string, random: Random) => void)[] = [
  () => undefined,
  (folder) => rmSync(path.join(folder, "index.sqlite3"), { force: true }),
  (folder, random) => {
    const index = path.join(folder, "index.sqlite3");
    if (existsSync(index)) writeFileSync(index, "rubbish".repeat(random(20_000)));
  },
  (folder, random) => {
    const logs = path.join(folder, "logs-v1");
    const names = readdirSync(logs).filter((name) => name.endsWith(".jsonl"));
    const name = names[random(names.length)];
    if (name) appendFileSync(path.join(logs, name), '{"checksum":"0123'.slice(0, 1 + random(16)));
  },
  (folder) => {
    // A backup program brings an old index back.
    const [index, old] = [path.join(folder, "index.sqlite3"), path.join(folder, "old-index")];
    if (existsSync(old)) {
      for (const suffix of ["-wal", "-shm"]) rmSync(`${index}${suffix}`, { force: true });
      copyFileSync(old, index);
    } else if (existsSync(index)) copyFileSync(index, old);
  },
];

const SMALL_DISK = 32 * 2 ** 20;

/** Takes all that is left of a small disk, and gives how to give it back. */
function fillDisk(folder: string): () => void {
  const filler = path.join(folder, "filler");
  const descriptor = openSync(filler, "w");
  const bytes = Buffer.alloc(SMALL_DISK);
  try {
    while (writeSync(descriptor, bytes) > 0);
  } catch {
    // It is full.
  }
  closeSync(descriptor);
  return () => rmSync(filler);
}

const writer = path.join(import.meta.dirname, "writer.ts");

/** Then the files take no more, though the log isn't full: the other writer has filled the index that they share. */
const FAILURES_IN_A_ROW = 200;

/** Lets a writer work until it is killed; tells when the first save is confirmed. */
function startWriter(command: readonly string[], hear: (line: string) => void) {
  const [program = "", ...options] = command;
  const child = spawn(program, options, { stdio: ["ignore", "pipe", "inherit"] });
  const started = Promise.withResolvers<void>();
  const refused = Promise.withResolvers<void>();
  const lines = createInterface(child.stdout);
  let failures = 0;
  lines.on("line", (line) => {
    started.resolve();
    failures = line.startsWith("failed") ? failures + 1 : 0;
    if (line.includes("EFBIG") || failures === FAILURES_IN_A_ROW) refused.resolve();
    hear(line);
  });
  const ended = new Promise<void>((resolve) => lines.on("close", resolve));
  const diedEarly = ended.then(() => assert.ok(child.killed, "a writer ended by itself"));
  return {
    started: Promise.race([started.promise, diedEarly]),
    /** Its files have grown as far as they may. */
    appendFailed: () => Promise.race([refused.promise, diedEarly]),
    kill: () => {
      child.kill("SIGKILL");
      return diedEarly;
    },
  };
}

/** How long a writer lives at most, which is rare. */
const LIFETIME_MS = 400;

export interface Torture {
  readonly rounds: number;
  readonly seed: number;
  readonly folder: string;
  /** What runs the writers' program. */
  readonly command?: readonly string[];
  readonly hasAccidents?: boolean;
  readonly hasSmallDisk?: boolean;
  /** Kills the writers once their files take no more, instead of at a random moment. */
  readonly untilAppendFails?: boolean;
  readonly tell?: (round: number, confirmed: Confirmed) => void;
}

export async function torture({
  rounds,
  seed,
  folder,
  command = [process.execPath],
  ...options
}: Torture): Promise<Confirmed> {
  const random = createRandom(seed);
  const confirmed = new Confirmed();
  for (let round = 1; round <= rounds; round += 1) {
    const writers = ["one", "two"].map((name) =>
      startWriter([...command, writer, folder, name], (line) => confirmed.hear(line)),
    );
    // Now and then before there is anything to lose but the start itself.
    if (random(8) > 0) await Promise.all(writers.map(({ started }) => started));
    if (options.untilAppendFails) await Promise.all(writers.map(({ appendFailed }) => appendFailed()));
    else await wait(random(random(4) === 0 ? LIFETIME_MS : LIFETIME_MS / 10));
    const giveBack = options.hasSmallDisk && random(2) ? fillDisk(folder) : undefined;
    if (giveBack) await wait(random(50));
    for (const { kill } of writers) {
      await kill();
      await wait(random(10));
    }
    if (options.hasAccidents) accidents[random(accidents.length)]?.(folder, random);
    const store = new SqliteJsonlWorkbenchSessionStore(folder);
    await confirmed.check(store);
    if (giveBack) {
      giveBack();
      await confirmed.check(store);
    }
    await store.close();
    options.tell?.(round, confirmed);
  }
  return confirmed;
}

/** A small disk in memory. Nothing where the right to mount one is missing. */
async function withSmallDisk(work: (folder: string) => Promise<unknown>): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), "full-disk-"));
  const mount = spawnSync("mount", ["-t", "tmpfs", "-o", `size=${SMALL_DISK}`, "tmpfs", folder]);
  if (mount.status === 0) {
    await work(folder).finally(() => spawnSync("umount", [folder]));
  } else console.log("No full disk: mounting a small one is not allowed here.");
  rmSync(folder, { recursive: true });
}

if (import.meta.main) {
  const [rounds = "300", seed = String(Date.now() % 1_000_000)] = process.argv.slice(2);
  const folder = mkdtempSync(path.join(tmpdir(), "torture-"));
  console.log(`${rounds} rounds with seed ${seed} in ${folder}`);
  const tell: Torture["tell"] = (round, { saves, failures }) => {
    if (round % 10 === 0) console.log(`${round} rounds, ${saves} saves confirmed, ${failures} failed`);
  };
  const common = { seed: Number(seed), tell };
  await withSmallDisk((small) =>
    torture({ ...common, rounds: Math.ceil(Number(rounds) / 5), folder: small, hasSmallDisk: true }),
  );
  await torture({ ...common, rounds: Number(rounds), folder, hasAccidents: true });
  rmSync(folder, { recursive: true });
}
