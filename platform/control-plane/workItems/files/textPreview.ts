/*
 * Reads a stored file as text, one chunk at a time, and tells the client where the next chunk
 * begins. The encoding is settled in steps: a mark at the start of the file, then UTF-8 or
 * GB18030, and at last a guess. A chunk that would end inside a character is shortened, and
 * `nextOffset` then points to that character.
 */
import { isAscii } from "node:buffer";
import { open, type FileHandle } from "node:fs/promises";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { TEXT_PREVIEW_CHUNK_BYTES, type TextPreviewChunk } from "@corvane/client-sdk/files/textPreview.ts";
import { guessEncoding, isUtf8ByChance, markedEncoding } from "@corvane/client-sdk/text/encoding.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { contentPath } from "../../files/contentStore.ts";
import { ApiError, type ControlPlane } from "../../module.ts";

const SAMPLE_BYTES = 1 << 16;

function decode(bytes: Uint8Array, encoding: string, isFirst: boolean): string | undefined {
  try {
    // `fatal` turns a wrong encoding into a failure that the caller can act on, instead of
    // replacement characters. A byte order mark is dropped from the first chunk only; later on the
    // same bytes are content and are kept.
    return new TextDecoder(encoding, { fatal: true, ignoreBOM: !isFirst }).decode(bytes);
  } catch {
    return undefined;
  }
}

/** Every chunk of a file is to be read alike, so that its beginning decides where it can. */
async function guessFrom(handle: FileHandle, chunk: Uint8Array): Promise<string> {
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(SAMPLE_BYTES), 0, SAMPLE_BYTES, 0);
  const beginning = buffer.subarray(0, bytesRead);
  // A beginning that is plain ASCII says nothing about the encoding, so the chunk itself must
  // decide.
  return guessEncoding(isAscii(beginning) ? chunk : beginning);
}

export async function readTextChunk(
  plane: ControlPlane,
  { id, sha256, length: totalBytes }: FileRecord,
  offset: number,
): Promise<TextPreviewChunk> {
  // An offset equal to the length is allowed and yields an empty chunk, which also makes an empty
  // file readable.
  if (!isCount(offset) || offset > totalBytes) throw new ApiError(400, "FILE_RANGE_INVALID");
  await using handle = await open(contentPath(plane, id));
  // The mark is read from the start of the file whatever the offset, so that later chunks follow
  // it too.
  const { buffer: mark } = await handle.read(Buffer.alloc(2), 0, 2, 0);
  const size = Math.min(TEXT_PREVIEW_CHUNK_BYTES, totalBytes - offset);
  const { buffer } = await handle.read(Buffer.alloc(size), 0, size, offset);
  // The chunk may end inside a character, which is then left to the next one.
  const ends = offset + size === totalBytes ? [size] : [size, size - 1, size - 2, size - 3];
  const position = { sha256, offset, totalBytes };
  const read = (encoding: string): TextPreviewChunk | undefined => {
    for (const end of ends) {
      const content = decode(buffer.subarray(0, end), encoding, offset === 0);
      if (content !== undefined) return { ...position, content, encoding, nextOffset: offset + end };
    }
    return undefined;
  };
  const marked = markedEncoding(mark);
  const isByChance = !marked && isUtf8ByChance(buffer);
  const known = read(marked ?? (isByChance ? "gb18030" : "utf-8"));
  if (known) return known;
  // A marked file that doesn't decode, or one with zero bytes, is refused rather than guessed at.
  if (marked || buffer.includes(0)) throw new ApiError(422, "FILE_TEXT_ENCODING_INVALID");
  const encoding = await guessFrom(handle, buffer);
  const whole = read(encoding);
  if (whole) return whole;
  // A damaged character costs no more than itself.
  const content = new TextDecoder(encoding).decode(buffer);
  // The whole chunk counts as read here, even if a character is cut at its end, so the client
  // still moves forward.
  return { ...position, content, encoding, nextOffset: offset + size };
}
