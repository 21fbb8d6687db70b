import { lookup as systemLookup } from "node:dns";
import * as http from "node:http";
import type { LookupFunction } from "node:net";
import { WebFailure } from "./failure.ts";
import { namedProxy, NO_PROXY, proxyFor } from "./proxyRules.ts";

const TIMEOUT_MS = 45_000;
const MAX_BYTES = 3 * 1024 * 1024;

export interface WebRequest {
  readonly url: URL;
  readonly method?: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: string | Uint8Array | undefined;
  /** Resolves the host, wherever that is done here and not by the proxy. */
  readonly lookup?: LookupFunction;
  /** What comes beyond this is not read; 3 MB unless given. */
  readonly maxBytes?: number;
  /** 45 seconds unless given. */
  readonly timeoutMs?: number;
  /** Connects without the system's proxy, which would resolve the host once more. */
  readonly isDirect?: boolean;
  /** Called with the size of each part of the body as it arrives. */
  readonly onBytes?: (length: number) => void;
}

export interface WebResponse {
  readonly status: number;
  readonly headers: http.IncomingHttpHeaders;
  readonly body: Buffer;
  /** Whether the body was longer than the request allowed. */
  readonly isCut: boolean;
}

/** The proxy through which the variables for it send requests to this URL. */
export const proxyOf = (url: URL): string | undefined => proxyFor(url, namedProxy(process.env) ?? NO_PROXY);

export const usesProxy = (url: URL): boolean => proxyOf(url) !== undefined;

/** The proxy has an address of its own, and the system may name hosts that are reached without it. */
const besideProxy =
  ({ hostname }: URL, lookup: LookupFunction): LookupFunction =>
  (host, options, done) =>
    host === hostname ? lookup(host, options, done) : systemLookup(host, options, done);

async function decoded(response: http.IncomingMessage): Promise<AsyncIterable<Buffer>> {
  if (response.headers["content-encoding"] !== "gzip") return response;
  const { createGunzip } = await import("node:zlib");
  return response.compose(createGunzip());
}

/** One request. It follows no redirect. */
export async function webRequest(
  {
    url,
    method,
    headers,
    body,
    lookup,
    maxBytes = MAX_BYTES,
    timeoutMs = TIMEOUT_MS,
    isDirect = false,
    onBytes,
  }: WebRequest,
  signal: AbortSignal,
): Promise<WebResponse> {
  const { request, Agent } = url.protocol === "https:" ? await import("node:https") : http;
  const isProxied = !isDirect && usesProxy(url);
  const agent = new Agent(
    isProxied ? { proxyEnv: process.env, ...(lookup && { lookup: besideProxy(url, lookup) }) } : { lookup },
  );
  try {
    const response = await new Promise<http.IncomingMessage>((resolve, reject) => {
      const options = {
        method,
        agent,
        headers: { "Accept-Encoding": "gzip", ...headers },
        signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
      };
      request(url, options, resolve).on("error", reject).end(body);
    });
    const chunks: Buffer[] = [];
    let length = 0;
    const isRaw = headers["Accept-Encoding"] === "identity";
    for await (const chunk of isRaw ? response : await decoded(response)) {
      chunks.push(chunk);
      onBytes?.(chunk.length);
      if ((length += chunk.length) > maxBytes) break;
    }
    return {
      status: response.statusCode ?? 502,
      headers: response.headers,
      body: Buffer.concat(chunks, Math.min(length, maxBytes)),
      isCut: length > maxBytes,
    };
  } catch {
    signal.throwIfAborted();
    throw new WebFailure("WEB_UNREACHABLE", `${url.host} could not be reached.`);
  } finally {
    agent.destroy();
  }
}
