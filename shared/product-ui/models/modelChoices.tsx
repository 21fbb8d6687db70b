/*
 * Packs a provider and a model into one picker value, unpacks it again, and builds a picker's
 * choices from enabled models, grouped by connection or provider name.
 */
import { DISPLAY_NAMES } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { ModelProviderLogo } from "./ModelProviderLogo.tsx";
import type { enabledModels } from "./records.ts";

/** A picker's value for a model. Provider ids hold no space. */
export const modelChoiceValue = (provider: string, model: string): string => `${provider} ${model}`;

export function parseModelChoice(value: string) {
  // Only the first space separates, so a model name may contain spaces: "acme big model" gives
  // "acme" and "big model".
  const [provider = "", ...rest] = value.split(" ");
  return { provider, model: rest.join(" ") };
}

export const modelChoices = (models: ReturnType<typeof enabledModels>) =>
  models.map(({ record: { provider }, name, label, connection }) => ({
    value: modelChoiceValue(provider, name),
    label,
    group: connection?.name ?? DISPLAY_NAMES[provider],
    icon: <ModelProviderLogo inline provider={provider} src={connection?.logo} />,
  }));
