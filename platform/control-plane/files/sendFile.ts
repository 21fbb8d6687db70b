import { open } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { parseByteRange } from "@corvane/client-sdk/files/attachmentResponses.ts";
import { ApiError } from "../module.ts";

interface SentFile {
  readonly path: string;
  readonly length: number;
  readonly headers: Readonly<Record<string, string>>;
  /** Quoted. A download that has begun with another one starts again. */
  readonly entityTag?: string;
  /** Asked again while the file is on its way, which may take hours. Throwing cuts it off. */
  readonly check?: () => void;
}

const CHECK_INTERVAL_MS = 1000;

const checked = (check: () => void) =>
  async function* (source: AsyncIterable<Uint8Array>) {
    let next = performance.now() + CHECK_INTERVAL_MS;
    for await (const chunk of source) {
      if (performance.now() >= next) {
        check();
        next = performance.now() + CHECK_INTERVAL_MS;
      }
      yield chunk;
    }
  };

/** Sends the whole file, or the one range that the client asks for. */
export async function sendFile(
  { headers: asked, method }: IncomingMessage,
  response: ServerResponse,
  { path, length, headers, entityTag, check }: SentFile,
): Promise<void> {
  const condition = asked["if-range"];
  const range =
    condition === undefined || condition === entityTag ? parseByteRange(asked.range, length) : undefined;
  if (range && range.start > range.end) {
    response.setHeader("Content-Range", `bytes */${length}`);
    throw new ApiError(416, "FILE_RANGE_INVALID");
  }
  await using handle = await open(path);
  response.writeHead(range ? 206 : 200, {
    "Content-Length": range ? range.end - range.start + 1 : length,
    ...(range && { "Content-Range": `bytes ${range.start}-${range.end}/${length}` }),
    ...(entityTag !== undefined && { ETag: entityTag }),
    "Accept-Ranges": "bytes",
    "X-Content-Type-Options": "nosniff",
    ...headers,
  });
  if (method === "HEAD") return void response.end();
  const content = handle.createReadStream(range);
  await (check ? pipeline(content, checked(check), response) : pipeline(content, response));
}
