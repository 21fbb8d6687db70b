/*
 * Posts a JSON body to a model route and turns the reply into one ModelAnswer or a ModelFailure. A
 * status other than 200 goes to the refusal path. Otherwise an AnswerReader gets the reply, either
 * whole or line by line from an event stream, and calls the listener as text and thoughts come in.
 * Failures from both paths meet in one catch block, where an aborted signal takes precedence.
 */
import { request, type IncomingMessage } from "node:http";
import { StringDecoder } from "node:string_decoder";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { ModelSettings } from "../sessions/settings.ts";
import { AnswerReader, type Listener, type ModelAnswer } from "./answer.ts";
import { ModelFailure } from "./failure.ts";

const LONGEST_REFUSAL = 65_536;
const LONGEST_REASON = 500;
const PASSING_STATUSES = new Set([408, 425, 429, 500, 502, 503, 504, 529]);
const DENIED_STATUSES = new Set([401, 402, 403, 404]);
const TOO_LONG = /context.{0,20}(?:length|window|size)|maximum context|too many tokens|prompt is too long/i;

/**
 * The decoder holds back the bytes of a character that a chunk border cuts: an "é" split over two
 * chunks comes out whole with the second.
 */
async function* readText(response: IncomingMessage): AsyncGenerator<string> {
  const decoder = new StringDecoder("utf8");
  for await (const chunk of response as AsyncIterable<Buffer>) yield decoder.write(chunk);
}

/** Why the gateway or the provider behind it refused, in its own words. */
async function refusalOf(response: IncomingMessage): Promise<ModelFailure> {
  const { statusCode: status = 0, headers } = response;
  let text = "";
  for await (const piece of readText(response)) {
    text += piece;
    // Leaving the loop early also destroys the response, so the rest of an oversized body is not
    // read.
    if (text.length > LONGEST_REFUSAL) break;
  }
  const body = parseJson(text);
  // Without an error record in the body the message is just the status, such as "HTTP 502".
  const error = isRecord(body) && isRecord(body.error) ? body.error : {};
  const reason = [error.message, error.code].find((value) => typeof value === "string");
  const message = `HTTP ${status} ${reason?.slice(0, LONGEST_REASON) ?? ""}`.trim();
  if (PASSING_STATUSES.has(status)) {
    // A wait needs a positive number of seconds: "3" gives 3000 ms, while a missing header or an
    // HTTP date becomes NaN and gives undefined.
    const seconds = Number(headers["retry-after"]);
    return new ModelFailure("unreachable", message, seconds > 0 ? seconds * 1_000 : undefined);
  }
  if (DENIED_STATUSES.has(status)) return new ModelFailure("denied", message);
  // The pattern runs over the raw text, not just the reason picked above, so wording in other
  // fields counts too.
  return new ModelFailure(status < 500 && TOO_LONG.test(text) ? "too-long" : "refused", message);
}

async function readAnswer(response: IncomingMessage, listener: Listener): Promise<ModelAnswer> {
  const reader = new AnswerReader(listener);
  if (!response.headers["content-type"]?.startsWith("text/event-stream")) {
    let text = "";
    for await (const piece of readText(response)) text += piece;
    const body = parseJson(text);
    if (isRecord(body)) reader.read(body);
    if (!reader.isFinished) throw new ModelFailure("unreachable", "MODEL_ANSWER_UNREADABLE");
    return reader.end();
  }
  const lines = new LineSplitter();
  let isDone = false;
  for await (const piece of readText(response)) {
    lines.append(piece);
    for (let line = lines.next(); line !== undefined; line = lines.next()) {
      if (!line.startsWith("data:")) continue;
      const text = line.slice("data:".length).trim();
      isDone ||= text === "[DONE]";
      const data = parseJson(text);
      if (isRecord(data) && isRecord(data.error)) {
        throw new ModelFailure("unreachable", String(data.error.message ?? data.error.code));
      }
      if (isRecord(data)) reader.read(data);
    }
  }
  // Either the end marker or a finish reason will do. With neither, a stream that closed quietly
  // would pass off a partial answer as a whole one.
  if (!isDone && !reader.isFinished) throw new ModelFailure("unreachable", "MODEL_STREAM_ENDED_BEFORE_DONE");
  return reader.end();
}

/** Sends one request through the gateway. What arrives is passed on at once. */
export async function askModel(
  { baseUrl, apiKey, idleTimeoutMs }: ModelSettings,
  route: string,
  body: object,
  listener: Listener,
  signal: AbortSignal,
): Promise<ModelAnswer> {
  // Encoded up front because content-length counts bytes, not characters: "é" is one character but
  // two bytes.
  const content = Buffer.from(JSON.stringify(body));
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
      // Node merely reports the idle socket; without destroying the request the wait would go on.
      sent.on("timeout", () => sent.destroy(new Error("ETIMEDOUT")));
      sent.end(content);
    });
    if (response.statusCode !== 200) throw await refusalOf(response);
    // Awaited here so that a failure while reading also reaches the catch block.
    return await readAnswer(response, listener);
  } catch (failure) {
    // An abort makes the request fail as well. Checked later, a cancelled request would be
    // reported as unreachable.
    signal.throwIfAborted();
    if (failure instanceof ModelFailure) throw failure;
    const { code, message } = failure as NodeJS.ErrnoException;
    throw new ModelFailure("unreachable", code ?? message);
  }
}
