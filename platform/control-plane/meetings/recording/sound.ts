import { closeSync, constants, openSync, readSync } from "node:fs";
import { mkdir, open, rm, type FileHandle } from "node:fs/promises";
import path from "node:path";
import { crc32 } from "node:zlib";
import type { ControlPlane } from "../../module.ts";

/**
 * A recording's sound: one file of samples that grows, behind two slots which alternately say how much of it
 * counts. Slot and samples are flushed together. After a crash, a slot whose last samples aren't there doesn't
 * count, and the other one does: so whatever was acknowledged is there, once and in order.
 */

const DATA_START = 4096;
const SLOT_BYTES = 48;
/** In sectors of their own, so that one is never torn with the other. */
const SLOT_OFFSETS = [0, 2048] as const;
const SAMPLE_BYTES = 2;

export interface StoredSound {
  /** -1 before the first chunk. */
  readonly lastSeq: number;
  readonly samples: number;
}

interface Slot extends StoredSound {
  readonly generation: number;
  /** Of the samples that were written last. */
  readonly tailBytes: number;
  readonly tailChecksum: number;
}

const NOTHING: Slot = { generation: 0, lastSeq: -1, samples: 0, tailBytes: 0, tailChecksum: 0 };

export interface SoundChunk {
  readonly seq: number;
  readonly content: Buffer;
}

function encodeSlot({ generation, lastSeq, samples, tailBytes, tailChecksum }: Slot): Buffer {
  const slot = Buffer.alloc(SLOT_BYTES);
  [generation, lastSeq, samples, tailBytes, tailChecksum].forEach((value, at) =>
    slot.writeDoubleLE(value, at * 8),
  );
  slot.writeUInt32LE(crc32(slot.subarray(0, 40)), 40);
  return slot;
}

function decodeSlot(slot: Buffer): Slot | undefined {
  if (slot.readUInt32LE(40) !== crc32(slot.subarray(0, 40))) return undefined;
  const [generation = 0, lastSeq = -1, samples = 0, tailBytes = 0, tailChecksum = 0] = [0, 1, 2, 3, 4].map(
    (at) => slot.readDoubleLE(at * 8),
  );
  return generation > 0 ? { generation, lastSeq, samples, tailBytes, tailChecksum } : undefined;
}

function readBytes(descriptor: number, length: number, position: number): Buffer {
  const bytes = Buffer.alloc(length);
  let read = 0;
  for (let more = 1; more > 0 && read < length; read += more)
    more = readSync(descriptor, bytes, read, length - read, position + read);
  return bytes;
}

const endOf = ({ samples }: StoredSound) => DATA_START + samples * SAMPLE_BYTES;

function readNewestSlot(descriptor: number): Slot {
  const slots = SLOT_OFFSETS.flatMap(
    (offset) => decodeSlot(readBytes(descriptor, SLOT_BYTES, offset)) ?? [],
  ).sort((one, other) => other.generation - one.generation);
  const isWhole = (slot: Slot) =>
    crc32(readBytes(descriptor, slot.tailBytes, endOf(slot) - slot.tailBytes)) === slot.tailChecksum;
  return slots.find(isWhole) ?? NOTHING;
}

interface Waiting {
  readonly chunks: readonly SoundChunk[];
  readonly receivedAt: number;
  readonly stored: PromiseWithResolvers<void>;
}

export class MeetingSound {
  readonly #file: string;
  #slot: Slot;
  #handle: Promise<FileHandle> | undefined;
  #waiting: Waiting[] = [];
  #writing: Promise<void> | undefined;
  /** When the oldest sound that is being written was received. */
  #writingSince: number | undefined;
  /** What follows the sound that waits to be written. */
  #next: StoredSound;

  constructor(file: string) {
    this.#file = file;
    this.#slot = this.#load();
    this.#next = this.#slot;
  }

  get stored(): StoredSound {
    return this.#slot;
  }

  /** With the sound that is still being written. */
  get received(): StoredSound {
    return this.#next;
  }

  /** How far storing is behind receiving. */
  get delayMs(): number {
    return this.#writingSince === undefined ? 0 : Math.round(performance.now() - this.#writingSince);
  }

