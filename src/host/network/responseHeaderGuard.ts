import { createHash } from "node:crypto";
import { subscribe } from "node:diagnostics_channel";
import type { Socket } from "node:net";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";

/** Identifies the server that sent a malformed header, without any request or response content. */
export interface ResponseHeaderFailure {
  readonly origin: string;
  readonly pathHash: string;
  readonly requestId: number;
  readonly status: number;
  readonly header: string;
}

interface HttpRequest {
  readonly origin: string;
  readonly path: string;
}

interface Capture {
  readonly requestId: number;
  readonly chunks: Buffer[];
  readonly stop: () => void;
}

const WELL_FORMED_HEADER = /^[!#$%&'*+.^`|~\w-]+:[\t\x20-\x7e\x80-\xff]*$/;

function describeHead(head: string): Pick<ResponseHeaderFailure, "status" | "header"> | undefined {
  const final = head.split("\r\n\r\n").find((block) => !/^HTTP\/\S+ 1/.test(block));
  const [statusLine = "", ...lines] = final?.split("\r\n") ?? [];
  const status = /^HTTP\/\S+ (\d{3})/.exec(statusLine)?.[1];
  const refused = lines.find((line) => !WELL_FORMED_HEADER.test(line));
  if (!status || !refused) return undefined;
  return {
    status: Number(status),
    header: /^[a-z\d-]+(?=:)/i.exec(refused)?.[0].toLowerCase() ?? "INVALID_HEADER_NAME",
  };
}

let report: ((failure: ResponseHeaderFailure) => void) | undefined;

/**
 * Node's parser fails such a response itself, but reports neither status nor header. So the bytes of each
 * response head, whose size the parser bounds, are kept until it has been accepted.
 */
export function installResponseHeaderGuard(reporter: (failure: ResponseHeaderFailure) => void): void {
  const isInstalled = report !== undefined;
  report = reporter;
  if (isInstalled) return;
  const captures = new WeakMap<HttpRequest, Capture>();
  let lastId = 0;

  function release(request: HttpRequest): Capture | undefined {
    const capture = captures.get(request);
    capture?.stop();
    captures.delete(request);
    return capture;
  }

  subscribe("undici:client:sendHeaders", (message) => {
    const { request, socket } = message as { request: HttpRequest; socket: Socket };
    // Listening would take the bytes away from a client that does not pull them, as for HTTP/2.
    if (socket.listenerCount("readable") === 0) return;
    const chunks: Buffer[] = [];
    const keep = (chunk: Buffer) => void chunks.push(chunk);
    socket.on("data", keep);
    captures.set(request, { requestId: ++lastId, chunks, stop: () => socket.off("data", keep) });
  });
  subscribe("undici:request:headers", (message) => {
    const { request, response } = message as { request: HttpRequest; response: { statusCode: number } };
    if (response.statusCode >= 200 || response.statusCode === 101) release(request);
  });
  subscribe("undici:request:error", (message) => {
    const { request, error } = message as { request: HttpRequest; error: unknown };
    const capture = release(request);
    if (!capture || failureField(error, "name") !== "HTTPParserError") return;
    const violation = describeHead(Buffer.concat(capture.chunks).toString("latin1"));
    const url = URL.parse(request.path, request.origin);
    if (!violation || !url) return;
    const pathHash = createHash("sha256").update(url.pathname).digest("hex");
    report?.({ origin: url.origin, pathHash, requestId: capture.requestId, ...violation });
  });
}
