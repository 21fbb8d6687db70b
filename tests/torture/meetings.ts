/**
 * `npm run node -- tests/torture/meetings.ts [RECORDINGS] [SEED]`: the connection is cut after every kind of
 * message, the recording computer and the control plane are killed, and disks are full for a while. Every
 * saved sample must then be on the server once, in order.
 */
import assert from "node:assert/strict";
import { spawn, spawnSync, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempDisposableSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Readable } from "node:stream";
import { createInterface } from "node:readline/promises";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { createControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { countedSamples } from "../../src/host/meetings/testing/desktop.ts";
import { createRandom } from "../../src/host/testing/random.ts";

const SERVER = path.resolve(import.meta.dirname, "../../platform/control-plane/main.ts");
const RECORDER = path.resolve(import.meta.dirname, "meetingRecorder.ts");
const AT_ONCE = 8;
/**
 * Size of the mounted disk and also of the file that fills it; the two must stay equal for the
 * disk to become full.
 */
const SMALL_DISK_MEGABYTES = 160;
/**
 * Each recording takes one of these by its index, modulo 12: recording 13 is cut after `read`.
 * Fewer than 12 recordings leave some kinds untried.
 */
const CUTS =
  "create read connect resume pause finish live-ticket start ready audio_chunk audio_batch ack".split(" ");

const [recordings = 100, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
// Printed so that a failing run can be started again with the same random choices; the timing of
// the processes still differs.
console.log(`${recordings} recordings, seed ${seed}`);
const { below } = createRandom(seed);

let server: ChildProcess | undefined;
const recorders = new Set<ChildProcess>();

using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"));
/** Also when an assertion fails. */
using ending = new DisposableStack();
// `ending` is declared after `folder` and so is disposed first: the processes are dead before
// their folder is removed. Within the stack the last entry goes first, so a mounted disk is
// detached before this kill.
ending.defer(() => {
  for (const each of [server, ...recorders]) each?.kill("SIGKILL");
});
const dataRoot = path.join(folder.path, "server");
/**
 * Runs in this process just to make the account and the workspace. Port 0 picks a free port, which
 * `baseUrl` keeps for all later servers, because the recorders know only that address.
 */
const first = createControlPlane({ dataRoot });
await first.listen(0);
const baseUrl = first.baseUrl();
const { actorId, accessToken } = openLoginSession(first, createAccount(first, "ada@example.com").id);
const client = createControlPlaneClient({ baseUrl, surface: "test" });
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
// Must be closed before `serve` starts another process on the same port and data.
await first.close();

/**
 * Ends the loops that kill the server and fill the disk, and stops `serve` from starting a
 * successor.
 */
let isOver = false;
let kills = 0;
let startedAt = 0;
/**
 * Is never resolved, only rejected, so in the race at the end it can't win unless the control
 * plane gives up.
 */
const failure = Promise.withResolvers<never>();

/** Whatever kills it, the next one follows: without a control plane no recording would ever end. */
function serve(): void {
  startedAt = Date.now();
  const port = new URL(baseUrl).port;
  const started = spawn(process.execPath, [SERVER, "--data", dataRoot, "--port", port], {
    stdio: ["pipe", "ignore", "pipe"],
  });
  let complaint = "";
  // Only the last 4000 characters are kept, enough to explain an exit.
  started.stderr.on("data", (text: Buffer) => (complaint = (complaint + text.toString()).slice(-4000)));
  started.once("exit", (code) => {
    if (isOver) return;
    // A code of null means that a signal ended the process, and a new one starts after up to half
    // a second. A number means that it left by itself, which fails the whole test. `isOver` is
    // asked again when the timer fires, as the test may have ended meanwhile.
    if (code !== null) failure.reject(new Error(`The control plane has given up: ${complaint}`));
    else setTimeout(() => isOver || serve(), below(500));
  });
  server = started;
}

async function stop(signal: NodeJS.Signals): Promise<void> {
  // For a process that has already exited, no further `exit` event would come and the wait below
  // would never end.
  if (!server || server.exitCode !== null || server.signalCode !== null) return;
  const end = once(server, "exit");
  server.kill(signal);
  await end;
}

async function isServing(): Promise<void> {
  // Any response counts, whatever its status; only a refused or broken connection means that the
  // server isn't up yet.
  const answers = () =>
    fetch(baseUrl).then(
      () => true,
      () => false,
    );
  while (!isOver && !(await answers())) await delay(50);
}

async function killServer(): Promise<void> {
  while (!isOver) {
    await isServing();
    // On a busy machine all takes longer, and recordings that never get anything through never end.
    await delay(Math.max(500 + below(4000), Date.now() - startedAt));
    if (isOver) return;
    await stop("SIGKILL");
    kills += 1;
  }
}

/** A small disk for the sounds, which is full now and then. Only the superuser can make one. */
function mountSmallDisk(): string | undefined {
  const sounds = path.join(dataRoot, "meetings");
  mkdirSync(sounds, { recursive: true });
  const { status } = spawnSync("mount", [
    "-t",
    "tmpfs",
    "-o",
    `size=${SMALL_DISK_MEGABYTES}m`,
    "tmpfs",
    sounds,
  ]);
  if (status !== 0) return undefined;
  ending.defer(() => void spawnSync("umount", ["-l", sounds]));
  return sounds;
}

async function fillDisk(sounds: string): Promise<void> {
  const filling = path.join(sounds, "filling");
  while (!isOver) {
    await delay(2000 + below(2000));
    // The file is as large as the disk, so it takes all the space that is left. When the write
    // fails, the part already written stays and keeps the disk full until `rm`.
    await writeFile(filling, Buffer.alloc(SMALL_DISK_MEGABYTES * 1024 * 1024)).catch(() => undefined);
    await delay(below(1500));
    await rm(filling, { force: true });
  }
}

interface Progress {
  meetingId: string;
  samples: number;
  finished: boolean;
}

async function follow(output: Readable, progress: Progress): Promise<void> {
  // The recorder's lines have no labels: the ID is recognised by its hyphens, and all but the last
  // word are numbers. The maximum is kept, so a restarted recorder that reports an earlier
  // position doesn't set progress back.
  for await (const line of createInterface({ input: output })) {
    if (line === "finished") progress.finished = true;
    else if (line.includes("-")) progress.meetingId = line;
    else progress.samples = Math.max(progress.samples, Number(line));
  }
}

/**
 * Starts recorders on the same folder, one after the other, until one reports that it has
 * finished, then compares the sound on the server with what was sent.
 */
async function record(index: number): Promise<void> {
  // From 81,920 to 573,439 samples, mostly not a multiple of 8192, so the last piece is usually a
  // short one.
  const samples = 8192 * (10 + below(60)) + below(8192);
  const progress: Progress = { meetingId: "", samples: 0, finished: false };
  const recording = {
    baseUrl,
    scope: { tenantId, workspaceId, actorId, accessToken },
    // Each is a computer of its own.
    folder: path.join(folder.path, `desktop-${index}`),
    samples,
    cutAfter: CUTS[index % CUTS.length],
  };
  let computerKills = below(3);
  for (let start = 0; !progress.finished; start += 1) {
    // Each start draws other numbers, and the step of 100 keeps recordings apart, as there are at
    // most 30 starts: with seed 1000, recording 2 at its fourth start gets 1203.
    const given = JSON.stringify({ ...recording, seed: seed + index * 100 + start });
    const recorder = spawn(process.execPath, [RECORDER, given], { stdio: ["ignore", "pipe", "pipe"] });
    recorders.add(recorder);
    recorder.once("exit", () => recorders.delete(recorder));
    let complaint = "";
    recorder.stderr.on("data", (text: Buffer) => (complaint += text.toString()));
    const followed = follow(recorder.stdout, progress);
    const end = once(recorder, "exit");
    if (computerKills > 0) {
      // The recorder may finish before the delay is over; the kill then does nothing.
      await Promise.race([end, delay(300 + below(1500))]);
      computerKills -= 1;
      recorder.kill("SIGKILL");
    }
    const [code] = (await end) as [number | null];
    // Lines may still be in the pipe after the exit. Without this wait, `finished` could be missed
    // and a needless recorder started.
    await followed;
    assert(start < 30, `Recording ${index} (${recording.cutAfter}) doesn't come to an end: ${complaint}`);
    // A kill gives the code null. A recorder that gave up over the connection is simply started
    // again; any other failure ends the test.
    if (code !== 0 && code !== null && !/MEETING_(?:STREAM|HTTP)|fetch failed/.test(complaint))
      throw new Error(`Recording ${index} (${recording.cutAfter}) failed: ${complaint}`);
  }
  const { meetingId } = progress;
  for (;;) {
    // The control plane may be killed during the request, so a broken connection is tried again. A
    // failed assertion, including a status other than 200, is final.
    try {
      const url = `${baseUrl}/v2/tenants/${tenantId}/workspaces/${workspaceId}/meetings/${meetingId}/audio`;
      const response = await fetch(url, { headers: { Authorization: `Bearer ${accessToken}` } });
      assert.equal(response.status, 200);
      // The first 44 bytes are left out. What remains has two bytes for each sample: 100,000
      // samples must give 200,000 bytes.
      const sound = Buffer.from(await response.arrayBuffer()).subarray(44);
      assert.equal(progress.samples, samples);
      assert.equal(sound.length, samples * 2, `Recording ${index} (${recording.cutAfter})`);
      assert(
        sound.equals(countedSamples(0, samples)),
        `Recording ${index} (${recording.cutAfter}) is out of order.`,
      );
      return;
    } catch (failure) {
      if (failure instanceof assert.AssertionError) throw failure;
      await delay(100);
    }
  }
}

const smallDisk = mountSmallDisk();
serve();
if (!smallDisk) console.log("The server's disk is never full: that needs the right to mount one.");
const killing = Promise.all([killServer(), smallDisk && fillDisk(smallDisk)]);
let next = 0;
const recording = Array.from({ length: AT_ONCE }, async () => {
  // The workers share `next`. Nothing is awaited between the comparison and the increment, so no
  // index is taken twice.
  while (next < recordings) await record(next++);
});
await Promise.race([Promise.all(recording), failure.promise]);
// Must be set before the waits below: the loops in `killing` end only by it, and the server would
// otherwise be followed by another after its last signal.
isOver = true;
await killing;
await stop("SIGTERM");
console.log(`Every sample is there once, in order; the control plane was killed ${kills} times.`);
