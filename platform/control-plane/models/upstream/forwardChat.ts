import type { IncomingMessage } from "node:http";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, StreamedResponse } from "../../module.ts";
import type { ChatRequest } from "../chatRequest.ts";
import { compatibleUrl, type Upstream } from "./endpoints.ts";
import {
  readBody,
  requestJson,
  send,
  unexpectedResponse,
  UNREACHABLE,
  type ProviderRequest,
} from "./http.ts";

/** An error in the chat-completions protocol's own form. */
export const chatError = (status: number, code: string): StreamedResponse =>
  new StreamedResponse(status, { "Content-Type": "application/json; charset=utf-8" }, [
    JSON.stringify({ error: { code, message: code } }),
  ]);

const chatRequest = (upstream: Upstream, body: string | Uint8Array): ProviderRequest => ({
  url: compatibleUrl(upstream, "/chat/completions"),
  headers: {
    Accept: "text/event-stream, application/json",
    "Content-Type": "application/json",
    Authorization: `Bearer ${upstream.apiKey}`,
  },
  body,
});

async function* chunksOf(response: IncomingMessage): AsyncGenerator<Uint8Array> {
  try {
    yield* response as AsyncIterable<Buffer>;
  } catch {
    throw new ApiError(502, UNREACHABLE);
  }
}

/** Passes a conversation on as it is, and the provider's response as it comes. */
export async function forwardChat(
  upstream: Upstream,
  chat: ChatRequest,
  signal: AbortSignal,
): Promise<StreamedResponse> {
  try {
    const response = await send(chatRequest(upstream, chat.withModel(upstream.model)), signal);
    const { statusCode = 502, headers } = response;
    if (statusCode >= 300 && statusCode < 400) {
      response.destroy();
      return chatError(404, "MODEL_PROVIDER_MOVED");
    }
    const retryAfter = headers["retry-after"];
    return new StreamedResponse(
      // Clients treat a 401 as the end of their own login.
      statusCode === 401 ? 403 : statusCode,
      {
        "Content-Type": headers["content-type"] ?? "application/json",
        ...(retryAfter !== undefined && { "Retry-After": retryAfter }),
      },
      // Error messages may quote the key.
      statusCode < 400
        ? chunksOf(response)
        : [(await readBody(response)).toString().replaceAll(upstream.apiKey, "[REDACTED]")],
    );
  } catch {
    signal.throwIfAborted();
    return chatError(502, UNREACHABLE);
  }
}

/** One question and the whole text of its answer, for the control plane's own use. */
export async function completeChat(
  upstream: Upstream,
  content: string | readonly object[],
  signal: AbortSignal,
  options: object = {},
): Promise<string> {
  const response = await requestJson(
    chatRequest(
      upstream,
      JSON.stringify({
        messages: [{ role: "user", content }],
        stream: false,
        ...options,
        model: upstream.model,
      }),
    ),
    signal,
  );
  const message = valueAt(response, "choices", 0, "message") ?? unexpectedResponse();
  const text = valueAt(message, "content");
  return isString(text) ? text : "";
}
