import { isCount, isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { createParser } from "eventsource-parser";
import { StreamedResponse, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { beginModelCall, type CallTokens, type ModelCall } from "../usage/services.ts";
import type { ChatRequest } from "./chatRequest.ts";
import { requireModelAllowed } from "./guardedCalls.ts";
import type { Offering } from "./offerings.ts";
import { pricingOf } from "./prices.ts";

export type ModelCallMeter = (tokens: CallTokens) => void;

/** Throws if the call is refused. */
export const beginOfferingCall = async (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  offering: Offering,
  purpose: Pick<ModelCall, "source" | "usageContext">,
): Promise<ModelCallMeter> =>
  plane.service(beginModelCall)(caller, {
    provider: offering.configuration.provider,
    model: offering.name,
    pricing: await pricingOf(plane, offering),
    ...purpose,
  });

/**
 * For speech, pictures and videos, which are paid for by other measures than tokens. Throws if the call is refused;
 * call the result once the provider has done its work.
 */
export function beginMediaCall(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  offering: Pick<Offering, "configuration" | "name">,
  messages?: () => unknown,
): () => void {
  const names = { provider: offering.configuration.provider, model: offering.name };
  requireModelAllowed(plane, caller, names, messages);
  const call = { ...names, pricing: undefined, source: "PLATFORM" } as const;
  const meter = plane.service(beginModelCall)(caller, call);
  return () => meter({ inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 });
}

const BYTES_PER_TOKEN = 3.5;
const BYTES_PER_PICTURE = 3500;

const utf8Bytes = (text: string) => Buffer.byteLength(text);

/** Of a text from `parseBytes`. Only what was escaped is more than a byte there. */
const parsedBytes = (text: string) => text.length + 2 * (text.match(/[^\0-\xff]/g)?.length ?? 0);

export function textBytes(value: unknown, sizeOf = utf8Bytes): number {
  if (isString(value)) return sizeOf(value);
  if (typeof value !== "object" || value === null) return 0;
  return Object.entries(value).reduce((sum, [key, each]) => {
    if (key === "image_url") return sum + BYTES_PER_PICTURE;
    // Models read the tools' schemas as they are.
    return sum + textBytes(key === "tools" ? JSON.stringify(each) : each, sizeOf);
  }, 0);
}

const countedOrEstimated = (counted: unknown, bytes: () => number) =>
  isCount(counted) ? counted : Math.ceil(bytes() / BYTES_PER_TOKEN);

/** `usage` is that of chat completions, whose prompt includes what was cached. Not every provider counts. */
export function countTokens(usage: unknown, questionBytes: () => number, outputBytes: number): CallTokens {
  const prompt = countedOrEstimated(valueAt(usage, "prompt_tokens"), questionBytes);
  const cached = (name: string, limit: number) => {
    const tokens = valueAt(usage, "prompt_tokens_details", name);
    return isCount(tokens) ? Math.min(tokens, limit) : 0;
  };
  const cacheReadTokens = cached("cached_tokens", prompt);
  const cacheWriteTokens = cached("cache_creation_tokens", prompt - cacheReadTokens);
  return {
    inputTokens: prompt - cacheReadTokens - cacheWriteTokens,
    outputTokens: countedOrEstimated(valueAt(usage, "completion_tokens"), () => outputBytes),
    cacheReadTokens,
    cacheWriteTokens,
  };
}

/** Passes the response on and reports its tokens, also when it breaks off. */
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
    const passed: (string | Uint8Array)[] = [];
    function readPassed(): void {
      for (const chunk of passed.splice(0)) {
        const text = isString(chunk) ? chunk : decoder.decode(chunk, { stream: true });
        if (isStream) parser.feed(text);
        else whole += text;
      }
    }
    try {
      for await (const chunk of response.chunks) {
        // The agent doesn't wait for the counting.
        if (passed.push(chunk) === 1) setImmediate(readPassed);
        yield chunk;
      }
    } finally {
      readPassed();
      read(whole);
      meter(countTokens(usage, () => textBytes(chat.parseBytes(), parsedBytes), outputBytes));
    }
  }
  return new StreamedResponse(response.status, response.headers, chunks());
}
