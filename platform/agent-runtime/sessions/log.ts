import { createHash } from "node:crypto";
import { constants, mkdir, open, type FileHandle } from "node:fs/promises";
import path from "node:path";
import { takeRecalledFacts } from "@corvane/client-sdk/digitalCompanion/recalledFacts.ts";
import { localDay } from "@corvane/client-sdk/schedules/day.ts";
import { partEnd } from "@corvane/client-sdk/text/shorten.ts";
import { isRecord, recordsIn, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { toolRequestsOf } from "./messages.ts";
import { isMemorySearch, MEMORY_SEARCH } from "./memory.ts";

/**
 * A session's log on disk: one event per line, appended as the session runs, so that a killed runtime resumes
 * where it stopped. The client inspects these files and rebuilds lost ones from its transcript, so their
 * location and format are shared with it.
 */
export interface LogEvent {
  readonly type: string;
  readonly data: ValueRecord;
  /** When it happened, if that is known. */
  readonly at?: string | undefined;
}

/** The client recognizes this code in an error, and then rebuilds the log. */
const UNAVAILABLE = "AGENTIC_SESSION_UNAVAILABLE";
const READ_BYTES = 1 << 20;
const LINE_FEED = 0x0a;

const unavailable = (cause?: unknown): Error => new Error(UNAVAILABLE, { cause });

function bucketOf(cwd: string): string {
  const normal = path.resolve(cwd);
  const named = process.platform === "win32" ? normal.toLowerCase() : normal;
  return createHash("sha256").update(named).digest("hex").slice(0, 24);
}

const fileOf = (home: string, cwd: string, id: string): string =>
  path.join(home, "sessions", bucketOf(cwd), `${id}.jsonl`);

/** Where a session keeps what is too long for its conversation. */
export const outputFolderOf = (home: string, cwd: string, id: string): string =>
  path.join(home, "sessions", bucketOf(cwd), "outputs", id);

function readEvent(line: string): LogEvent {
  const event: unknown = JSON.parse(line);
  if (!isRecord(event) || typeof event.type !== "string" || !isRecord(event.data)) throw unavailable();
  const { type, data, at } = event;
  return { type, data, at: typeof at === "string" ? at : undefined };
}

const HISTORY_SEARCH = "search_history";
const PASSAGE = 1_000;
/** The fewer passages there are, the longer they may be: an earlier table is mostly wanted as a whole. */
const MAX_PASSAGE = 10_000;
const CUT = "[… left out here: to read on, search for the words beside this …]";

/** All places where a text holds what is wanted, each with what is around it. Says where the text goes on. */
function* passagesOf(text: string, wanted: string, length: number): Generator<string> {
  const searched = text.toLowerCase();
  let end = 0;
  for (let at = searched.indexOf(wanted); at >= 0;) {
    const from = Math.max(at - length, end);
    const start = partEnd(text, from, Math.max(at - length / 2 - from, 0));
    const before = start > end ? `${CUT}\n` : "";
    end = partEnd(text, at + wanted.length, length);
    // In small letters some texts are longer, and their end would be found again and again.
    at = end < text.length ? searched.indexOf(wanted, end) : -1;
    const after = at < 0 && end < text.length ? `\n${CUT}` : "";
    yield before + text.slice(start, end).toWellFormed() + after;
  }
}

/** Nobody has said these, or they stand beside them again. In the data of a picture stands any short word, such as "VAT". */
const UNSEARCHED = new Set([
  "extraContent",
  "userText",
  "addresses",
  "documents",
  "remarks",
  "images",
  "model",
  "profile",
]);

/** What was received stands there again once it is read, and what a summary tells would seem to be of its day. */
const UNSEARCHED_EVENTS = new Set<unknown>([
  "tools.offered",
  "instructions.given",
  "steering.received",
  "conversation.compacted",
]);

function* textsIn(value: unknown): Generator<string> {
  if (typeof value === "string") yield value;
  else if (typeof value === "object" && value !== null) {
    for (const [name, inner] of Object.entries(value)) if (!UNSEARCHED.has(name)) yield* textsIn(inner);
  }
}

/** Yields each complete line with its end offset. A torn last line is skipped. */
async function* readLines(file: FileHandle): AsyncGenerator<{ line: string; end: number }> {
  const buffer = Buffer.allocUnsafe(READ_BYTES);
  let unfinished: Buffer[] = [];
  let position = 0;
  for (;;) {
    const { bytesRead } = await file.read(buffer, 0, READ_BYTES, position);
    if (!bytesRead) return;
    let start = 0;
    for (;;) {
      const end = buffer.subarray(0, bytesRead).indexOf(LINE_FEED, start);
      if (end < 0) break;
      const line = Buffer.concat([...unfinished, buffer.subarray(start, end)]).toString();
      unfinished = [];
      start = end + 1;
      yield { line, end: position + start };
    }
    unfinished.push(Buffer.from(buffer.subarray(start, bytesRead)));
    position += bytesRead;
  }
}

export interface FoundPassages {
  readonly passages: readonly string[];
  /** On which each was said or found, as far as that is known. */
  readonly days: readonly (string | undefined)[];
  /** Of all, also those beyond the limit. */
  readonly count: number;
}

interface Search {
  readonly limit: number;
  readonly signal: AbortSignal;
  /** Of which of the user's messages nothing is found, from the first to the last: something was taken back. */
  readonly forgotten?: readonly (readonly [number, number])[];
}

/** The events with which a message of the user has come. */
const MESSAGE = /^\{"type":"turn\.(?:started|steered)"/;

export class SessionLog {
  readonly #file: FileHandle;
  /** So far the file holds whole lines. */
  #end: number;
  #lines: string[] = [];
  #writing: Promise<void> | undefined;

  private constructor(file: FileHandle, end: number) {
    this.#file = file;
    this.#end = end;
  }

  static async create(home: string, cwd: string, id: string): Promise<SessionLog> {
    const file = fileOf(home, cwd, id);
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    const log = new SessionLog(await open(file, "ax+", 0o600), 0);
    log.write("session.created", { sessionId: id, cwd });
    return log;
  }

  /** Opens a log for appending, and replays its events. */
  static async resume(
    home: string,
    cwd: string,
    id: string,
    receive: (event: LogEvent) => void,
  ): Promise<SessionLog> {
    const flags = constants.O_RDWR | constants.O_APPEND | constants.O_NOFOLLOW;
    const file = await open(fileOf(home, cwd, id), flags).catch((failure: unknown) => {
      throw unavailable(failure);
    });
    try {
      let end = 0;
      let created = false;
      for await (const read of readLines(file)) {
        ({ end } = read);
        if (!read.line.trim()) continue;
        const event = readEvent(read.line);
        created ||= event.type === "session.created" && event.data.sessionId === id;
        if (!created) throw unavailable();
        receive(event);
      }
      if (!created) throw unavailable();
      await file.truncate(end);
      return new SessionLog(file, end);
    } catch (failure) {
      await file.close();
      throw (failure as Error).message === UNAVAILABLE ? failure : unavailable(failure);
    }
  }

  write(type: string, data: object): void {
    this.#lines.push(`${JSON.stringify({ type, at: new Date().toISOString(), data })}\n`);
    this.#writing ??= this.#writeLines();
  }

  async #writeLines(): Promise<void> {
    try {
      while (this.#lines.length) {
        const count = this.#lines.length;
        const bytes = Buffer.from(this.#lines.join(""));
        await this.#file.appendFile(bytes);
        this.#end += bytes.length;
        this.#lines.splice(0, count);
      }
    } catch {
      // A full disk must not end the user's work. What didn't fit is written with the next event.
      await this.#file.truncate(this.#end).catch(() => undefined);
    } finally {
      this.#writing = undefined;
    }
  }

  /**
   * Returns passages of the messages and tool calls that match the query, oldest first, and how many there are. What
   * was remembered of the user is not among them: it may have been forgotten since. Searches here only repeat others.
   */
  async search(query: string, options: Search): Promise<FoundPassages> {
    await this.flush();
    const found = await this.#find(query.toLowerCase(), PASSAGE, options);
    const length = Math.floor(MAX_PASSAGE / Math.max(found.count, 1));
    return found.count > 0 && length > PASSAGE ? this.#find(query.toLowerCase(), length, options) : found;
  }

  async #find(
    wanted: string,
    length: number,
    { limit, signal, forgotten = [] }: Search,
  ): Promise<FoundPassages> {
    const passages: string[] = [];
    const days: (string | undefined)[] = [];
    let count = 0;
    const searches = new Set<unknown>();
    let message = 0;
    for await (const { line } of readLines(this.#file)) {
      signal.throwIfAborted();
      if (MESSAGE.test(line)) message += 1;
      if (forgotten.some(([first, last]) => message >= first && message <= last)) continue;
      if (line.includes(MEMORY_SEARCH) || line.includes(HISTORY_SEARCH)) {
        const { data } = readEvent(line);
        for (const call of toolRequestsOf(data.tools))
          if (isMemorySearch(call) || call.name === HISTORY_SEARCH) searches.add(call.id);
      }
      if (!line.toLowerCase().includes(JSON.stringify(wanted).slice(1, -1))) continue;
      const { type, data, at } = readEvent(line);
      // Those of an agent that was called in stand within others.
      if ([type, data.type].some((each) => UNSEARCHED_EVENTS.has(each)) || searches.has(data.id)) continue;
      const { prompt } = takeRecalledFacts(typeof data.task === "string" ? data.task : "");
      const tools = recordsIn(data.tools).filter(({ id }) => !searches.has(id));
      for (const text of textsIn({ ...data, task: prompt, tools }))
        for (const passage of passagesOf(text, wanted, length)) {
          if (++count > limit) continue;
          passages.push(passage);
          days.push(at && localDay(new Date(at)));
        }
    }
    return { passages, days, count };
  }

  /** Settles when all that has happened so far is on the disk, if there is room. */
  async flush(): Promise<void> {
    if (this.#lines.length) this.#writing ??= this.#writeLines();
    await this.#writing;
  }

  async close(): Promise<void> {
    await this.flush();
    await this.#file.close();
  }
}
