import { createHash, hash } from "node:crypto";
import { createReadStream } from "node:fs";
import { pipeline } from "node:stream/promises";

/** In lower-case hexadecimal digits, as all digests are. */
export const sha256Bytes = (data: string | Uint8Array): string => hash("sha256", data);

/** The digest of a file of any size. */
export async function sha256(file: string): Promise<string> {
  const digest = createHash("sha256");
  await pipeline(createReadStream(file), digest);
  return digest.digest("hex");
}
