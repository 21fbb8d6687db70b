import { lookup } from "node:dns/promises";
import type { IncomingHttpHeaders } from "node:http";
import type { WebResponse } from "@corvane/web/http.ts";
import { requestPublicOnce, type PublicRequest } from "@corvane/web/publicRequest.ts";
import { captureFailure } from "../failure.ts";
import { captureUrl, publicAddress, withoutFragment } from "./addresses.ts";

export const userAgent = "Corvane-Knowledge/1.0";

/** Longer than any capture, whose signal ends a request. */
const TIMEOUT_MS = 600_000;

export interface SafeResponse {
  readonly status: number;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
}

export interface SafeGetOptions {
  /** Finds the IPv4 addresses of a host; the system's resolver unless given. */
  readonly resolve?: (host: string) => Promise<readonly string[]>;
  /** Sends the request to this address, whatever its host resolves to by now. */
  readonly connect?: (request: PublicRequest, address: string, signal: AbortSignal) => Promise<WebResponse>;
  /** Called with the size of each part of the body. What it throws ends the request. */
  readonly onBytes?: (length: number) => void;
}

/** Fails with a capture code, or with the signal's reason. */
export type SafeGet = (
  value: string | URL,
  maximum: number,
  signal: AbortSignal,
  options?: SafeGetOptions,
) => Promise<SafeResponse>;

export const systemResolve = async (host: string) =>
  (await lookup(host, { all: true, family: 4 })).map(({ address }) => address);

export const connectPublic = (request: PublicRequest, address: string, signal: AbortSignal) =>
  requestPublicOnce(request, signal, { resolve: async () => [{ address, family: 4 }] });

/** The one way by which a capture reads from the network. It follows no redirect and decompresses nothing. */
export const safeGet: SafeGet = async (
  value,
  maximum,
  signal,
  { resolve = systemResolve, connect = connectPublic, onBytes } = {},
) => {
  const url = withoutFragment(captureUrl(value));
  signal.throwIfAborted();
  const addresses = await resolve(url.hostname).catch(() => {
    throw captureFailure("sourceUnavailable");
  });
  signal.throwIfAborted();
  // One private address among public ones is how a host lures its reader into the local network.
  if (addresses.length === 0 || !addresses.every(publicAddress)) throw captureFailure("sourceAddressDenied");

  const refusal = new AbortController();
  const either = AbortSignal.any([signal, refusal.signal]);
  const request: PublicRequest = {
    url,
    headers: { "User-Agent": userAgent, "Accept-Encoding": "identity", Accept: "*/*" },
    maxBytes: maximum,
    timeoutMs: TIMEOUT_MS,
    isDirect: true,
    onBytes(length) {
      try {
        onBytes?.(length);
      } catch (reason) {
        refusal.abort(reason);
      }
    },
  };
  for (const address of addresses) {
    const response = await connect(request, address, either).catch(() => undefined);
    either.throwIfAborted();
    if (response?.isCut) throw captureFailure("sourceTooLarge");
    if (response) return { status: response.status, headers: response.headers, body: response.body };
  }
  throw captureFailure("sourceUnavailable");
};
