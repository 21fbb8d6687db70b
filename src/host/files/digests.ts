import { createHash, hash } from "node:crypto";
import { open } from "node:fs/promises";

const READ_BYTES = 1024 * 1024;

/** In lower-case hexadecimal digits, as all digests are. */
export const sha256Bytes = (data: string | Uint8Array): string => hash("sha256", data);

/** The digest of a file of any size. */
export async function sha256(file: string, signal?: AbortSignal): Promise<string> {
  const digest = createHash("sha256");
  await using handle = await open(file);
  // One buffer for all reads: a stream would leave as much garbage as the file is large.
  const buffer = Buffer.allocUnsafeSlow(READ_BYTES);
  for (;;) {
    signal?.throwIfAborted();
    const { bytesRead } = await handle.read(buffer);
    if (bytesRead === 0) return digest.digest("hex");
    digest.update(buffer.subarray(0, bytesRead));
  }
}
