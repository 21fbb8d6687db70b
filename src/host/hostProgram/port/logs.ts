import { open } from "node:fs/promises";
import { isMissing } from "../../files/readText.ts";

const MAX_LOG_LENGTH = 131_072;
/** Redacted along with the tail, so that the cut cannot separate a secret from the key that gives it away. */
const OVERLAP_LENGTH = 8192;
const MAX_BYTES_PER_CODE_UNIT = 3;

const MASK = "[已脱敏]";
const BEARER = /\bBearer\s+[\w.~+/-]+=*/gi;
const OTHER_SCHEME = /(authorization["']?\s*[:=]\s*(?:Basic|Digest|Negotiate|NTLM|Token|ApiKey)) +[^\s&]+/gi;
const SECRET =
  /((?:token|password|secret|api[_-]?key|authorization)["']?\s*[:=]\s*)(?:"(?:[^"\\\n]|\\.)*"|[^\s&]+)/gi;

export function redactDesktopHostLogs(log: string): string {
  let text = log.slice(-(MAX_LOG_LENGTH + OVERLAP_LENGTH));
  // The overlap's own first line is cut too, and may begin inside a secret.
  if (text.length < log.length) text = text.slice(text.slice(0, OVERLAP_LENGTH).indexOf("\n") + 1);
  return text
    .replace(BEARER, `Bearer ${MASK}`)
    .replace(OTHER_SCHEME, `$1 ${MASK}`)
    .replace(SECRET, `$1${MASK}`)
    .slice(-MAX_LOG_LENGTH);
}

/** Reads no more of a long log than can be shown. A missing file is an empty log. */
export async function readRedactedLog(file: string): Promise<string> {
  try {
    await using handle = await open(file);
    const { size } = await handle.stat();
    const length = Math.min(size, (MAX_LOG_LENGTH + OVERLAP_LENGTH + 1) * MAX_BYTES_PER_CODE_UNIT);
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, size - length);
    return redactDesktopHostLogs(buffer.toString("utf8", 0, bytesRead));
  } catch (failure) {
    if (isMissing(failure)) return "";
    throw failure;
  }
}
