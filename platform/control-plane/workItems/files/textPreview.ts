import { open } from "node:fs/promises";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { TEXT_PREVIEW_CHUNK_BYTES, type TextPreviewChunk } from "@corvane/client-sdk/files/textPreview.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { contentPath } from "../../files/contentStore.ts";
import { ApiError, type ControlPlane } from "../../module.ts";

const BYTE_ORDER_MARKS = new Map([
  ["fffe", ["utf-16le"]],
  ["feff", ["utf-16be"]],
]);
/** Tables that Chinese Windows programs export are in the second. */
const UNMARKED = ["utf-8", "gb18030"];

function decode(bytes: Uint8Array, encoding: string, isFirst: boolean): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true, ignoreBOM: !isFirst }).decode(bytes);
  } catch {
    return undefined;
  }
}

export async function readTextChunk(
  plane: ControlPlane,
  { id, sha256, length: totalBytes }: FileRecord,
  offset: number,
): Promise<TextPreviewChunk> {
  if (!isCount(offset) || offset > totalBytes) throw new ApiError(400, "FILE_RANGE_INVALID");
  await using handle = await open(contentPath(plane, id));
  const { buffer: mark } = await handle.read(Buffer.alloc(2), 0, 2, 0);
  const size = Math.min(TEXT_PREVIEW_CHUNK_BYTES, totalBytes - offset);
  const { buffer } = await handle.read(Buffer.alloc(size), 0, size, offset);
  // The chunk may end inside a character, which is then left to the next one.
  const ends = offset + size === totalBytes ? [size] : [size, size - 1, size - 2, size - 3];
  for (const encoding of BYTE_ORDER_MARKS.get(mark.toString("hex")) ?? UNMARKED) {
    for (const end of ends) {
      const content = decode(buffer.subarray(0, end), encoding, offset === 0);
      if (content !== undefined)
        return { content, encoding, sha256, offset, nextOffset: offset + end, totalBytes };
    }
  }
  throw new ApiError(422, "FILE_TEXT_ENCODING_INVALID");
}
