import type { ModelCapabilityProfile } from "@corvane/client-sdk/modelProviders/capabilities.ts";
import type { ModelCapability } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { visualKindOf, type VisualKind } from "@corvane/client-sdk/modelProviders/visualModels.ts";
import type { Configuration } from "./configurations.ts";

/** Providers' model lists carry only names, so traits go by them. Administrators can override vision. */

const VISION = /gpt-(?:4o|4\.1|[5-9])|claude-|gemini-|vision|[-_]vl\b|glm-[\d.]+v|kimi-k(?:2\.[5-9]|[3-9])/i;

const REASONING_EFFORTS: readonly (readonly [
  provider: string,
  models: RegExp,
  efforts: readonly string[],
])[] = [
  ["OPENAI", /^gpt-(?:5\.\d|[6-9])(?!.*(?:chat|pro))/, ["none", "low", "medium", "high"]],
  ["OPENAI", /^gpt-5(?!.*(?:chat|pro))/, ["minimal", "low", "medium", "high"]],
  ["OPENAI", /^o[34]/, ["low", "medium", "high"]],
  ["GOOGLE", /^gemini-(?:2\.5|[3-9])/, ["low", "medium", "high"]],
];

const KINDS: readonly (readonly [ModelCapability | "OTHER", RegExp])[] = [
  ["RERANK", /rerank/i],
  ["EMBEDDING", /embed|\bbge-/i],
  ["SPEECH", /whisper|transcribe|\basr\b|sensevoice|paraformer/i],
  ["MODERATION", /moderation/i],
  ["VISUAL", /dall-e|\bimage\b|imagen|seedream|stable-diffusion|\bflux\b|cogview/i],
  [
    "OTHER",
    /\btts\b|\bspeech-|cosyvoice|realtime|livetranslate|video|\b(?:sora|veo|wanx?[\d.]*)\b|seedance|hailuo/i,
  ],
];

export const servesCapability = (model: string, capability: ModelCapability): boolean =>
  (KINDS.find(([, names]) => names.test(model))?.[0] ?? "CHAT") ===
  (capability === "DECISION" ? "CHAT" : capability);

export const generatedKind = ({ settings }: Configuration, name: string): VisualKind =>
  visualKindOf(name, settings["visualGenerationCapabilities"]);

/** Undefined if unknown. */
export function hasVision(configuration: Configuration, name: string): boolean | undefined {
  if (configuration.visionDisabledModels.includes(name)) return false;
  return configuration.visionEnabledModels.includes(name) || VISION.test(plainModelName(name)) || undefined;
}

/** Whether the model takes recordings in a conversation. */
export const hasHearing = (name: string): boolean => /gemini-/i.test(plainModelName(name));

export function capabilityMatrix(configuration: Configuration, names: readonly string[]): string {
  const profiles = names.map((name): [string, ModelCapabilityProfile] => {
    const vision = hasVision(configuration, name);
    const rule = REASONING_EFFORTS.find(
      ([provider, models]) => provider === configuration.provider && models.test(name),
    );
    return [name, { reasoningEfforts: rule?.[2] ?? [], ...(vision !== undefined && { vision }) }];
  });
  return JSON.stringify({ [configuration.provider]: Object.fromEntries(profiles) });
}
