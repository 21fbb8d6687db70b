/*
 * Tells from a model's name what it can do: which capability it serves, whether it sees or hears,
 * and how hard it can be told to think. What a connection lists for a model goes before the guess
 * by name, and an administrator's choice about vision goes before both. The matrix at the end
 * joins these answers into one JSON text for each configuration.
 */
import type { ModelCapabilityProfile } from "@corvane/client-sdk/modelProviders/capabilities.ts";
import type { ModelCapability } from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  parseCustomModelRoute,
  plainModelName,
} from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { visualKindOf, type VisualKind } from "@corvane/client-sdk/modelProviders/visualModels.ts";
import type { Configuration } from "./configurations.ts";

/** Many providers' lists carry only names, so traits go by them. Administrators can override vision. */

const VISION = /gpt-(?:4o|4\.1|[5-9])|claude-|gemini-|vision|[-_]vl\b|glm-[\d.]+v|kimi-k(?:2\.[5-9]|[3-9])/i;

/**
 * The first row that fits wins, so narrow patterns must stay above wide ones. For OPENAI, gpt-5.2
 * stops at the second row and has no "max", gpt-5.6 goes on to the third, and plain gpt-5 reaches
 * the last. A name with "chat" or "pro" gets no efforts at all.
 */
const REASONING_EFFORTS: readonly (readonly [
  provider: string,
  models: RegExp,
  efforts: readonly string[],
])[] = [
  ["OPENAI", /chat|pro/, []],
  ["OPENAI", /^gpt-5\.[0-5]/, ["none", "low", "medium", "high", "xhigh"]],
  // The latest can't be kept from thinking.
  ["OPENAI", /^gpt-(?:5\.\d|6-(?:sol|luna)|6\.1-terra)/, ["none", "low", "medium", "high", "xhigh", "max"]],
  ["OPENAI", /^gpt-[6-9]/, ["low", "medium", "high", "xhigh", "max"]],
  ["OPENAI", /^(?:gpt-5|o[34])/, ["low", "medium", "high"]],
  ["GOOGLE", /^gemini-(?:2\.5|[3-9])/, ["low", "medium", "high"]],
  ["DEEPSEEK", /^deepseek-/, ["none", "low", "high", "max"]],
  ["KIMI", /^kimi-k[3-9]/, ["low", "high", "max"]],
  ["STEPFUN", /^step-[3-9]/, ["low", "medium", "high"]],
  ["GLM", /^glm-(?:4\.[5-9]|[5-9])/, ["none"]],
];

/**
 * Order counts here as well: bge-reranker fits both of the first two rows and must be a RERANK
 * model. OTHER collects models that serve none of the capabilities, so that they aren't taken for
 * chat models.
 */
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

/**
 * A name that fits no row counts as a chat model, and decisions are made by chat models too.
 */
export const servesCapability = (model: string, capability: ModelCapability): boolean =>
  (KINDS.find(([, names]) => names.test(model))?.[0] ?? "CHAT") ===
  (capability === "DECISION" ? "CHAT" : capability);

export const generatedKind = ({ settings }: Configuration, name: string): VisualKind =>
  visualKindOf(name, settings["visualGenerationCapabilities"]);

function listedProfile({ connections }: Configuration, name: string): Partial<ModelCapabilityProfile> {
  // A name that is no custom route is looked up as it stands, in the connection with the empty id.
  const { connectionId = "", model = name } = parseCustomModelRoute(name) ?? {};
  const profiles = connections.find(({ id }) => id === connectionId)?.modelProfiles ?? {};
  // The check for an own key keeps a model called "constructor" from finding what every object
  // inherits.
  return (Object.hasOwn(profiles, model) && profiles[model]) || {};
}

/** Undefined if unknown. */
export function hasVision(configuration: Configuration, name: string): boolean | undefined {
  // Disabling is checked first, so it wins if a model is in both lists.
  if (configuration.visionDisabledModels.includes(name)) return false;
  if (configuration.visionEnabledModels.includes(name)) return true;
  return listedProfile(configuration, name).vision ?? (VISION.test(plainModelName(name)) || undefined);
}

/** Whether the model takes recordings in a conversation. */
export const hasHearing = (name: string): boolean => /gemini-/i.test(plainModelName(name));

export function capabilityMatrix(configuration: Configuration, names: readonly string[]): string {
  const profiles = names.map((name): [string, ModelCapabilityProfile] => {
    const vision = hasVision(configuration, name);
    const rule = REASONING_EFFORTS.find(
      ([provider, models]) => provider === configuration.provider && models.test(name),
    );
    // Listed efforts replace those of the rule.
    const profile = { reasoningEfforts: rule?.[2] ?? [], ...listedProfile(configuration, name) };
    // Vision is set last, so that an administrator's choice also overrides the listed profile. If
    // it is unknown, the key is left out instead of being false.
    return [name, { ...profile, ...(vision !== undefined && { vision }) }];
  });
  return JSON.stringify({ [configuration.provider]: Object.fromEntries(profiles) });
}
