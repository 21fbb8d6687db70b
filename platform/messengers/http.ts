/*
 * Holds what the messengers' routes share: reading bodies up to a limit, picking texts out of
 * parsed values, and answering with JSON. A handler throws `Refusal` to end a request, and the
 * server turns it into a response with that status and message.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { isRecord, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

const MAX_BODY_BYTES = 64 * 1024 * 1024;

/** A request that is answered with this status. */
export class Refusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export async function readBody(request: IncomingMessage): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    length += chunk.length;
    // Counting during the read stops an oversized body before it is held whole, whatever length
    // its headers announce.
    if (length > MAX_BODY_BYTES) throw new Refusal(413, "Too large");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export async function readJsonBody(request: IncomingMessage): Promise<ValueRecord> {
  const body = parseJson((await readBody(request)).toString("utf8"));
  // Callers then find missing fields instead of having to handle a body of the wrong shape.
  return isRecord(body) ? body : {};
}

export const textIn = (value: unknown, key: string): string => {
  const text = isRecord(value) ? value[key] : undefined;
  // Other types aren't converted: a number 5 gives an empty text, not "5".
  return typeof text === "string" ? text : "";
};

/**
 * A string goes out as it is, so it must already be JSON.
 */
export const sendJson = (response: ServerResponse, value: unknown, status = 200): void =>
  void response
    .writeHead(status, { "Content-Type": "application/json" })
    .end(typeof value === "string" ? value : JSON.stringify(value));

/** Aborts when the caller has hung up. */
export function hangUpSignal(response: ServerResponse): AbortSignal {
  const abort = new AbortController();
  // "close" also follows a response that ended normally, so the signal aborts then too.
  response.on("close", () => abort.abort());
  return abort.signal;
}

/** Answers the request, or leaves it to another. */
export type Route = (
  url: URL,
  request: IncomingMessage,
  response: ServerResponse,
) => Promise<void> | undefined;
