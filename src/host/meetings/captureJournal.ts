import { hash, randomUUID } from "node:crypto";
import { copyFile, mkdir, readdir, readFile, rm, stat, unlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { audioChunkSchema, type MeetingAudioChunk } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { count } from "@corvane/client-sdk/validation/schemas.ts";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import {
  CAPTURE_CONTROLS,
  type CaptureJournal,
  type MeetingCaptureCheckpoint,
} from "../../main/meetings/journalPort.ts";
import { createFileAtomically } from "../files/atomicWrite.ts";
import { hasCode } from "../files/durable.ts";

const OWNER_FILE = "capture-owner.json";
const SESSION_FILE = "session.json";
const FINISH_FILE = "finish.json";
/** More files at once would only queue up behind each other. */
const READS_AT_ONCE = 32;

const OWNER_KEY = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
const ID = /^[0-9a-fA-F-]{36}$/;
const ID_LENGTH = 36;
const DAMAGED = ".damaged";
/** After the meeting's id. Damaged ones count: the server wants something for each number. */
const CHUNK_NAME = /^(\d+)\.json(?:\.damaged)?$/;

const checkpointSchema = z.lazy(() =>
  z.object({
    id: z.string().check(z.regex(ID)),
    epoch: z.optional(count),
    pending: z.optional(
      z.object({
        action: z.enum(CAPTURE_CONTROLS),
        lastSeq: z.int().check(z.gte(-1)),
        key: z.string().check(z.regex(ID)),
      }),
    ),
  }),
);

/** The id that a file names, when it can be one. */
function idOf(value: unknown): string | undefined {
  const id = valueAt(value, "id");
  return isString(id) && ID.test(id) ? id : undefined;
}

function isWhole({ audio, bytes, sha256 }: MeetingAudioChunk): boolean {
  const sound = Buffer.from(audio, "base64");
  return sound.length === bytes && hash("sha256", sound) === sha256;
}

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
    const content = await this.#read(SESSION_FILE);
    if (content === undefined) return undefined;
    const value = parseJson(content);
    const checkpoint = tryParse(checkpointSchema, value);
    if (checkpoint) return checkpoint;
    const id = idOf(value) ?? (await this.#newestMeeting());
    if (id === undefined) await unlessMissing(this.#moveDamaged(SESSION_FILE));
    else await this.#replaceDamaged(SESSION_FILE, { id });
    return id === undefined ? undefined : { id };
  }

  save({ id, epoch, pending }: MeetingCaptureCheckpoint): Promise<void> {
    return this.#write(SESSION_FILE, {
      id,
      ...(epoch !== undefined && { epoch }),
      ...(pending && { pending }),
    });
  }

  append(meetingId: string, chunk: MeetingAudioChunk): Promise<void> {
    return this.#write(`${meetingId}.${chunk.seq}.json`, chunk);
  }

  async chunk(meetingId: string, seq: number): Promise<MeetingAudioChunk | undefined> {
    const name = `${meetingId}.${seq}.json`;
    const content = await this.#read(name);
    if (content === undefined) return undefined;
    const chunk = tryParse(audioChunkSchema, parseJson(content));
    if (chunk?.seq === seq && isWhole(chunk)) return chunk;
    // The server may have got it from a capture that was just given up.
    await unlessMissing(this.#moveDamaged(name));
    return undefined;
  }

  async chunks(meetingId: string, headersOnly: boolean): Promise<MeetingAudioChunk[]> {
    const found = (await this.#names())
      .filter((name) => name.startsWith(`${meetingId}.`))
      .flatMap((name) => CHUNK_NAME.exec(name.slice(meetingId.length + 1))?.[1] ?? [])
      .map(Number);
    const numbers = [...new Set(found)].sort((one, other) => one - other);
    const chunks: MeetingAudioChunk[] = [];
    for (let from = 0; from < numbers.length; from += READS_AT_ONCE) {
      const next = numbers.slice(from, from + READS_AT_ONCE).map(async (seq) => {
        const chunk = await this.chunk(meetingId, seq);
        if (!chunk) return { seq, sampleStart: 0, bytes: 0, audio: "", sha256: "" };
        return headersOnly ? { ...chunk, audio: "" } : chunk;
      });
      chunks.push(...(await Promise.all(next)));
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
    const content = await this.#read(FINISH_FILE);
    if (content === undefined) return false;
    const id = idOf(parseJson(content));
    if (id !== undefined) return id === meetingId;
    // It is only ever written for the meeting that is here.
    await this.#replaceDamaged(FINISH_FILE, { id: meetingId });
    return true;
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

  /** Empty for what the disk can't give back. */
  async #read(name: string): Promise<string | undefined> {
    try {
      return await unlessMissing(readFile(this.#file(name), "utf8"));
    } catch (failure) {
      if (hasCode(failure, "EIO")) return "";
      throw failure;
    }
  }

  /** Out of the way, for whoever can still read something from it. */
  #moveDamaged(name: string): Promise<void> {
    return moveWhenFree(this.#file(name), this.#file(`${name}${DAMAGED}`));
  }

  /** At no moment without the file: the next start would know of no recording. */
  async #replaceDamaged(name: string, content: object): Promise<void> {
    await copyFile(this.#file(name), this.#file(`${name}${DAMAGED}`)).catch(() => undefined);
    await this.#write(name, content);
  }

  /** Whose sound was saved last, when only the names of its files are left to tell. */
  async #newestMeeting(): Promise<string | undefined> {
    const finishing = idOf(parseJson((await this.#read(FINISH_FILE)) ?? ""));
    if (finishing !== undefined) return finishing;
    const last = new Map<string, { readonly seq: number; readonly name: string }>();
    for (const name of await this.#names()) {
      const id = name.slice(0, ID_LENGTH);
      const seq = Number(CHUNK_NAME.exec(name.slice(ID_LENGTH + 1))?.[1] ?? -1);
      if (ID.test(id) && seq > (last.get(id)?.seq ?? -1)) last.set(id, { seq, name });
    }
    let newest: { readonly id: string; readonly savedAt: number } | undefined;
    for (const [id, { name }] of last) {
      const savedAt = (await unlessMissing(stat(this.#file(name))))?.mtimeMs ?? 0;
      if (!newest || savedAt > newest.savedAt) newest = { id, savedAt };
    }
    return newest?.id;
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
      await moveWhenFree(temporary, file);
    } catch (failure) {
      // On a full disk the next attempt needs the space.
      await rm(temporary, { force: true }).catch(() => undefined);
      if (hasCode(failure, "ENOENT")) this.#made = undefined;
      throw failure;
    }
  }
}
