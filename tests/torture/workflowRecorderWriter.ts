/** Records as fast as it can, and tries again what failed. Tells its parent what is confirmed. */
import { setTimeout as delay } from "node:timers/promises";
import { DesktopWorkflowRecorderService } from "../../src/host/workflowRecorder/recorderService.ts";

export const WORKSPACE = "11111111-1111-4111-8111-111111111111";

export interface Confirmed {
  readonly id: string;
  chunks: number;
  frames: number;
  events: number;
  failures: number;
}

/**
 * Size and content follow from the number, so the parent can rebuild each chunk without being sent
 * it. Bytes wrap at 256, but the sizes still differ: chunk 0 has 1 byte, chunk 256 has 47,265
 * zeros.
 */
export const chunkOf = (sequence: number) => new Uint8Array(1 + ((sequence * 7919) % 90_000)).fill(sequence);
export const frameOf = (sequence: number) => new Uint8Array(1 + ((sequence * 6007) % 40_000)).fill(sequence);
export const textOf = (sequence: number) => `Event ${sequence} ${"x".repeat((sequence * 997) % 3000)}`;

if (import.meta.main) {
  const recorder = new DesktopWorkflowRecorderService(process.argv[2] ?? "", {
    // Reports plenty of space whatever the disk holds, so a full disk shows up as failed writes.
    availableBytes: async () => 2n ** 40n,
  });
  const { id } = await recorder.start(WORKSPACE, {
    title: "Torture",
    objective: "",
    microphoneEnabled: false,
    speechRecognitionEnabled: false,
  });
  const confirmed: Confirmed = { id, chunks: 0, frames: 0, events: 0, failures: 0 };
  // The parent waits for this first message, which gives it the id before anything is stored.
  process.send?.(confirmed);

  const repeat = async (
    what: "chunks" | "frames" | "events",
    limit: number,
    store: (count: number) => Promise<unknown>,
  ) => {
    while (confirmed[what] < limit) {
      try {
        await store(confirmed[what]);
        // Counted only after `store` has resolved. A failure leaves the count as it is, so the
        // same item is tried again.
        confirmed[what] += 1;
      } catch {
        confirmed.failures += 1;
        await delay(5);
      }
      process.send?.(confirmed);
    }
  };
  // Three loops write to one recording at the same time. Chunks are numbered from 0, frames and
  // events from 1.
  await Promise.all([
    repeat("chunks", 1000, (count) => recorder.appendChunk(WORKSPACE, id, count, chunkOf(count))),
    repeat("frames", 200, (count) => recorder.appendFrame(WORKSPACE, id, count + 1, 0, frameOf(count + 1))),
    repeat("events", 2000, (count) =>
      recorder.appendEvent(WORKSPACE, id, { timestampMs: count, kind: "marker", text: textOf(count + 1) }),
    ),
  ]);
}
