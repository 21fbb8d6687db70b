import { createHash } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";

const STEP_BYTES = 4 * 1024 * 1024;

/** SHA-256 over the parts, separated by zero bytes. A large document is hashed in steps, so that nothing waits for it. */
export async function digestParts(...parts: readonly (string | Uint8Array)[]): Promise<string> {
  const hash = createHash("sha256");
  for (const [index, part] of parts.entries()) {
    if (index > 0) hash.update("\0");
    const bytes = typeof part === "string" ? Buffer.from(part) : part;
    for (let start = 0; start < bytes.length; start += STEP_BYTES) {
      if (start > 0) await nextTurn();
      hash.update(bytes.subarray(start, start + STEP_BYTES));
    }
  }
  return hash.digest("hex");
}
