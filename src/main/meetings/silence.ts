import { createHash } from "node:crypto";
import { MAX_CHUNK_BYTES, type MeetingAudioChunk } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import type { MeetingCaptureRecord } from "@corvane/client-sdk/meetings/records.ts";

const SAMPLE_BYTES = 2;
const MAX_CHUNK_SAMPLES = MAX_CHUNK_BYTES / SAMPLE_BYTES;

/** What is sent in the place of a lost chunk. */
export function silentChunk({ seq, sampleStart, bytes }: MeetingAudioChunk): MeetingAudioChunk {
  const silence = Buffer.alloc(bytes);
  const sha256 = createHash("sha256").update(silence).digest("hex");
  return { seq, sampleStart, bytes, audio: silence.toString("base64"), sha256 };
}

/**
 * The saved chunks with headers for the lost ones among them, as the server takes only consecutive numbers and
 * samples. How long a lost one was follows from where the next begins.
 */
export function fillGaps(
  saved: readonly MeetingAudioChunk[],
  { lastCommittedSeq, samples }: Pick<MeetingCaptureRecord, "lastCommittedSeq" | "samples">,
): MeetingAudioChunk[] {
  const filled: MeetingAudioChunk[] = [];
  let seq = lastCommittedSeq + 1;
  let sampleStart = samples;
  const add = (chunk: Pick<MeetingAudioChunk, "bytes" | "sha256">) => {
    filled.push({ seq, sampleStart, audio: "", bytes: chunk.bytes, sha256: chunk.sha256 });
    seq += 1;
    sampleStart += chunk.bytes / SAMPLE_BYTES;
  };
  const addSilence = (length: number) =>
    add({ bytes: Math.min(Math.max(length, 1), MAX_CHUNK_SAMPLES) * SAMPLE_BYTES, sha256: "" });
  for (const chunk of saved) {
    if (chunk.bytes === 0) continue;
    if (chunk.seq <= lastCommittedSeq) {
      filled.push(chunk);
      continue;
    }
    // Each lost one has at least a sample.
    while (seq < chunk.seq) addSilence(chunk.sampleStart - sampleStart - (chunk.seq - seq - 1));
    add(chunk);
  }
  const last = saved.at(-1)?.seq ?? -1;
  while (seq <= last) addSilence(MAX_CHUNK_SAMPLES);
  return filled;
}
