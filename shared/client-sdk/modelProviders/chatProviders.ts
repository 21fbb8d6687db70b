import { isOneOf } from "../validation/values.ts";

/** Whose models a workspace may use for conversations. */
export const WORKSPACE_MODEL_PROVIDERS = [
  "OPENAI",
  "ANTHROPIC",
  "GOOGLE",
  "KIMI",
  "DEEPSEEK",
  "MINIMAX",
  "GLM",
  "QWEN",
  "BYTEDANCE",
  "STEPFUN",
  "COHERE",
  "VOYAGE",
  "JINA",
  "SILICONFLOW",
  "CUSTOM",
] as const;
export type WorkspaceModelProvider = (typeof WORKSPACE_MODEL_PROVIDERS)[number];

export const isWorkspaceModelProvider = (value: unknown): value is WorkspaceModelProvider =>
  isOneOf(value, WORKSPACE_MODEL_PROVIDERS);

/** How a provider of a workspace's own can be spoken to. */
export const MODEL_COMPATIBILITY_PROFILES = [
  "CONSERVATIVE",
  "AUTO",
  "OPENAI_COMPATIBLE",
  "ANTHROPIC",
  "DEEPSEEK",
  "KIMI",
  "GLM",
] as const;
export type ModelCompatibilityProfile = (typeof MODEL_COMPATIBILITY_PROFILES)[number];

/** Only the custom provider chooses a profile. */
export function parseCompatibilityProfile(
  provider: string,
  value: string | undefined,
): ModelCompatibilityProfile {
  const profile = value?.trim().toUpperCase();
  return provider === "CUSTOM" && isOneOf(profile, MODEL_COMPATIBILITY_PROFILES) ? profile : "CONSERVATIVE";
}

/** The known providers are spoken to in their own way, whatever a record says. */
export function desktopModelCompatibilityProfile(provider: WorkspaceModelProvider, profile: unknown): string {
  if (provider !== "CUSTOM") return provider;
  return isOneOf(profile, MODEL_COMPATIBILITY_PROFILES) ? profile : "CONSERVATIVE";
}
