import * as http from "node:http";
import { onSlept } from "@corvane/client-sdk/async/sleep.ts";
import { MAX_MODEL_SILENCE_MS } from "@corvane/client-sdk/agentRuntime/modelGateway.ts";
import { isPassingModelFailure } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import type { ProviderFailureCode } from "@corvane/client-sdk/modelProviders/providerFailures.ts";
import { modelRefusalIn } from "@corvane/client-sdk/modelProviders/refusalSigns.ts";
import { isLoopback, isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { ApiError } from "../../module.ts";
import { authorization, type Upstream } from "./endpoints.ts";

const MAX_RESPONSE_BYTES = 64 * 1024 * 1024;

/** What providers say, as it stands in our own codes. */
export type ProviderRefusal =
  Extract<ProviderFailureCode, `MODEL_PROVIDER_${string}`> extends `MODEL_PROVIDER_${infer Refusal}`
    ? Refusal
    : never;

/** Never includes the provider's message: providers echo keys. */
export class ProviderFailure extends ApiError {
  readonly providerStatus: number | undefined;

  constructor(code: ProviderFailureCode, providerStatus?: number) {
    super(424, code);
    this.providerStatus = providerStatus;
  }
}

export const UNREACHABLE = "MODEL_PROVIDER_UNREACHABLE";

export function unexpectedResponse(): never {
  throw new ProviderFailure("MODEL_PROVIDER_UNEXPECTED_RESPONSE");
}

export function statusFailure(status: number, body = ""): ProviderFailure {
  const isJson = isRecord(parseJson(body));
  const failure = (code: ProviderRefusal) => new ProviderFailure(`MODEL_PROVIDER_${code}`, status);
  const refusal = modelRefusalIn(body);
  // Some providers report a wrong key as a bad request.
  const blamesKey = (status === 400 || status === 422) && /api.?key|token.invalid/i.test(body);
  // A limit on the account's spending comes as a bad request, and lasts.
  const isSpent = status === 400 && refusal === "MODEL_USAGE_LIMITED";
  if (status === 402 || refusal === "MODEL_BALANCE_EMPTY" || isSpent) return failure("BALANCE_EMPTY");
  if (status === 401 || status === 403 || blamesKey) return failure("AUTHENTICATION_FAILED");
  if (status === 429) return failure("QUOTA_EXCEEDED");
  if (status >= 502 || (status === 500 && isPassingModelFailure(refusal ?? "MODEL_OVERLOADED")))
    return failure("UNREACHABLE");
  if (status === 413 || refusal === "MODEL_CONVERSATION_TOO_LONG") return failure("INPUT_TOO_LONG");
  if (!isJson || status < 400) return failure("UNEXPECTED_RESPONSE");
  if (refusal === "MODEL_NOT_FOUND" || /model.{0,200}(?:not.?found|not.exist)/i.test(body))
    return failure("MODEL_NOT_AVAILABLE");
  return failure(status === 404 ? "UNEXPECTED_RESPONSE" : "REQUEST_REJECTED");
}

export interface ProviderRequest {
  readonly url: URL;
  readonly headers?: Readonly<Record<string, string>>;
  /** Makes it a POST. */
  readonly body?: string | Uint8Array | undefined;
}

const agents = new Map<string, http.Agent>();

// Nobody answers on their connections any more. What waits for an answer learns it at once.
onSlept(() => {
  for (const agent of agents.values()) agent.destroy();
  agents.clear();
});

/** Some networks have no way out but a proxy, which the environment names. None leads back to this computer. */
export async function transportFor(
  url: URL,
): Promise<{ request: typeof http.request; agent: http.Agent | undefined }> {
  const isSecure = url.protocol === "https:" || url.protocol === "wss:";
  const { request, Agent } = isSecure ? await import("node:https") : http;
  if (isLoopback(url)) return { request, agent: undefined };
  const agent = agents.get(url.protocol) ?? new Agent({ keepAlive: true, proxyEnv: process.env });
  agents.set(url.protocol, agent);
  return { request, agent };
}

/** Packets that a network drops would keep a request waiting for minutes. */
const CONNECT_MS = 15_000;

function limitWaiting(sent: http.ClientRequest): void {
  // Some servers take a request and never answer.
  sent.setTimeout(MAX_MODEL_SILENCE_MS, () => sent.destroy(new Error("No answer in time.")));
  sent.once("socket", (socket) => {
    if (!socket.connecting) return;
    const timer = setTimeout(() => sent.destroy(new Error("No connection in time.")), CONNECT_MS);
    for (const event of ["connect", "close"]) socket.once(event, () => clearTimeout(timer));
  });
}

/** Follows no redirect, so the key goes to the configured address and nowhere else. The signal may limit the time of the answer. */
export async function send(outgoing: ProviderRequest, signal: AbortSignal): Promise<http.IncomingMessage> {
  const { url, headers, body } = outgoing;
  const { request, agent } = await transportFor(url);
  const { promise, resolve, reject } = Promise.withResolvers<http.IncomingMessage>();
  const sent = request(url, {
    method: body === undefined ? "GET" : "POST",
    agent,
    signal,
    headers: { ...headers },
  });
  sent.on("response", resolve).on("error", (failure: NodeJS.ErrnoException) => {
    // The provider closed a connection that was kept for later just when this request took it.
    if (sent.reusedSocket && failure.code === "ECONNRESET" && !hasResponse)
      send(outgoing, signal).then(resolve, reject);
    else reject(failure);
  });
  limitWaiting(sent);
  let hasResponse = false;
  sent.once("response", () => (hasResponse = true)).end(body);
  return promise;
}

export async function readBody(response: http.IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of response as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > MAX_RESPONSE_BYTES) unexpectedResponse();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** The body of a successful response; everything else is a `ProviderFailure`. */
export async function requestBytes(
  request: ProviderRequest,
  signal: AbortSignal,
  onRedirect?: (location: string) => Promise<Buffer>,
): Promise<Buffer> {
  try {
    const response = await send(request, signal);
    const body = await readBody(response);
    const { statusCode = 502, headers } = response;
    if (statusCode < 300) return body;
    if (statusCode < 400 && headers.location && onRedirect) return await onRedirect(headers.location);
    throw statusFailure(statusCode, body.toString("utf8", 0, 10_000));
  } catch (failure) {
    throw failure instanceof ProviderFailure ? failure : new ProviderFailure(UNREACHABLE);
  }
}

export const requestJson = async (request: ProviderRequest, signal: AbortSignal): Promise<unknown> =>
  parseJson((await requestBytes(request, signal)).toString()) ?? unexpectedResponse();

export const jsonRequest = (
  upstream: Upstream,
  url: URL,
  body: object,
  headers = authorization(upstream),
): ProviderRequest => ({
  url,
  headers: { Accept: "application/json", "Content-Type": "application/json", ...headers },
  body: JSON.stringify(body),
});