  /** The chunks must follow what was received. Resolves once they are on disk for good. */
  append(chunks: readonly SoundChunk[]): Promise<void> {
    const bytes = chunks.reduce((sum, { content }) => sum + content.length, 0);
    this.#next = {
      lastSeq: chunks.at(-1)?.seq ?? this.#next.lastSeq,
      samples: this.#next.samples + bytes / SAMPLE_BYTES,
    };
    const stored = Promise.withResolvers<void>();
    this.#waiting.push({ chunks, receivedAt: performance.now(), stored });
    this.#writing ??= this.#write().finally(() => (this.#writing = this.#writingSince = undefined));
    return stored.promise;
  }

  /** Resolves once everything received so far is stored, or has failed. */
  async settled(): Promise<void> {
    await this.#writing?.catch(() => undefined);
  }

  async read(fromSample: number, samples: number): Promise<Buffer> {
    // Nobody says when a player has had enough.
    await using handle = await open(this.#file, "r");
    const length = Math.max(0, Math.min(samples, this.#slot.samples - fromSample)) * SAMPLE_BYTES;
    const bytes = Buffer.alloc(length);
    let read = 0;
    for (let more = 1; more > 0 && read < length; read += more) {
      const position = DATA_START + fromSample * SAMPLE_BYTES + read;
      more = (await handle.read(bytes, read, length - read, position)).bytesRead;
    }
    return bytes.subarray(0, read);
  }

  async close(): Promise<void> {
    await this.settled();
    const handle = await this.#handle?.catch(() => undefined);
    this.#handle = undefined;
    await handle?.close();
  }

  /** Only sound makes the file: whoever still looks for that of a deleted meeting must not bring it back. */
  #load(): Slot {
    let descriptor;
    try {
      descriptor = openSync(this.#file, "r");
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== "ENOENT") throw failure;
      return NOTHING;
    }
    try {
      return readNewestSlot(descriptor);
    } finally {
      closeSync(descriptor);
    }
  }

  #open(): Promise<FileHandle> {
    this.#handle ??= mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 }).then(() =>
      open(this.#file, constants.O_RDWR | constants.O_CREAT, 0o600),
    );
    this.#handle.catch(() => (this.#handle = undefined));
    return this.#handle;
  }

  /** Whatever waits is written and flushed together. */
  async #write(): Promise<void> {
    while (this.#waiting.length > 0) {
      const waiting = this.#waiting.splice(0);
      this.#writingSince = waiting[0]?.receivedAt;
      try {
        const chunks = waiting.flatMap((each) => each.chunks);
        const content = Buffer.concat(chunks.map((chunk) => chunk.content));
        const slot: Slot = {
          generation: this.#slot.generation + 1,
          lastSeq: chunks.at(-1)?.seq ?? this.#slot.lastSeq,
          samples: this.#slot.samples + content.length / SAMPLE_BYTES,
          tailBytes: content.length,
          tailChecksum: crc32(content),
        };
        const handle = await this.#open();
        await writeWhole(handle, content, endOf(this.#slot));
        await writeWhole(handle, encodeSlot(slot), SLOT_OFFSETS[slot.generation % 2 === 0 ? 0 : 1]);
        await handle.datasync();
        this.#slot = slot;
        for (const { stored } of waiting) stored.resolve();
      } catch (failure) {
        for (const { stored } of [...waiting, ...this.#waiting.splice(0)]) stored.reject(failure);
        // What of it has reached the disk can only be told by the disk.
        const handle = await this.#handle?.catch(() => undefined);
        this.#handle = undefined;
        await handle?.close().catch(() => undefined);
        this.#slot = this.#load();
        this.#next = this.#slot;
      }
    }
  }
}

async function writeWhole(handle: FileHandle, bytes: Buffer, position: number): Promise<void> {
  for (let written = 0; written < bytes.length;)
    written += (await handle.write(bytes, written, bytes.length - written, position + written)).bytesWritten;
}

const folder = ({ dataRoot }: ControlPlane) => path.join(dataRoot, "meetings");

/** The sounds of this control plane, by the meetings' ids. */
export class MeetingSounds {
  readonly #plane: ControlPlane;
  readonly #open = new Map<string, MeetingSound>();

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  /** Pass only the id of a stored meeting, never one from a request. */
  of(meetingId: string): MeetingSound {
    const sound =
      this.#open.get(meetingId) ?? new MeetingSound(path.join(folder(this.#plane), `${meetingId}.pcm`));
    this.#open.set(meetingId, sound);
    return sound;
  }

  async release(meetingId: string): Promise<void> {
    const sound = this.#open.get(meetingId);
    this.#open.delete(meetingId);
    await sound?.close();
  }

  async remove(meetingId: string): Promise<void> {
    await this.release(meetingId);
    await rm(path.join(folder(this.#plane), `${meetingId}.pcm`), { force: true });
  }

  async close(): Promise<void> {
    await Promise.all([...this.#open.keys()].map((id) => this.release(id)));
  }
}

export { folder as soundFolder };
