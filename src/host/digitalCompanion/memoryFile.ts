/*
 * Reads a memory file for import as strict UTF-8, within a size limit. The status is taken before
 * and after a bounded read on the same handle, and the two must agree before the bytes are
 * decoded. The handle is closed on every path, also when the caller's check throws.
 */
import { open, type FileHandle } from "node:fs/promises";
import type { Stats } from "node:fs";
import { DIGITAL_COMPANION_MEMORY_IMPORT_MAX_BYTES as MAX_BYTES } from "../../shared/digitalCompanion/types.ts";

const invalid = () => new Error("DIGITAL_COMPANION_MEMORY_IMPORT_INVALID");

/** At most one byte more than the file is said to have. */
async function readBounded(handle: FileHandle, size: number): Promise<Uint8Array> {
  // The spare byte reveals growth: a file of 5 bytes that yields 6 is refused below.
  const bytes = new Uint8Array(size + 1);
  let length = 0;
  while (length < bytes.length) {
    const { bytesRead } = await handle.read(bytes, length, bytes.length - length, length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return bytes.subarray(0, length);
}

/** Reads a memory file through one handle, and refuses it if it changes meanwhile. */
export async function readDesktopDigitalCompanionMemoryFile(
  file: string,
  check?: (status: Stats) => void | Promise<void>,
): Promise<string> {
  const handle = await open(file, "r");
  try {
    const before = await handle.stat();
    if (!before.isFile() || before.size > MAX_BYTES) throw invalid();
    await check?.(before);
    const bytes = await readBounded(handle, before.size);
    const after = await handle.stat();
    const isSame =
      after.size === before.size && after.mtimeMs === before.mtimeMs && after.ctimeMs === before.ctimeMs;
    if (bytes.length > before.size || !isSame) throw invalid();
    try {
      // With fatal set, malformed bytes throw instead of turning into replacement characters.
      return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    } catch {
      throw invalid();
    }
  } finally {
    await handle.close();
  }
}
