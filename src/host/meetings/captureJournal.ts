import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm, unlink, writeFile } from "node:fs/promises";
import path from "node:path";
import type { MeetingAudioChunk } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count } from "@corvane/client-sdk/validation/schemas.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import {
  CAPTURE_CONTROLS,
  type CaptureJournal,
  type MeetingCaptureCheckpoint,
} from "../../main/meetings/journalPort.ts";
import { createFileAtomically, replaceFile } from "../files/atomicWrite.ts";
import { hasCode } from "../files/durable.ts";

const OWNER_FILE = "capture-owner.json";
const SESSION_FILE = "session.json";
const FINISH_FILE = "finish.json";
/** More files at once would only queue up behind each other. */
const READS_AT_ONCE = 32;

const OWNER_KEY = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
const ID = /^[0-9a-fA-F-]{36}$/;

const checkpointSchema = z.lazy(() =>
  z.object({
    id: z.string().check(z.regex(ID)),
    epoch: count,
    pending: z.optional(
      z.object({
        action: z.enum(CAPTURE_CONTROLS),
        lastSeq: z.int().check(z.gte(-1)),
        key: z.string().check(z.regex(ID)),
      }),
    ),
  }),
);

async function unlessMissing<Value>(read: Promise<Value>): Promise<Value | undefined> {
  try {
    return await read;
  } catch (failure) {
    if (hasCode(failure, "ENOENT")) return undefined;
    throw failure;
  }
}

/** Keeps a recording's sound on disk until the server has it, and what is needed to go on after a crash. */
export class MeetingCaptureJournal implements CaptureJournal {
  readonly #directory: string;
  #made: Promise<unknown> | undefined;

  constructor(directory: string) {
    this.#directory = directory;
  }

  async ownerKey(): Promise<string> {
    const file = this.#file(OWNER_FILE);
    let content = await unlessMissing(readFile(file, "utf8"));
    if (content === undefined) {
      // Another start may be quicker: its key counts.
      await createFileAtomically(file, JSON.stringify({ key: randomUUID() }));
      content = await readFile(file, "utf8");
    }
    const key = valueAt(JSON.parse(content), "key");
    if (typeof key !== "string" || !OWNER_KEY.test(key)) throw new Error("MEETING_ACCESS_DENIED");
    return key;
  }

  async checkpoint(): Promise<MeetingCaptureCheckpoint | undefined> {
    const content = await unlessMissing(readFile(this.#file(SESSION_FILE), "utf8"));
    return content === undefined
      ? undefined
      : parse(checkpointSchema, JSON.parse(content), "MEETING_PROTOCOL_INVALID");
  }

  save({ id, epoch, pending }: MeetingCaptureCheckpoint): Promise<void> {
    return this.#write(SESSION_FILE, { id, epoch, ...(pending && { pending }) });
  }

  append(meetingId: string, chunk: MeetingAudioChunk): Promise<void> {
    return this.#write(`${meetingId}.${chunk.seq}.json`, chunk);
  }

  async chunk(meetingId: string, seq: number): Promise<MeetingAudioChunk> {
    return JSON.parse(await readFile(this.#file(`${meetingId}.${seq}.json`), "utf8")) as MeetingAudioChunk;
  }

  async chunks(meetingId: string, headersOnly: boolean): Promise<MeetingAudioChunk[]> {
    const numbers = (await this.#names())
      .filter((name) => name.startsWith(`${meetingId}.`))
      .flatMap((name) => /^(\d+)\.json$/.exec(name.slice(meetingId.length + 1))?.[1] ?? [])
      .map(Number)
      .sort((one, other) => one - other);
    const chunks: MeetingAudioChunk[] = [];
    for (let from = 0; from < numbers.length; from += READS_AT_ONCE) {
      const next = numbers.slice(from, from + READS_AT_ONCE);
      // A capture that was just given up may still hear that the server has one.
      const read = await Promise.all(next.map((seq) => unlessMissing(this.chunk(meetingId, seq))));
      for (const chunk of read) if (chunk) chunks.push(headersOnly ? { ...chunk, audio: "" } : chunk);
    }
    return chunks;
  }

  async acknowledge(meetingId: string, seq: number): Promise<void> {
    // `rm` would first look at each file, and that synchronously.
    await unlessMissing(unlink(this.#file(`${meetingId}.${seq}.json`)));
  }

  markFinishing(meetingId: string): Promise<void> {
    return this.#write(FINISH_FILE, { id: meetingId });
  }

  async finishing(meetingId: string): Promise<boolean> {
    const content = await unlessMissing(readFile(this.#file(FINISH_FILE), "utf8"));
    return content !== undefined && valueAt(JSON.parse(content), "id") === meetingId;
  }

  async clear(meetingId: string): Promise<void> {
    for (const name of await this.#names()) {
      const isChunk =
        name.startsWith(`${meetingId}.`) && /^\d+\.json(?:\.tmp)?$/.test(name.slice(meetingId.length + 1));
      if (isChunk) await rm(this.#file(name), { force: true });
    }
    await this.setAside();
  }

  /** The session last: until then the next start clears what is left. */
  async setAside(): Promise<void> {
    for (const name of [FINISH_FILE, SESSION_FILE]) {
      await rm(this.#file(`${name}.tmp`), { force: true });
      await rm(this.#file(name), { force: true });
    }
  }

  #file(name: string): string {
    return path.join(this.#directory, name);
  }

  async #names(): Promise<string[]> {
    return (await unlessMissing(readdir(this.#directory))) ?? [];
  }

  /** Several times a second while somebody speaks, so it does no more than it must. */
  async #write(name: string, content: object): Promise<void> {
    const file = this.#file(name);
    const temporary = `${file}.tmp`;
    this.#made ??= mkdir(this.#directory, { recursive: true, mode: 0o700 });
    await this.#made.catch((failure: unknown) => {
      this.#made = undefined;
      throw failure;
    });
    try {
      await writeFile(temporary, JSON.stringify(content), { mode: 0o600, flush: true });
      await replaceFile(temporary, file);
    } catch (failure) {
      // On a full disk the next attempt needs the space.
      await rm(temporary, { force: true }).catch(() => undefined);
      if (hasCode(failure, "ENOENT")) this.#made = undefined;
      throw failure;
    }
  }
}
