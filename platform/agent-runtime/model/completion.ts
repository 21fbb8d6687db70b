/*
 * Posts a JSON body to a model route and builds one ModelResponse from the reply, read whole or as
 * server-sent events. The bytes of a 200 reply pass through a size count, then decoding or event
 * parsing, then the ResponseReader, whose result is taken once the input has ended. Failures meet
 * in one catch block that sorts them in a fixed order: aborted signal, idle timeout, ModelFailure,
 * and anything else as unreachable.
 */
import { request, type IncomingMessage } from "node:http";
import { StringDecoder } from "node:string_decoder";
import {
  MAX_MODEL_RESPONSE_BYTES,
  RESPONSE_TOO_LARGE,
} from "@corvane/client-sdk/agentRuntime/modelGateway.ts";
import { readServerSentEvents } from "@corvane/client-sdk/text/serverSentEvents.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { ModelSettings } from "../sessions/settings.ts";
import { ResponseReader, type Listener, type ModelResponse } from "./response.ts";
import { ModelFailure, ModelSilence, readFailure } from "./failure.ts";

const MAX_ERROR_BODY_LENGTH = 65_536;

/**
 * Takes any source of buffers, so it can decode the response itself or the counted body from
 * readBody. Characters split between chunks are joined by the decoder.
 */
async function* readText(body: AsyncIterable<Buffer>): AsyncGenerator<string> {
  const decoder = new StringDecoder("utf8");
  for await (const chunk of body) yield decoder.write(chunk);
}

/** Converts an error response of the gateway or the provider, keeping its message. */
async function refusalOf(response: IncomingMessage): Promise<ModelFailure> {
  const { statusCode: status = 0, headers } = response;
  let text = "";
  for await (const chunk of readText(response)) {
    text += chunk;
    // Checked after appending, so the text can exceed the limit by part of one chunk.
    if (text.length > MAX_ERROR_BODY_LENGTH) break;
  }
  return readFailure(status, parseJson(text), { text, retryAfter: headers["retry-after"] });
}

/**
 * The gateway breaks the connection before the chunk that would pass its cap. A break that late is
 * not retried: the next response would be as long, and as expensive.
 */
async function* readBody(response: IncomingMessage): AsyncGenerator<Buffer> {
  let size = 0;
  try {
    for await (const chunk of response as AsyncIterable<Buffer>) {
      size += chunk.length;
      yield chunk;
    }
  } catch (failure) {
    // The count stops short of the cap because the chunk that would pass it never arrives. With a
    // cap of 1,000 bytes, a break after 751 would count as too long, while one after 750 is
    // rethrown unchanged.
    throw size > MAX_MODEL_RESPONSE_BYTES * 0.75
      ? new ModelFailure("MODEL_ANSWER_TOO_LONG", RESPONSE_TOO_LARGE)
      : failure;
  }
}

async function readResponse(response: IncomingMessage, listener: Listener): Promise<ModelResponse> {
  const reader = new ResponseReader(listener);
  if (!response.headers["content-type"]?.startsWith("text/event-stream")) {
    let text = "";
    for await (const chunk of readText(readBody(response))) text += chunk;
    const body = parseJson(text);
    // An error sent with status 200 is raised before the finish check, which would otherwise hide
    // its message behind a general one.
    if (isRecord(body) && isRecord(body.error)) throw readFailure(undefined, body);
    if (isRecord(body)) reader.read(body);
    if (!reader.isFinished) throw new ModelFailure("MODEL_UNREACHABLE", "MODEL_ANSWER_UNREADABLE");
    return reader.end();
  }
  let isDone = false;
  for await (const { event, data } of readServerSentEvents(readBody(response))) {
    // Once set, this stays true, so events after the end marker are still drained but no longer
    // parsed.
    isDone ||= data.trim() === "[DONE]";
    if (isDone || event === "ping" || !data.trim()) continue;
    const chunk = parseJson(data);
    // Skipping it would silently drop part of the response.
    if (!isRecord(chunk)) throw new ModelFailure("MODEL_UNREACHABLE", "MODEL_STREAM_EVENT_INVALID");
    if (isRecord(chunk.error)) throw readFailure(undefined, chunk);
    reader.read(chunk);
  }
  // A clean close of the connection proves nothing by itself; the end marker or a finished reader
  // has to confirm that the response is complete.
  if (!isDone && !reader.isFinished)
    throw new ModelFailure("MODEL_UNREACHABLE", "MODEL_STREAM_ENDED_BEFORE_DONE");
  return reader.end();
}

/** Sends one request through the gateway. What arrives is passed on at once. */
export async function requestCompletion(
  { baseUrl, apiKey, idleTimeoutMs }: ModelSettings,
  route: string,
  body: object,
  listener: Listener,
  signal: AbortSignal,
): Promise<ModelResponse> {
  // A buffer, so that its length is the byte count that content-length needs.
  const content = Buffer.from(JSON.stringify(body));
  let isSilent = false;
  try {
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      const sent = request(`${baseUrl}${route}`, {
        method: "POST",
        signal,
        timeout: idleTimeoutMs,
        headers: {
          authorization: `Bearer ${apiKey}`,
          "content-type": "application/json",
          "content-length": content.length,
          accept: "text/event-stream, application/json",
        },
      });
      sent.on("response", resolve).on("error", reject);
      sent.on("timeout", () => {
        // Destroying the request surfaces as an ordinary connection error, during the wait for
        // headers or later while reading. The flag keeps the real cause for the catch block.
        isSilent = true;
        sent.destroy();
      });
      sent.end(content);
    });
    if (response.statusCode !== 200) throw await refusalOf(response);
    return await readResponse(response, listener);
  } catch (failure) {
    // The order matters: a cancelled request throws the signal's own reason even if the timeout
    // has fired too, and silence is told apart before the error is looked at.
    signal.throwIfAborted();
    if (isSilent) throw new ModelSilence();
    if (failure instanceof ModelFailure) throw failure;
    // System errors carry a code such as ECONNRESET; others fall back to their message.
    const { code, message } = failure as NodeJS.ErrnoException;
    throw new ModelFailure("MODEL_UNREACHABLE", code ?? message);
  }
}
