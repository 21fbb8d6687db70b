import { request as requestInClear, type IncomingMessage } from "node:http";
import { Refusal, StreamedAnswer } from "../module.ts";
import type { ModelProvider } from "./providers.ts";

/** A refusal in the protocol's own words. */
export const chatRefusal = (status: number, code: string): StreamedAnswer =>
  new StreamedAnswer(status, { "Content-Type": "application/json; charset=utf-8" }, [
    JSON.stringify({ error: { code, message: code } }),
  ]);

/** Without a time limit: a model may think for as long as whoever asked it waits. */
async function send(provider: ModelProvider, content: string, left: AbortSignal): Promise<IncomingMessage> {
  const { baseUrl, apiKey } = provider;
  const url = new URL(`${baseUrl.replace(/\/$/, "")}/chat/completions`);
  const request = url.protocol === "https:" ? (await import("node:https")).request : requestInClear;
  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  const sent = request(url, {
    method: "POST",
    signal: left,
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
    if (isStale) send(provider, content, left).then(resolve, reject);
    else reject(failure);
  });
  sent.end(content);
  return promise;
}

const UNREACHABLE = "MODEL_PROVIDER_UNREACHABLE";

async function* piecesOf(answer: IncomingMessage): AsyncGenerator<Uint8Array> {
  try {
    yield* answer as AsyncIterable<Buffer>;
  } catch {
    throw new Refusal(502, UNREACHABLE);
  }
}

/** Passes a conversation on as it is, and the provider's answer as it comes. */
export async function forwardChat(
  provider: ModelProvider,
  chat: object,
  left: AbortSignal,
): Promise<StreamedAnswer> {
  let answer: IncomingMessage;
  try {
    answer = await send(provider, JSON.stringify(chat), left);
  } catch {
    left.throwIfAborted();
    return chatRefusal(502, UNREACHABLE);
  }
  const { statusCode = 502, headers } = answer;
  const retryAfter = headers["retry-after"];
  // To clients a 401 says that their own login is over.
  return new StreamedAnswer(
    statusCode === 401 ? 403 : statusCode,
    {
      "Content-Type": headers["content-type"] ?? "application/json",
      ...(retryAfter !== undefined && { "Retry-After": retryAfter }),
    },
    piecesOf(answer),
  );
}
