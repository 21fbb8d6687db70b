import { setImmediate as nextTurn } from "node:timers/promises";

const PART_LENGTH = 1024 * 1024;

/**
 * A copy that is made in steps, so that nothing waits for it. `fetch` reads a blob one part at a time, and
 * threads share it. A string is cut anywhere, so it must be ASCII.
 */
export async function blobInParts(data: Uint8Array | string): Promise<Blob> {
  const parts: Blob[] = [];
  for (let start = 0; start < data.length; start += PART_LENGTH) {
    if (start > 0) await nextTurn();
    const end = start + PART_LENGTH;
    const part = typeof data === "string" ? data.slice(start, end) : data.subarray(start, end);
    parts.push(new Blob([part as Uint8Array<ArrayBuffer> | string]));
  }
  return new Blob(parts);
}
