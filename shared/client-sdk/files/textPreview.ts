/*
 * Reads a text file piece by piece over HTTP and admits a piece only if it fits the request.
 * `fetchTextPreviewChunk` puts the offset and digest in the query, and `parseTextPreviewChunk`
 * checks the answer against those same values. Passing a chunk's `nextOffset` and `sha256` into
 * the next request keeps the pieces contiguous and of one file.
 */
import { isCount, isRecord, isString, parseJson } from "../validation/values.ts";

export const TEXT_PREVIEW_CHUNK_BYTES = 2 * 1024 * 1024;
/** A chunk ends on a whole character. */
const MAX_STEP = TEXT_PREVIEW_CHUNK_BYTES + 3;

export interface TextPreviewRequest {
  readonly offset: number;
  /** Of the earlier chunks, so that a changed file is noticed. */
  readonly sha256?: string | undefined;
}

/** Offsets are in bytes of the file. */
export interface TextPreviewChunk {
  readonly content: string;
  readonly encoding: string;
  readonly sha256: string;
  readonly offset: number;
  readonly nextOffset: number;
  readonly totalBytes: number;
}

/**
 * An empty chunk is accepted only at the end: offset, nextOffset and totalBytes of 0 pass for an
 * empty file, while 10, 10 and 20 throw, as a reader would never advance.
 */
export function parseTextPreviewChunk(value: unknown, request: TextPreviewRequest): TextPreviewChunk {
  const { content, encoding, sha256, offset, nextOffset, totalBytes } = isRecord(value) ? value : {};
  if (
    isString(content) &&
    content.length <= TEXT_PREVIEW_CHUNK_BYTES &&
    isString(encoding) &&
    isString(sha256) &&
    /^[0-9a-f]{64}$/.test(sha256) &&
    sha256 === (request.sha256 ?? sha256) &&
    isCount(offset) &&
    isCount(nextOffset) &&
    isCount(totalBytes) &&
    offset === request.offset &&
    nextOffset <= Math.min(totalBytes, offset + MAX_STEP) &&
    (nextOffset > offset || (nextOffset === offset && offset === totalBytes))
  ) {
    return { content, encoding, sha256, offset, nextOffset, totalBytes };
  }
  throw new Error("FILE_TEXT_PREVIEW_CHANGED");
}

export async function fetchTextPreviewChunk(
  url: string,
  request: TextPreviewRequest,
  options: RequestInit,
  fetchImpl: typeof fetch,
): Promise<TextPreviewChunk> {
  const target = new URL(url);
  target.searchParams.set("offset", String(request.offset));
  if (request.sha256 !== undefined) target.searchParams.set("sha256", request.sha256);
  // Caller options are spread last, so they can replace the cache and redirect settings.
  const response = await fetchImpl(target, { cache: "no-store", redirect: "error", ...options });
  // Parsed before the status is looked at, because a failure carries its code in the body.
  const body = parseJson(await response.text());
  if (response.ok) return parseTextPreviewChunk(body, request);
  const code = isRecord(body) ? body["code"] : undefined;
  throw new Error(isString(code) && /^FILE_[A-Z_]+$/.test(code) ? code : "FILE_TEXT_PREVIEW_READ_FAILED");
}
