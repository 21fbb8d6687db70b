/*
 * Writes one file's section of a Git patch from its states before and after, where an undefined
 * state means that the file doesn't exist on that side. Mode lines come first; an index line and
 * the content follow only if the bytes differ. Content goes out as text hunks where possible. If
 * either side isn't text, or the comparison takes too long, the whole new content is packed as a
 * binary literal instead.
 */
import { isUtf8 } from "node:buffer";
import { createHash } from "node:crypto";
import { deflateSync } from "node:zlib";
import { structuredPatch } from "diff";

export interface FileState {
  readonly bytes: Buffer;
  readonly executable: boolean;
}

/** The lease is renewed on this thread. A file that takes longer is written whole. */
const DIFF_TIMEOUT_MS = 1000;
const BASE85 = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz!#$%&()*+-;<=>?@^_`{|}~";
const BYTES_PER_LINE = 52;
const EMPTY = Buffer.alloc(0);

const modeOf = ({ executable }: FileState) => (executable ? "100755" : "100644");
/**
 * A zero byte is valid UTF-8, so it needs its own check.
 */
const isText = (bytes: Buffer) => isUtf8(bytes) && !bytes.includes(0);

/** Git's C-style quoting, without which a line break in a name would start a header of its own. */
function quote(name: string): string {
  // Escapes each byte as three octal digits: a line break becomes \012.
  const escaped = name.replace(/["\\\p{Cc}]/gu, (character) =>
    Array.from(Buffer.from(character), (byte) => `\\${byte.toString(8).padStart(3, "0")}`).join(""),
  );
  return escaped === name && !name.includes(" ") ? name : `"${escaped}"`;
}

function textHunks(before: Buffer, after: Buffer): string[] | undefined {
  if (!isText(before) || !isText(after)) return undefined;
  const options = { context: 3, timeout: DIFF_TIMEOUT_MS };
  // An empty side names the line before it: start 1 with count 0 is written as 0,0.
  const range = (start: number, count: number) => `${count === 0 ? start - 1 : start},${count}`;
  return structuredPatch("", "", before.toString(), after.toString(), "", "", options)?.hunks.flatMap(
    ({ oldStart, oldLines, newStart, newLines, lines }) => [
      `@@ -${range(oldStart, oldLines)} +${range(newStart, newLines)} @@`,
      ...lines,
    ],
  );
}

function binaryHunk(bytes: Buffer): string[] {
  const packed = deflateSync(bytes);
  const lines = ["GIT binary patch", `literal ${bytes.length}`];
  for (let start = 0; start < packed.length; start += BYTES_PER_LINE) {
    const padded = Buffer.alloc(BYTES_PER_LINE);
    // The last piece may be shorter than 52 bytes. Its zero padding lets the loop below read whole
    // words.
    const length = packed.copy(padded, 0, start, start + BYTES_PER_LINE);
    // "A" to "z" stand for the lengths 1 to 52.
    let line = BASE85.charAt(9 + length);
    for (let offset = 0; offset < length; offset += 4) {
      const word = padded.readUInt32BE(offset);
      // Five digits, highest first, hold four bytes: the word 86 is 1 × 85 + 1 and gives "00011".
      for (let power = 4; power >= 0; power -= 1) line += BASE85.charAt(Math.floor(word / 85 ** power) % 85);
    }
    lines.push(line);
  }
  return [...lines, ""];
}

/**
 * One file's part of a patch for `git apply`; empty if nothing differs. `commit` determines the repository's
 * hash function.
 */
export function filePatch(
  path: string,
  before: FileState | undefined,
  after: FileState | undefined,
  commit: string,
): string {
  const [from, to] = [quote(`a/${path}`), quote(`b/${path}`)];
  const [old, next] = [before?.bytes ?? EMPTY, after?.bytes ?? EMPTY];
  // A Git blob id covers a header with the length, then the bytes. A missing file has zeros of the
  // same width.
  const objectId = (state: FileState | undefined) =>
    state
      ? createHash(commit.length === 64 ? "sha256" : "sha1")
          .update(`blob ${state.bytes.length}\0`)
          .update(state.bytes)
          .digest("hex")
      : "0".repeat(commit.length);

  let lines: string[] = [];
  if (after && !before) lines.push(`new file mode ${modeOf(after)}`);
  if (before && !after) lines.push(`deleted file mode ${modeOf(before)}`);
  if (before && after && before.executable !== after.executable)
    lines.push(`old mode ${modeOf(before)}`, `new mode ${modeOf(after)}`);
  // A change of mode alone, or a new empty file, ends with its mode lines.
  if (!old.equals(next)) {
    const hunks = textHunks(old, next);
    lines = lines.concat(
      `index ${objectId(before)}..${objectId(after)}`,
      hunks
        ? [`--- ${before ? from : "/dev/null"}`, `+++ ${after ? to : "/dev/null"}`, ...hunks]
        : binaryHunk(next),
    );
  }
  return lines.length === 0 ? "" : `diff --git ${from} ${to}\n${lines.join("\n")}\n`;
}
