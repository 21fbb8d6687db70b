import { fstatSync } from "node:fs";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import { withFile } from "../../../files/durable.ts";
import { INDEX_CORRUPT, type ReadWindow, type SessionFolder } from "../folder.ts";
import { logPath, readInto } from "../log/file.ts";
import { LOG_CORRUPT } from "../log/format.ts";

const WINDOW = 64 * 1024;

/** Reads into the last window's memory if it fits: new memory takes longer than reading. */
function openWindow(
  { logs, readWindow: last }: Pick<SessionFolder, "logs" | "readWindow">,
  sessionId: string,
  offset: number,
  length: number,
): ReadWindow {
  return withFile(logPath(logs, sessionId), "r", (descriptor) => {
    const rest = fstatSync(descriptor).size - offset;
    if (rest < length) throw new Error(LOG_CORRUPT);
    const memory = last && length <= WINDOW ? last.memory : Buffer.allocUnsafeSlow(Math.max(WINDOW, length));
    const bytes = memory.subarray(0, Math.min(rest, memory.length));
    readInto(bytes, descriptor, offset);
    return { sessionId, start: offset, bytes, memory };
  });
}

const isInside = ({ start, bytes }: ReadWindow, offset: number, length: number) =>
  offset >= start && offset + length <= start + bytes.length;

/** The text of an entry that the index points to. Neighbours in the log are read from the file together. */
export function readIndexedEntry(
  folder: Pick<SessionFolder, "logs" | "readWindow">,
  sessionId: string,
  offset: unknown,
  length: unknown,
  digest: unknown,
): string {
  if (!isCount(offset) || !isCount(length) || length === 0) throw new Error(INDEX_CORRUPT);
  const known = folder.readWindow;
  const isKnown = known?.sessionId === sessionId && isInside(known, offset, length);
  const window = isKnown ? known : openWindow(folder, sessionId, offset, length);
  const bytes = window.bytes.subarray(offset - window.start, offset - window.start + length);
  if (sha256Bytes(bytes) === digest) {
    folder.readWindow = length <= WINDOW ? window : undefined;
    return bytes.toString();
  }
  folder.readWindow = undefined;
  if (!isKnown) throw new Error(LOG_CORRUPT);
  // Another thread may have deleted the conversation since, and recreated it.
  return readIndexedEntry(folder, sessionId, offset, length, digest);
}
