/*
 * Writes and reads the headers that name an attachment, and cuts a requested byte range out of a
 * whole upstream response. A received name passes through `dispositionName` and is then sanitized.
 * For a range, `parseByteRange` gives inclusive offsets, which the response function checks, puts
 * into the headers and hands to `sliceStream`.
 */
import { sanitizeAttachmentName } from "./attachmentNames.ts";
import { isSafePreviewMediaType } from "./previewMediaTypes.ts";

const INLINE_KINDS = ["IMAGE", "PDF", "AUDIO", "VIDEO"];

/** Never a type that can hold scripts. */
export const shouldInlineAttachment = (mediaType: string): boolean =>
  INLINE_KINDS.some((kind) => isSafePreviewMediaType(kind, mediaType));

function contentDisposition(type: string, name: string): string {
  // `encodeURIComponent` leaves these four marks alone, but the extended form needs them escaped.
  // It throws on a lone surrogate, so names must be well-formed.
  const encoded = encodeURIComponent(name).replace(
    /['()*]/g,
    (mark) => `%${mark.charCodeAt(0).toString(16)}`,
  );
  // "é.pdf" goes out as "_.pdf" for old clients and as "%C3%A9.pdf" in the extended form.
  return `${type}; filename="${name.replace(/[^\x20-\x7e]|["\\%]/g, "_")}"; filename*=UTF-8''${encoded}`;
}

export const inlineContentDisposition = (name: string): string => contentDisposition("inline", name);
export const attachmentContentDisposition = (name: string): string => contentDisposition("attachment", name);

function dispositionName(header: string): string | undefined {
  const encoded = /filename\*=utf-8''([^;\s]+)/i.exec(header)?.[1];
  try {
    // Throws on a broken escape such as "%E4%", and the plain form is tried next.
    if (encoded !== undefined) return decodeURIComponent(encoded);
  } catch {
    // The plain form may still be usable.
  }
  const [, quoted, bare] = /filename=(?:"([^"]+)"|([^;\s]+))/i.exec(header) ?? [];
  return quoted ?? bare;
}

/** The server's name for the file, or else the page's. */
export const attachmentResponseName = (disposition: string | null, fallback: string | undefined): string =>
  sanitizeAttachmentName(dispositionName(disposition ?? "") ?? fallback);

/** One range with an inclusive end. HTTP lets a server ignore any other form and send everything. */
export function parseByteRange(header: string | undefined, length: number) {
  // With a length of 10, "bytes=-3" gives 7 to 9, "bytes=4-" gives 4 to 9 and "bytes=2-99" gives 2
  // to 9. Several ranges, or "bytes=-", give undefined.
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (first === "")
    return last === "" ? undefined : { start: Math.max(0, length - Number(last)), end: length - 1 };
  if (last !== "" && Number(last) < Number(first)) return undefined;
  return { start: Number(first), end: Math.min(last === "" ? Infinity : Number(last), length - 1) };
}

function sliceStream(body: ReadableStream<Uint8Array>, start: number, end: number) {
  let position = 0;
  return body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        // `position` is the body offset of the chunk's first byte. For 4 to 6 in chunks of 5, the
        // first gives byte 4 and the second bytes 5 and 6. The end can't turn negative, which
        // would count from the back, because the stream stops once `position` passes `end`.
        const part = chunk.subarray(Math.max(0, start - position), end + 1 - position);
        position += chunk.length;
        if (part.length > 0) controller.enqueue(part);
        if (position > end) controller.terminate();
      },
    }),
  );
}

/** Serves a page's `Range` request from a whole upstream body, without holding any of it. */
export function attachmentContentRangeResponse(
  upstream: Response,
  header: string | undefined,
  headers: Headers,
): Response {
  const { body, status } = upstream;
  // `Number(null)` would be 0, an apparently valid length, so a missing header becomes NaN.
  const length = Number(headers.get("Content-Length") ?? NaN);
  if (!body || status !== 200 || !Number.isSafeInteger(length))
    return new Response(body, { status, headers });
  headers.set("Accept-Ranges", "bytes");
  const range = parseByteRange(header, length);
  if (!range) return new Response(body, { headers });
  const { start, end } = range;
  // Happens when the start lies at or past the end of the file, or for "bytes=-0". The unread body
  // is cancelled to release the upstream.
  if (start > end) {
    void body.cancel().catch(() => undefined);
    return new Response(null, { status: 416, headers: { "Content-Range": `bytes */${length}` } });
  }
  headers.set("Content-Range", `bytes ${start}-${end}/${length}`);
  headers.set("Content-Length", String(end - start + 1));
  return new Response(sliceStream(body, start, end), { status: 206, headers });
}
