import type { MeetingAudioChunk } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import type { CaptureJournal } from "./journalPort.ts";
import type { MeetingLiveStream } from "./liveStream.ts";
import { silentChunk } from "./silence.ts";

const SLOW_ACKNOWLEDGEMENT_MS = 1000;
/** How far the server may be behind with storing before less, or more, is sent at once. */
const BUSY_MS = 512;
const IDLE_MS = 256;

interface FrameUnderWay {
  readonly chunks: readonly MeetingAudioChunk[];
  readonly sentAt: number;
  readonly acknowledged: Promise<number>;
}

/** Written to the diagnostics log. */
export interface SlowAcknowledgement {
  readonly meetingId: string;
  readonly seq: number;
  readonly parts: number;
  readonly elapsedMs: number;
  readonly serverQueueMs: number;
}

/** What is saved and not yet acknowledged. It holds headers only: the sound is read from the journal when it is sent. */
export class MeetingUploadQueue {
  readonly #journal: CaptureJournal;
  readonly #stream: MeetingLiveStream;
  readonly #reportSlow: (event: SlowAcknowledgement) => void;
  #chunks: MeetingAudioChunk[] = [];
  #saved = Promise.withResolvers<void>();
  bytes = 0;

  constructor(
    journal: CaptureJournal,
    stream: MeetingLiveStream,
    reportSlow: (event: SlowAcknowledgement) => void,
  ) {
    this.#journal = journal;
    this.#stream = stream;
    this.#reportSlow = reportSlow;
  }

  get length(): number {
    return this.#chunks.length;
  }

  restore(headers: readonly MeetingAudioChunk[]): void {
    this.#chunks = [...headers];
    this.bytes = headers.reduce((sum, { bytes }) => sum + bytes, 0);
  }

  add(chunk: MeetingAudioChunk): void {
    this.#chunks.push({ ...chunk, audio: "" });
    this.bytes += chunk.bytes;
    this.#saved.resolve();
    this.#saved = Promise.withResolvers();
  }

  /** Sends everything, also what is saved meanwhile. Acknowledgements count in the order of sending. */
  async drain(meetingId: string): Promise<void> {
    const stream = this.#stream;
    const underWay: FrameUnderWay[] = [];
    let sent = 0;
    try {
      while (this.#chunks.length > 0) {
        while (underWay.length < stream.window && sent < this.#chunks.length) {
          const frame = await this.#send(meetingId, sent);
          underWay.push(frame);
          sent += frame.chunks.length;
        }
        const [oldest] = underWay as [FrameUnderWay];
        const serverQueueMs = await (underWay.length < stream.window
          ? Promise.race([oldest.acknowledged, this.#saved.promise])
          : oldest.acknowledged);
        // Another chunk was saved, and there is room for it.
        if (serverQueueMs === undefined) continue;
        if (serverQueueMs >= BUSY_MS) stream.window = 1;
        else if (serverQueueMs < IDLE_MS) stream.window = Math.min(stream.window + 1, stream.maxWindow);
        await this.#drop(meetingId, oldest, serverQueueMs);
        underWay.shift();
        sent -= oldest.chunks.length;
      }
    } catch (failure) {
      stream.fail(failure);
      throw failure;
    }
  }

  async #send(meetingId: string, from: number): Promise<FrameUnderWay> {
    const headers = this.#chunks.slice(from, from + this.#stream.batchParts);
    const parts = await Promise.all(headers.map((header) => this.#read(meetingId, header)));
    const [only] = parts;
    const seq = parts.at(-1)?.seq;
    const acknowledged =
      parts.length === 1 && only
        ? this.#stream.send("audio_chunk", "ack", only, seq)
        : this.#stream.send("audio_batch", "ack", { parts }, seq);
    // It may fail while an older one is being awaited.
    acknowledged.catch(() => undefined);
    return { chunks: headers, sentAt: performance.now(), acknowledged };
  }

  /** One damaged file must not hold back all that follows. */
  async #read(meetingId: string, header: MeetingAudioChunk): Promise<MeetingAudioChunk> {
    const saved = await this.#journal.chunk(meetingId, header.seq);
    return saved?.bytes === header.bytes
      ? { ...saved, sampleStart: header.sampleStart }
      : silentChunk(header);
  }

  async #drop(meetingId: string, { chunks, sentAt }: FrameUnderWay, serverQueueMs: number): Promise<void> {
    const elapsedMs = Math.round(performance.now() - sentAt);
    if (elapsedMs >= SLOW_ACKNOWLEDGEMENT_MS) {
      const seq = chunks.at(-1)?.seq ?? 0;
      this.#reportSlow({ meetingId, seq, parts: chunks.length, elapsedMs, serverQueueMs });
    }
    await Promise.all(chunks.map(({ seq }) => this.#journal.acknowledge(meetingId, seq)));
    this.#chunks.splice(0, chunks.length);
    for (const { bytes } of chunks) this.bytes -= bytes;
  }
}
