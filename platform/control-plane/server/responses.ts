import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { ServerResponse } from "node:http";
import { ApiError, StreamedResponse } from "../module.ts";

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  const content = Buffer.from(JSON.stringify(value));
  response.writeHead(status, {
    "Cache-Control": "no-store",
    "Content-Type": "application/json; charset=utf-8",
    "Content-Length": content.length,
  });
  response.end(content);
}

export async function sendResult(
  response: ServerResponse,
  result: unknown,
  signal: AbortSignal,
): Promise<void> {
  if (result === undefined) return void response.writeHead(204).end();
  if (!(result instanceof StreamedResponse)) return sendJson(response, 200, result);
  response.writeHead(result.status, { "Cache-Control": "no-store", ...result.headers });
  // The head goes out with the first chunk if that is already there.
  const flush = setImmediate(() => response.flushHeaders());
  try {
    for await (const chunk of result.chunks) {
      clearImmediate(flush);
      if (!response.write(chunk)) await once(response, "drain", { signal });
    }
  } finally {
    clearImmediate(flush);
  }
  response.end();
}

/** Aborts when the client disconnects before the response is complete. */
export function disconnectSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController();
  response.on("close", () => {
    if (!response.writableFinished) controller.abort();
  });
  return controller.signal;
}

export function sendFailure(response: ServerResponse, failure: unknown): void {
  if (response.destroyed) return;
  const traceId = randomUUID();
  if (!(failure instanceof ApiError)) console.error(`[control-plane] ${traceId}`, failure);
  // A response that has begun can only be cut off, which the client notices.
  if (response.headersSent) return void response.destroy();
  const { status, message, details } =
    failure instanceof ApiError ? failure : new ApiError(500, "CONTROL_PLANE_FAILED");
  // Callers that use plain HTTP read the code from `detail`.
  sendJson(response, status, { code: message, detail: message, details, traceId });
}
