import type { ModelSelection } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { isCount, isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { createParser } from "eventsource-parser";
import { StreamedResponse, type WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { ChatRequest } from "./chatRequest.ts";

export interface CallTokens {
  readonly inputTokens: number;
  readonly outputTokens: number;
}

export type ModelCallMeter = (tokens: CallTokens) => void;

/** Provided by the domain that owns agents, for calls that name a worker. Throwing refuses the call. */
export const modelCallMeters =
  serviceKey<
    (caller: WorkspaceCaller, usageContext: unknown, model: ModelSelection) => ModelCallMeter | undefined
  >("modelCallMeters");

const BYTES_PER_TOKEN = 3.5;
const BYTES_PER_PICTURE = 3500;

function textBytes(value: unknown): number {
  if (isString(value)) return Buffer.byteLength(value);
  if (typeof value !== "object" || value === null) return 0;
  return Object.entries(value).reduce(
    (sum, [key, each]) => sum + (key === "image_url" ? BYTES_PER_PICTURE : textBytes(each)),
    0,
  );
}

const countedOrEstimated = (counted: unknown, bytes: () => number) =>
  isCount(counted) ? counted : Math.ceil(bytes() / BYTES_PER_TOKEN);

/** Passes the response on and reports its tokens, also when it breaks off. Not every provider counts them. */
export function metered(
  response: StreamedResponse,
  chat: ChatRequest,
  meter: ModelCallMeter,
): StreamedResponse {
  if (response.status >= 400) return response;
  const isStream = response.headers["Content-Type"]?.includes("text/event-stream") === true;
  let usage: unknown;
  let outputBytes = 0;
  function read(json: string): void {
    const part = parseJson(json);
    usage = valueAt(part, "usage") ?? usage;
    outputBytes += textBytes(valueAt(part, "choices", 0, isStream ? "delta" : "message"));
  }
  async function* chunks() {
    const decoder = new TextDecoder();
    const parser = createParser({ onEvent: ({ data }) => read(data) });
    let whole = "";
    try {
      for await (const chunk of response.chunks) {
        const text = isString(chunk) ? chunk : decoder.decode(chunk, { stream: true });
        if (isStream) parser.feed(text);
        else whole += text;
        yield chunk;
      }
    } finally {
      read(whole);
      meter({
        inputTokens: countedOrEstimated(valueAt(usage, "prompt_tokens"), () => textBytes(chat.parse())),
        outputTokens: countedOrEstimated(valueAt(usage, "completion_tokens"), () => outputBytes),
      });
    }
  }
  return new StreamedResponse(response.status, response.headers, chunks());
}
