import { closeSync, fstatSync, fsyncSync, ftruncateSync, openSync, readSync } from "node:fs";
import path from "node:path";
import { withFile } from "../../../files/durable.ts";
import { decodeEnvelope, isCommit, LOG_CORRUPT, parseCommit, type SessionLogCommit } from "./format.ts";

const SUFFIX = ".jsonl";
const LINE_FEED = 0x0a;
const TAIL_CHUNK = 64 * 1024;
const READ_CHUNK = 1024 * 1024;

export const logPath = (logs: string, sessionId: string): string =>
  path.join(logs, `${encodeURIComponent(sessionId)}${SUFFIX}`);

/** Nothing for a file that is no log, or whose name no log can have. */
export function sessionIdOfLog(name: string): string | undefined {
  if (!name.endsWith(SUFFIX)) return undefined;
  try {
    return decodeURIComponent(name.slice(0, -SUFFIX.length));
  } catch {
    return undefined;
  }
}

export const isLogName = (name: string): boolean => name.endsWith(SUFFIX);

export function readInto(bytes: Buffer, descriptor: number, start: number): void {
  for (let read = 0; read < bytes.length;) {
    const more = readSync(descriptor, bytes, read, bytes.length - read, start + read);
    if (more === 0) throw new Error(LOG_CORRUPT);
    read += more;
  }
}

function readRange(descriptor: number, start: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  readInto(bytes, descriptor, start);
  return bytes;
}

/** Where the last line feed before this place stands, or -1. */
function lineFeedBefore(descriptor: number, end: number): number {
  for (let rest = end; rest > 0;) {
    const start = Math.max(0, rest - TAIL_CHUNK);
    const found = readRange(descriptor, start, rest - start).lastIndexOf(LINE_FEED);
    if (found >= 0) return start + found;
    rest = start;
  }
  return -1;
}

function isReadable(line: Buffer): boolean {
  try {
    decodeEnvelope(line);
    return true;
  } catch {
    return false;
  }
}

/**
 * Cuts off a last line that was not written to its end. When the power fails, a line may also be there
 * with something else in it: that one goes too, if it stands behind all that was ever confirmed.
 * Only whoever holds the index's write lock may do this, for the line may be just being written.
 */
export function repairTornTail(file: string, confirmedEnd = Infinity): void {
  withFile(file, "r+", (descriptor) => {
    const { size } = fstatSync(descriptor);
    let end = lineFeedBefore(descriptor, size) + 1;
    if (end === 0) throw new Error(LOG_CORRUPT);
    if (end > confirmedEnd) {
      const start = lineFeedBefore(descriptor, end - 1) + 1;
      if (start >= confirmedEnd && !isReadable(readRange(descriptor, start, end - 1 - start))) end = start;
    }
    if (end === size) return;
    ftruncateSync(descriptor, end);
    fsyncSync(descriptor);
  });
}

/** Nothing when the last line is no commit. A line that was not written to its end does not count. */
export function readLastCommit(file: string): SessionLogCommit | undefined {
  return withFile(file, "r", (descriptor) => {
    const end = lineFeedBefore(descriptor, fstatSync(descriptor).size);
    if (end < 0) throw new Error(LOG_CORRUPT);
    const start = lineFeedBefore(descriptor, end) + 1;
    const payload = decodeEnvelope(readRange(descriptor, start, end - start));
    return isCommit(payload) ? parseCommit(payload, payload.revision) : undefined;
  });
}

export interface LogLine {
  /** Without its line feed. */
  readonly bytes: Buffer;
  readonly offset: number;
}

/** The log's whole lines from here on. */
export function* readLines(file: string, from = 0): Generator<LogLine> {
  const descriptor = openSync(file, "r");
  try {
    const end = lineFeedBefore(descriptor, fstatSync(descriptor).size) + 1;
    let offset = from;
    let parts: Buffer[] = [];
    for (let position = from; position < end;) {
      const chunk = readRange(descriptor, position, Math.min(READ_CHUNK, end - position));
      let start = 0;
      for (let feed = chunk.indexOf(LINE_FEED); feed >= 0; feed = chunk.indexOf(LINE_FEED, start)) {
        const rest = chunk.subarray(start, feed);
        yield { bytes: parts.length === 0 ? rest : Buffer.concat([...parts, rest]), offset };
        parts = [];
        start = feed + 1;
        offset = position + start;
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
      position += chunk.length;
    }
  } finally {
    closeSync(descriptor);
  }
}
