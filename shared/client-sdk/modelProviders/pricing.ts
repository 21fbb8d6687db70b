/*
 * Reads, applies and writes the prices of models. `parseModelPricingSettings` keeps the entries
 * that `isPricing` accepts, `costOfCall` applies one of them to the token counts of a call, and
 * `serializeModelPricingSettings` writes settings in a canonical form. The mode decides
 * throughout: PRICED uses the four prices, FREE counts as zero whatever prices it carries, and
 * TOKENS_ONLY gives no cost.
 */
import { isOneOf, isRecord, parseJson } from "../validation/values.ts";

export const MODEL_PRICING_MODES = ["PRICED", "FREE", "TOKENS_ONLY"] as const;

/** US dollars per million tokens. */
export const MODEL_PRICE_FIELDS = [
  "inputPerMillion",
  "outputPerMillion",
  "cacheReadPerMillion",
  "cacheWritePerMillion",
] as const;

export type ModelPricing = { readonly mode: string } & {
  readonly [Field in (typeof MODEL_PRICE_FIELDS)[number]]?: number;
};
export type ModelPricingSettings = Readonly<Record<string, ModelPricing>>;

type CallTokens = Readonly<
  Partial<Record<"inputTokens" | "outputTokens" | "cacheReadTokens" | "cacheWriteTokens", number>>
>;

export interface CallCost {
  readonly cost: number;
  /** What the cached tokens would have cost more, or less, as ordinary input. */
  readonly cacheSavings: number;
}

export const isPriced = (pricing: ModelPricing | undefined): pricing is ModelPricing =>
  pricing?.mode === "PRICED" || pricing?.mode === "FREE";

/** In US dollars; undefined without a price, since what is unknown may cost anything. */
export function costOfCall(tokens: CallTokens, pricing: ModelPricing | undefined): CallCost | undefined {
  if (!isPriced(pricing)) return undefined;
  if (pricing.mode === "FREE") return { cost: 0, cacheSavings: 0 };
  // Cached tokens are charged in addition to `inputTokens`, so that count must not include them.
  const { inputTokens = 0, outputTokens = 0, cacheReadTokens = 0, cacheWriteTokens = 0 } = tokens;
  const {
    inputPerMillion = 0,
    outputPerMillion = 0,
    cacheReadPerMillion = 0,
    cacheWritePerMillion = 0,
  } = pricing;
  const cached = cacheReadTokens * cacheReadPerMillion + cacheWriteTokens * cacheWritePerMillion;
  // With 1,000,000 cache-read tokens, an input price of 3 and a cache-read price of 0.3, `cached`
  // is 300,000: the cost is 0.3 and the saving 3 - 0.3 = 2.7. Cache writes dearer than input make
  // the saving negative.
  return {
    cost: (inputTokens * inputPerMillion + outputTokens * outputPerMillion + cached) / 1_000_000,
    cacheSavings: ((cacheReadTokens + cacheWriteTokens) * inputPerMillion - cached) / 1_000_000,
  };
}

const isPrice = (value: unknown) => typeof value === "number" && Number.isFinite(value) && value >= 0;

/**
 * Only PRICED needs all four prices. The other modes pass without them, since their prices are
 * never read.
 */
const isPricing = (entry: unknown): entry is ModelPricing =>
  isRecord(entry) &&
  isOneOf(entry["mode"], MODEL_PRICING_MODES) &&
  (entry["mode"] !== "PRICED" || MODEL_PRICE_FIELDS.every((field) => isPrice(entry[field])));

/** By model. Invalid entries are left out. */
export function parseModelPricingSettings(text: string): ModelPricingSettings {
  const settings = parseJson(text);
  const entries = isRecord(settings) ? Object.entries(settings) : [];
  return Object.fromEntries(entries.flatMap(([model, entry]) => (isPricing(entry) ? [[model, entry]] : [])));
}

function canonicalPricing(pricing: ModelPricing) {
  const { mode } = pricing;
  // TOKENS_ONLY loses its prices and FREE gets explicit zeros, so settings that differ only in
  // prices their mode ignores serialize alike. The fixed field order serves the same end.
  const fields = mode === "PRICED" || mode === "FREE" ? MODEL_PRICE_FIELDS : [];
  const prices = Object.fromEntries(fields.map((field) => [field, mode === "FREE" ? 0 : pricing[field]]));
  return { mode, ...prices, currency: "USD" };
}

/** Equal settings give the same text. */
export const serializeModelPricingSettings = (settings: ModelPricingSettings): string =>
  JSON.stringify(
    Object.fromEntries(
      Object.entries(settings)
        .toSorted(([one], [other]) => one.localeCompare(other))
        .map(([model, pricing]) => [model, canonicalPricing(pricing)]),
    ),
  );
