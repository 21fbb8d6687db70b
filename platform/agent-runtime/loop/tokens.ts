import type { ModelResponse } from "../model/response.ts";
import type { ContextUsage, ModelCallUsage } from "../protocol/updates.ts";
import type { Message } from "../sessions/messages.ts";
import type { ModelSettings } from "../sessions/settings.ts";

/** Holds for Latin letters as for Chinese characters, of which one takes three bytes. */
const BYTES_PER_TOKEN = 3.5;
const TOKENS_PER_PICTURE = 1_000;
const TOKENS_PER_MESSAGE = 4;

export const tokensOfText = (text: string): number => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN);

const CUT = "\n[… left out for lack of room …]\n";
/** In tokens. Where less has room, the mark would take the place of the text. */
const MIN_MARKED = 50;

/** Truncates a string in the middle, and says so: a mere "…" is read over, and the rest taken for all. */
export function shorten(text: string, tokens: number): string {
  const size = tokensOfText(text);
  if (size <= tokens) return text;
  const [cut, room] = tokens < MIN_MARKED ? ["\n…\n", tokens] : [CUT, tokens - tokensOfText(CUT)];
  const half = Math.max(Math.floor((text.length * room) / size / 2), 1);
  return text.slice(0, half) + cut + text.slice(-half);
}

const counted = new WeakMap<Message, number>();

/** An estimate; a message never changes, so it is made once. */
export function tokensOf(message: Message): number {
  const known = counted.get(message);
  if (known !== undefined) return known;
  const extra =
    message.role === "user"
      ? (message.images?.length ?? 0) * TOKENS_PER_PICTURE
      : message.role === "assistant"
        ? message.tools.reduce((sum, { input }) => sum + tokensOfText(input), 0)
        : 0;
  const tokens = TOKENS_PER_MESSAGE + tokensOfText(message.text) + extra;
  counted.set(message, tokens);
  return tokens;
}

export const tokensOfAll = (messages: readonly Message[]): number =>
  messages.reduce((sum, message) => sum + tokensOf(message), 0);

export function usageOf(settings: ModelSettings, tokens: number, estimated: boolean): ContextUsage {
  const { contextTokens, autoCompact, compactPercent } = settings;
  const usedTokens = Math.min(Math.round(tokens), contextTokens);
  const usedPercent = (usedTokens / contextTokens) * 100;
  return {
    usedTokens,
    limitTokens: contextTokens,
    remainingTokens: contextTokens - usedTokens,
    usedPercent,
    remainingPercent: Math.round(100 - usedPercent),
    autoCompactEnabled: autoCompact,
    autoCompactThresholdPercent: compactPercent,
    estimated,
  };
}

/** What one model call has cost: as the provider counted it, or else estimated. */
export function callUsageOf(response: ModelResponse, estimatedInput: number): ModelCallUsage {
  const { text, thought, tools, tokens } = response;
  const outputTokens =
    response.outputTokens ?? tokensOfText(text + thought + tools.map(({ input }) => input).join(""));
  const inputTokens = Math.round(tokens === undefined ? estimatedInput : Math.max(tokens - outputTokens, 0));
  return {
    inputTokens,
    cacheReadTokens: Math.min(response.cacheReadTokens ?? 0, inputTokens),
    outputTokens: Math.round(outputTokens),
    estimated: response.outputTokens === undefined,
  };
}
