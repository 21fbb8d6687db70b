import { fstatSync } from "node:fs";
import { isCount } from "@corvane/client-sdk/values.ts";
import { withFile } from "../../../files/durable.ts";
import { INDEX_CORRUPT, type ReadWindow, type SessionFolder } from "../folder.ts";
import { logPath, readRange } from "../log/file.ts";
import { LOG_CORRUPT, sha256 } from "../log/format.ts";

const WINDOW = 64 * 1024;

function openWindow(logs: string, sessionId: string, offset: number, length: number): ReadWindow {
  return withFile(logPath(logs, sessionId), "r", (descriptor) => {
    const rest = fstatSync(descriptor).size - offset;
    if (rest < length) throw new Error(LOG_CORRUPT);
    const bytes = readRange(descriptor, offset, Math.min(rest, Math.max(WINDOW, length)));
    return { sessionId, start: offset, bytes };
  });
}

/** The text of an entry that the index points to. Neighbours in the log are read from the file together. */
export function readIndexedEntry(
  folder: Pick<SessionFolder, "logs" | "readWindow">,
  sessionId: string,
  offset: unknown,
  length: unknown,
  digest: unknown,
): string {
  if (!isCount(offset) || !isCount(length) || length === 0) throw new Error(INDEX_CORRUPT);
  let window = folder.readWindow;
  const isInside =
    window?.sessionId === sessionId &&
    offset >= window.start &&
    offset + length <= window.start + window.bytes.length;
  if (!window || !isInside) {
    window = openWindow(folder.logs, sessionId, offset, length);
    folder.readWindow = length <= WINDOW ? window : undefined;
  }
  const start = offset - window.start;
  const bytes = window.bytes.subarray(start, start + length);
  if (sha256(bytes) !== digest) throw new Error(LOG_CORRUPT);
  return bytes.toString();
}
