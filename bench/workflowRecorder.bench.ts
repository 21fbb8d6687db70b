/**
 * The workflow recorder: what storing a second of video and an event costs, at the start and near the limits,
 * what stopping the longest recording costs, and how much memory storing it takes.
 */
import { mkdtempDisposableSync } from "node:fs";
import { appendFile, copyFile, readFile, rename, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { sha256 } from "../src/host/files/digests.ts";
import { DesktopWorkflowRecorderService } from "../src/host/workflowRecorder/recorderService.ts";
import { median, report } from "./report.ts";

const ROUNDS = 150;
const FRAMES = 200;
const EVENTS = 2000;
const SECOND_BYTES = 120_000;
/**
 * 262,144,000 bytes divided by 120,000 and rounded down gives 2184 chunks, which keeps the video
 * just below 250 MiB.
 */
const CHUNKS = Math.floor((250 * 1024 * 1024) / SECOND_BYTES);
const STOPS = 5;

using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-bench-"));
const root = path.join(folder.path, "recordings");
/**
 * Reports 1 TiB as free, so that the result doesn't depend on the space on the machine's disk.
 */
const recorder = new DesktopWorkflowRecorderService(root, { availableBytes: async () => 2n ** 40n });
const workspace = crypto.randomUUID();
const task = {
  title: "Report",
  objective: "Send the weekly report",
  microphoneEnabled: true,
  speechRecognitionEnabled: true,
};
const event = {
  timestampMs: 61_000,
  kind: "action",
  text: "Clicked “Send” in Mail",
  action: "click",
  source: "desktop",
  button: "left",
  x: 300,
  y: 200,
  semanticTarget: {
    provider: "windows-uia",
    role: "Button",
    name: "Send",
    application: "Mail",
    windowTitle: "Weekly report",
  },
} as const;

async function timed(act: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await act();
  return performance.now() - start;
}

/** In turns with the bare writes of the same bytes, so that both meet the same machine. */
async function compare(
  what: string,
  id: string,
  content: Uint8Array | string,
  store: () => Promise<unknown>,
) {
  // A file of its own for each comparison, so that the bare appends start from nothing.
  const bare = path.join(folder.path, crypto.randomUUID());
  const [ours, yardstick]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    ours.push(await timed(store));
    // Read outside the timed part. The yardstick rewrites the session's record at its present
    // size, so it grows along with the recording.
    const record = await readFile(path.join(root, id, "session.json"));
    yardstick.push(
      await timed(async () => {
        // The least that storing durably by replacement takes here: append the content, write the
        // record beside the old one and rename it into place.
        await appendFile(bare, content);
        await writeFile(`${bare}.tmp`, record);
        await rename(`${bare}.tmp`, `${bare}.json`);
      }),
    );
  }
  report(`storing ${what}`, median(ours), "ms", 2 * median(yardstick));
}

/**
 * Numbers the chunks on from the given count. Comparing the video first uses up 150 numbers, and
 * the events then go to the same recording.
 */
async function compareBoth(when: string, id: string, chunkCount: number) {
  let sequence = chunkCount;
  // Only a copy of this array is handed to the recorder, so that no call gets a buffer that an
  // earlier one was given.
  const chunk = new Uint8Array(SECOND_BYTES).fill(7);
  await compare(`a second of video ${when}`, id, chunk, () =>
    recorder.appendChunk(workspace, id, sequence++, chunk.slice()),
  );
  const line = `${JSON.stringify({ sequence: 1, ...event })}\n`;
  await compare(`an event ${when}`, id, line, () => recorder.appendEvent(workspace, id, event));
}

const { id: short } = await recorder.start(workspace, task);
await compareBoth("at the start", short, 0);

const { id: full } = await recorder.start(workspace, task);
const picture = new Uint8Array(50_000).fill(7);
// Frames are numbered from 1 here, whereas chunks start at 0.
for (let frame = 1; frame <= FRAMES; frame += 1)
  await recorder.appendFrame(workspace, full, frame, 0, picture);
// Stores 1850 events beforehand, so that the 150 measured ones end at 2000 rather than going
// beyond it.
for (let count = 0; count < EVENTS - ROUNDS; count += 1) await recorder.appendEvent(workspace, full, event);
await compareBoth(`with ${FRAMES} frames and ${EVENTS} events`, full, 0);

const { id: long } = await recorder.start(workspace, task);
/**
 * Taken after the recordings above, so that what they left in memory isn't charged to this one.
 */
const before = process.memoryUsage.rss();
let peak = before;
for (let sequence = 0; sequence < CHUNKS; sequence += 1) {
  // A new array for each second, as from a real recording. Values above 255 wrap around, which
  // does no harm to the measurement.
  await recorder.appendChunk(workspace, long, sequence, new Uint8Array(SECOND_BYTES).fill(sequence));
  peak = Math.max(peak, process.memoryUsage.rss());
}
report("memory for storing 250 MiB", (peak - before) / 1e6, "MB", 50);

const video = path.join(root, long, "recording.webm");
const record = path.join(root, long, "session.json");
const unstopped = path.join(folder.path, "unstopped.json");
// Keeps the record as it was before the first stop. Copying it back in each round lets the same
// long video be stopped again without storing it anew.
await copyFile(record, unstopped);
const [stops, digests]: [number[], number[]] = [[], []];
for (let round = 0; round < STOPS; round += 1) {
  await copyFile(unstopped, record);
  // Hashing the whole video is the yardstick, measured right before each stop. The stop is
  // compared with 1.2 times its median.
  digests.push(await timed(() => sha256(video)));
  stops.push(await timed(() => recorder.stop(workspace, long, 1000, "Then I send it.")));
}
report("stopping a recording of 250 MiB", median(stops), "ms", 1.2 * median(digests));
