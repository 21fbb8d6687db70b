import type { IncomingMessage } from "node:http";
import { ApiError } from "../module.ts";

/** The whole request body, unless it exceeds `limit` bytes. */
export async function readContent(request: IncomingMessage, limit: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  let length = 0;
  // The error response still has to go out over the same connection.
  for await (const part of request.iterator({ destroyOnReturn: false })) {
    length += (part as Buffer).length;
    if (length > limit) throw new ApiError(413, "REQUEST_TOO_LARGE", { limit });
    parts.push(part as Buffer);
  }
  return Buffer.concat(parts, length);
}
