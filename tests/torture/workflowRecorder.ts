/**
 * `npm run node -- tests/torture/workflowRecorder.ts [RECORDINGS] [SEED]`: the recording process is killed at
 * any moment, and its disk is full for a while. What was confirmed must be there, each thing once and in
 * order, and every recording can be analysed.
 */
import assert from "node:assert/strict";
import { fork, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposableSync } from "node:fs";
import { readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { DesktopWorkflowRecorderService } from "../../src/host/workflowRecorder/recorderService.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { chunkOf, frameOf, textOf, WORKSPACE, type Confirmed } from "./workflowRecorderWriter.ts";

const WRITER = path.join(import.meta.dirname, "workflowRecorderWriter.ts");
const DISK_MEGABYTES = 96;

const [recordings = 50, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${recordings} recordings, seed ${seed}`);
const { below } = createRandom(seed);

using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"));
// Declared after `folder` and therefore disposed before it: the disk is unmounted first, then its
// directory is removed.
using ending = new DisposableStack();
const size = `size=${DISK_MEGABYTES}m`;
const isMounted = spawnSync("mount", ["-t", "tmpfs", "-o", size, "tmpfs", folder.path]).status === 0;
if (isMounted) ending.defer(() => void spawnSync("umount", ["-l", folder.path]));
else console.log("The disk is never full: that needs the right to mount one.");

const root = path.join(folder.path, "recordings");
const totals = { full: 0, failures: 0, chunks: 0, frames: 0, events: 0 };

async function fillDisk(): Promise<void> {
  const filling = path.join(folder.path, "filling");
  // The buffer is as large as the whole disk, so it can't fit beside the recordings. The failure
  // is expected, and what was written until then keeps the disk full until `rm`.
  await writeFile(filling, Buffer.alloc(DISK_MEGABYTES * 1024 * 1024)).catch(() => undefined);
  await delay(below(300));
  await rm(filling, { force: true });
  totals.full += 1;
}

for (let index = 0; index < recordings; index += 1) {
  const writer = fork(WRITER, [root]);
  // Also stops the writer when an assertion below throws. A second kill of an ended process does
  // nothing.
  using _writer = { [Symbol.dispose]: () => void writer.kill("SIGKILL") };
  let confirmed: Confirmed | undefined;
  // Each message is a copy of all counters, so the last one to arrive is what the checks compare
  // with.
  writer.on("message", (message: Confirmed) => (confirmed = message));
  await once(writer, "message");
  await delay(below(400));
  if (isMounted && index % 2 === 0) {
    await fillDisk();
    await delay(below(400));
  }
  writer.kill("SIGKILL");
  // The recordings are opened here only after the writer has ended, so the two never work on them
  // together.
  await once(writer, "close");
  assert(confirmed);

  const recorder = new DesktopWorkflowRecorderService(root);
  const [recording] = await recorder.list(WORKSPACE);
  assert.equal(recording?.id, confirmed.id);
  assert.equal(recording.state, "failed");
  const { events, files } = await recorder.prepareAnalysis(WORKSPACE, recording.id, true);
  // More than was confirmed may be there: the kill can fall between a finished write and its
  // message.
  assert(recording.chunkCount >= confirmed.chunks);
  assert(recording.frameCount >= confirmed.frames);
  // One event may already be stored while `eventCount` doesn't include it yet.
  assert(events.length >= confirmed.events && events.length <= recording.eventCount + 1);
  events.forEach((event, at) => assert.deepEqual([event.sequence, event.text], [at + 1, textOf(at + 1)]));
  const chunks = Array.from({ length: recording.chunkCount }, (_, sequence) => chunkOf(sequence));
  // A missing video counts as an empty one, which passes only if `chunkCount` is 0.
  const video = await readFile(path.join(root, recording.id, "recording.webm")).catch(() => Buffer.alloc(0));
  assert(video.equals(Buffer.concat(chunks)));
  // The first file is skipped. In the others, the first digits of the name give the frame's
  // number, from which its bytes are made again.
  for (const { name, bytes } of files.slice(1))
    assert.deepEqual(Buffer.from(bytes), Buffer.from(frameOf(Number(/\d+/.exec(name)?.[0]))));
  // The next round takes the first recording of the list, so this one must be gone by then.
  await recorder.discard(WORKSPACE, recording.id);
  totals.failures += confirmed.failures;
  totals.chunks += recording.chunkCount;
  totals.frames += recording.frameCount;
  totals.events += events.length;
}
console.log(`All kept: ${JSON.stringify(totals)}`);
