import { setImmediate as yieldToEventLoop } from "node:timers/promises";
import { fixedBaseUrl, type ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { connectionModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import {
  parseModelPricingSettings,
  type ModelPricing,
  type ModelPricingSettings,
} from "@corvane/client-sdk/modelProviders/pricing.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import type { ModelPrice } from "@pydantic/genai-prices";
import type { ControlPlane } from "../module.ts";
import type { Configuration } from "./configurations.ts";
import type { Offering } from "./offerings.ts";

/** Some providers ask more at certain times of the day, which begin at full or half hours. */
const SLOT_MS = 1_800_000;

const looked = new Map<string, { readonly slot: number; readonly pricing: ModelPricing | undefined }>();

/** Long conversations may cost more than the first tier says. */
const firstTier = (price: ModelPrice[string]) => (typeof price === "object" ? price.base : price);

function pricingFrom(prices: ModelPrice): ModelPricing | undefined {
  const input = firstTier(prices["input_mtok"]);
  const output = firstTier(prices["output_mtok"]);
  if (input === undefined || output === undefined) return undefined;
  return {
    mode: "PRICED",
    inputPerMillion: input,
    outputPerMillion: output,
    cacheReadPerMillion: firstTier(prices["cache_read_mtok"]) ?? input,
    cacheWritePerMillion: firstTier(prices["cache_write_mtok"]) ?? input,
  };
}

/** What the model's provider asks, by a list that comes with the product. */
async function listPrice({ now }: ControlPlane, provider: ModelProviderId, baseUrl: string, model: string) {
  const providerApiUrl = fixedBaseUrl(provider, "CHAT") ?? baseUrl;
  const key = `${providerApiUrl} ${model}`;
  const slot = Math.floor(now() / SLOT_MS);
  const last = looked.get(key);
  if (last?.slot === slot) return last.pricing;
  const { calcPrice, findProvider } = await import("@pydantic/genai-prices");
  // A provider may offer a thousand models.
  await yieldToEventLoop();
  const list = findProvider({ providerApiUrl });
  const found = list && calcPrice({}, model, { provider: list, timestamp: new Date(now()) });
  const pricing = found ? pricingFrom(found.model_price) : undefined;
  looked.set(key, { slot, pricing });
  return pricing;
}

export const ownPrices = ({ settings }: Configuration): ModelPricingSettings =>
  parseModelPricingSettings(settings["modelPricing"] ?? "");

/** What an administrator has set, or else the list price. */
export const pricingOf = async (
  plane: ControlPlane,
  { configuration, connection, name, model }: Offering,
): Promise<ModelPricing | undefined> =>
  ownValue(ownPrices(configuration), name) ??
  (await listPrice(plane, configuration.provider, connection.baseUrl, model));

/** Of all its models that have one. */
export async function allPrices(
  plane: ControlPlane,
  configuration: Configuration,
): Promise<ModelPricingSettings> {
  const prices = new Map(Object.entries(ownPrices(configuration)));
  for (const { id, baseUrl, models } of configuration.connections) {
    for (const model of models) {
      const name = connectionModelName(id, model);
      const pricing = prices.get(name) ?? (await listPrice(plane, configuration.provider, baseUrl, model));
      if (pricing) prices.set(name, pricing);
    }
  }
  return Object.fromEntries(prices);
}
