import type { IncomingMessage } from "node:http";
import { isDeepStrictEqual } from "node:util";
import { modelRefusalIn } from "@corvane/client-sdk/modelProviders/refusalSigns.ts";
import { isRecord, parseGivenJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { createParser } from "eventsource-parser";
import { ApiError, StreamedResponse } from "../../module.ts";
import { ChatRequest } from "../chatRequest.ts";
import { Adjustments } from "./chat/adjustments.ts";
import type { ChatProtocol } from "./chat/chat.ts";
import { completions } from "./chat/completions.ts";
import { chatError, MOVED, readError, retryAfter } from "./chat/errors.ts";
import { protocolFor, type ChatRoute } from "./chat/protocols.ts";
import { StreamWriter, WholeWriter, type ChatAnswer, type ChatWriter } from "./chat/writer.ts";
import type { Upstream } from "./endpoints.ts";
import { ProviderFailure, readBody, send, statusFailure, unexpectedResponse, UNREACHABLE } from "./http.ts";

export { chatError } from "./chat/errors.ts";

const KEY_REFUSED = "MODEL_PROVIDER_AUTHENTICATION_FAILED";

interface Answer {
  readonly response: IncomingMessage;
  readonly status: number;
  /** Of a refusal, which is short. */
  readonly refusal: string;
}

/** Sends a conversation, again without what the provider can't take. */
async function ask(
  { protocol, upstream, isOwnServer }: ChatRoute,
  chat: ChatRequest,
  signal: AbortSignal,
): Promise<Answer> {
  const adjustments = new Adjustments(upstream, chat, isOwnServer);
  let { url, headers, body } = protocol.request(upstream, chat, adjustments);
  for (;;) {
    const response = await send(
      {
        url,
        headers: {
          Accept: "text/event-stream, application/json",
          "Content-Type": "application/json",
          ...headers,
        },
        body,
      },
      signal,
    );
    const { statusCode: status = 502 } = response;
    if (status < 400) {
      adjustments.remember();
      return { response, status, refusal: "" };
    }
    // Error messages may quote the key.
    const said = (await readBody(response)).toString();
    const refusal = upstream.apiKey === "" ? said : said.replaceAll(upstream.apiKey, "[REDACTED]");
    const isRepairable = status === 400 || status === 422;
    for (const sent = body; isDeepStrictEqual(sent, body);) {
      const adjustment = isRepairable && adjustments.adopt(refusal);
      if (!adjustment) return { response, status, refusal };
      ({ url, headers, body } = protocol.request(upstream, chat, adjustments));
      if (isDeepStrictEqual(sent, body)) adjustments.drop(adjustment);
    }
  }
}

async function* chunksOf(response: IncomingMessage): AsyncGenerator<Uint8Array> {
  try {
    yield* response as AsyncIterable<Buffer>;
  } catch {
    throw new ApiError(502, UNREACHABLE);
  }
}

/** Feeds an answer's events to the writer, and stops after each read. Throws if the answer breaks off. */
async function* translate(
  response: IncomingMessage,
  { reader }: ChatProtocol,
  writer: ChatWriter,
): AsyncGenerator<void> {
  const events = reader(writer);
  const parser = createParser({
    onEvent({ data }) {
      const event = writer.isFinished ? undefined : parseGivenJson(data);
      if (isRecord(event)) events.read(event);
    },
  });
  const decoder = new TextDecoder();
  for await (const chunk of chunksOf(response)) {
    parser.feed(decoder.decode(chunk, { stream: true }));
    yield;
  }
  events.end?.();
  yield;
  if (!writer.isFinished) throw new ApiError(502, UNREACHABLE);
}

/** A comment. Models may think for minutes, and clients give up on a silent connection. */
const STILL_WORKING = ":\n\n";

async function* streamed(
  response: IncomingMessage,
  protocol: ChatProtocol,
  model: string,
): AsyncGenerator<string> {
  const writer = new StreamWriter(model);
  for await (const _ of translate(response, protocol, writer)) {
    yield writer.take() || STILL_WORKING;
  }
}

async function readWhole(
  response: IncomingMessage,
  protocol: ChatProtocol,
  writer: WholeWriter,
): Promise<WholeWriter> {
  for await (const _ of translate(response, protocol, writer));
  return writer;
}

/** Passes a conversation on in the provider's own protocol, and the answer in that of chat completions. */
export async function forwardChat(
  given: Upstream,
  chat: ChatRequest,
  signal: AbortSignal,
): Promise<StreamedResponse> {
  const route = protocolFor(given);
  const { protocol } = route;
  try {
    const { response, status, refusal } = await ask(route, chat, signal);
    const { headers } = response;
    if (status >= 300 && status < 400) {
      response.destroy();
      return chatError(404, MOVED);
    }
    if (status >= 400) {
      const error = readError(status, refusal);
      const { code, ...rest } = error;
      const wait = retryAfter(headers, refusal, Date.now());
      // Clients treat a 401 as the end of their own login.
      return chatError(
        status === 401 ? 403 : status,
        // Some say nothing more than that.
        status === 401 && !modelRefusalIn(Object.values(error).join(" ")) ? KEY_REFUSED : code,
        rest,
        wait === undefined ? {} : { "Retry-After": wait },
      );
    }
    if (protocol === completions) {
      const type = headers["content-type"] ?? "application/json";
      return new StreamedResponse(status, { "Content-Type": type }, chunksOf(response));
    }
    if (chat.body["stream"] === true) {
      const type = { "Content-Type": "text/event-stream; charset=utf-8" };
      return new StreamedResponse(status, type, streamed(response, protocol, chat.model));
    }
    const { failure, completion } = await readWhole(response, protocol, new WholeWriter(chat.model));
    if (failure) return chatError(502, failure.code, failure);
    return new StreamedResponse(status, { "Content-Type": "application/json; charset=utf-8" }, [
      JSON.stringify(completion),
    ]);
  } catch (failure) {
    signal.throwIfAborted();
    if (failure instanceof ApiError && failure.status === 400) return chatError(400, failure.message);
    return chatError(502, UNREACHABLE);
  }
}

/** One question and its answer, as far as that has come: all of it is paid for. */
export async function answerChat(
  given: Upstream,
  content: string | readonly object[],
  signal: AbortSignal,
  options: object = {},
): Promise<ChatAnswer> {
  const route = protocolFor(given);
  const { protocol, upstream } = route;
  // Many models of known providers only stream; a custom server may not be able to.
  const stream = upstream.provider !== "CUSTOM";
  const question = { model: upstream.model, messages: [{ role: "user", content }], stream, ...options };
  const chat = new ChatRequest(Buffer.from(JSON.stringify(question)));
  try {
    const { response, status, refusal } = await ask(route, chat, signal);
    if (status >= 300) {
      response.destroy();
      throw statusFailure(status, refusal.slice(0, 10_000));
    }
    const writer = new WholeWriter(upstream.model);
    if (response.headers["content-type"]?.startsWith("text/event-stream")) {
      // What has come before it broke off is paid for, too.
      await readWhole(response, protocol, writer).catch(() => undefined);
      return writer.answer;
    }
    const completion = parseGivenJson((await readBody(response)).toString());
    if (!isRecord(completion) || !valueAt(completion, "choices", 0, "message")) unexpectedResponse();
    const events = completions.reader(writer);
    events.read(completion);
    events.end?.();
    return writer.answer;
  } catch (failure) {
    throw failure instanceof ProviderFailure ? failure : new ProviderFailure(UNREACHABLE);
  }
}

/** For whoever judges the answer: only one that has broken off is none. */
export function requireAnswer(answer: ChatAnswer): ChatAnswer {
  if (answer.flaw === UNREACHABLE) throw new ProviderFailure(UNREACHABLE);
  return answer;
}
