import * as http from "node:http";
import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, StreamedResponse } from "../module.ts";
import type { ModelProvider } from "./providers.ts";

/** A refusal in the protocol's own words. */
export const chatError = (status: number, code: string): StreamedResponse =>
  new StreamedResponse(status, { "Content-Type": "application/json; charset=utf-8" }, [
    JSON.stringify({ error: { code, message: code } }),
  ]);

const agents = new Map<string, http.Agent>();

/** Some networks have no way out but a proxy, which the environment names. None leads back to this computer. */
async function roadTo(url: URL): Promise<{ request: typeof http.request; agent: http.Agent | undefined }> {
  const { protocol } = url;
  const { request, Agent } = protocol === "https:" ? await import("node:https") : http;
  if (isLoopback(url)) return { request, agent: undefined };
  const agent = agents.get(protocol) ?? new Agent({ keepAlive: true, proxyEnv: process.env });
  agents.set(protocol, agent);
  return { request, agent };
}

/** Without a time limit: a model may think for as long as whoever asked it waits. */
async function send(
  provider: ModelProvider,
  content: string,
  signal: AbortSignal,
): Promise<http.IncomingMessage> {
  const { baseUrl, apiKey } = provider;
  // Many copy the whole address from their provider's page.
  const url = new URL(`${baseUrl.replace(/(?:\/chat\/completions)?\/*$/, "")}/chat/completions`);
  const { request, agent } = await roadTo(url);
  const { promise, resolve, reject } = Promise.withResolvers<http.IncomingMessage>();
  const sent = request(url, {
    method: "POST",
    agent,
    signal,
    headers: {
      Accept: "text/event-stream, application/json",
      "Content-Type": "application/json",
      "Content-Length": Buffer.byteLength(content),
      ...(apiKey !== undefined && { Authorization: `Bearer ${apiKey}` }),
    },
  });
  sent.on("response", resolve).on("error", (failure: NodeJS.ErrnoException) => {
    // The provider closed a connection that was kept for later just when this request took it.
    const isStale = sent.reusedSocket && failure.code === "ECONNRESET";
    if (isStale) send(provider, content, signal).then(resolve, reject);
    else reject(failure);
  });
  sent.end(content);
  return promise;
}

const UNREACHABLE = "MODEL_PROVIDER_UNREACHABLE";

async function* piecesOf(answer: http.IncomingMessage): AsyncGenerator<Uint8Array> {
  try {
    yield* answer as AsyncIterable<Buffer>;
  } catch {
    throw new ApiError(502, UNREACHABLE);
  }
}

/** Passes a conversation on as it is, and the provider's answer as it comes. */
export async function forwardChat(
  provider: ModelProvider,
  chat: object,
  signal: AbortSignal,
): Promise<StreamedResponse> {
  let answer: http.IncomingMessage;
  try {
    answer = await send(provider, JSON.stringify(chat), signal);
  } catch {
    signal.throwIfAborted();
    return chatError(502, UNREACHABLE);
  }
  const { statusCode = 502, headers } = answer;
  // The key goes to the address that was set up, and nowhere else.
  if (statusCode >= 300 && statusCode < 400) {
    answer.destroy();
    return chatError(404, "MODEL_PROVIDER_MOVED");
  }
  const retryAfter = headers["retry-after"];
  // To clients a 401 says that their own login is over.
  return new StreamedResponse(
    statusCode === 401 ? 403 : statusCode,
    {
      "Content-Type": headers["content-type"] ?? "application/json",
      ...(retryAfter !== undefined && { "Retry-After": retryAfter }),
    },
    piecesOf(answer),
  );
}
