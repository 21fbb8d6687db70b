import { isOneOf, textOf } from "../validation/values.ts";

/** In catalogue order, by which lists of configured providers are sorted. */
export const PROVIDERS = [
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
  "BOCHA",
  "BRAVE",
  "CUSTOM",
  "IFLYTEK",
  "TENCENT",
  "SONIOX",
  "DEEPGRAM",
  "JEV",
  "LAYA",
  "STABILITY",
] as const;
export type ModelProviderId = (typeof PROVIDERS)[number];

export const MODEL_CAPABILITIES = [
  "CHAT",
  "EMBEDDING",
  "RERANK",
  "WEB_SEARCH",
  "SPEECH",
  "DECISION",
  "MODERATION",
  "VISUAL",
] as const;
export type ModelCapability = (typeof MODEL_CAPABILITIES)[number];

/** Each purpose with the prefix of its two settings, `…Provider` and `…Model`. */
export const MODEL_PURPOSE_SETTINGS = {
  WORKSPACE_UTILITY: "workspaceUtility",
  WORKSPACE_VISION: "workspaceVision",
  MEMORY_EVALUATION: "memoryEvaluation",
  EMPLOYEE_REPLY_EVALUATION: "employeeReplyEvaluation",
} as const;
export type ModelPurpose = keyof typeof MODEL_PURPOSE_SETTINGS;
export type ModelPurposeSetting = `${(typeof MODEL_PURPOSE_SETTINGS)[ModelPurpose]}${"Provider" | "Model"}`;
export const MODEL_PURPOSES = Object.keys(MODEL_PURPOSE_SETTINGS) as readonly ModelPurpose[];

export const purposeSettingKeys = (purpose: ModelPurpose) =>
  [`${MODEL_PURPOSE_SETTINGS[purpose]}Provider`, `${MODEL_PURPOSE_SETTINGS[purpose]}Model`] as const;

export const DISPLAY_NAMES: Readonly<Record<ModelProviderId, string>> = {
  OPENAI: "OpenAI",
  ANTHROPIC: "Anthropic",
  GOOGLE: "Google",
  KIMI: "Kimi",
  DEEPSEEK: "DeepSeek",
  MINIMAX: "MiniMax",
  GLM: "GLM",
  QWEN: "Qwen",
  BYTEDANCE: "ByteDance",
  STEPFUN: "StepFun",
  COHERE: "Cohere",
  VOYAGE: "Voyage AI",
  JINA: "Jina AI",
  SILICONFLOW: "SiliconFlow",
  BOCHA: "Bocha AI Search",
  BRAVE: "Brave Search",
  CUSTOM: "Custom",
  IFLYTEK: "iFLYTEK",
  TENCENT: "Tencent Cloud",
  SONIOX: "Soniox",
  DEEPGRAM: "Deepgram",
  JEV: "Jev",
  LAYA: "Laya",
  STABILITY: "Stability AI",
};

type BaseUrls = Readonly<Partial<Record<ModelProviderId, string>>>;

export const FIXED_BASE_URLS = {
  OPENAI: "https://api.openai.com",
  ANTHROPIC: "https://api.anthropic.com",
  GOOGLE: "https://generativelanguage.googleapis.com/v1beta/openai",
  KIMI: "https://api.moonshot.cn/v1",
  DEEPSEEK: "https://api.deepseek.com",
  MINIMAX: "https://api.minimaxi.com/anthropic",
  GLM: "https://open.bigmodel.cn/api/paas/v4",
  BYTEDANCE: "https://ark.cn-beijing.volces.com/api/v3",
  STEPFUN: "https://api.stepfun.com/v1",
  COHERE: "https://api.cohere.com/v1",
  VOYAGE: "https://api.voyageai.com/v1",
  JINA: "https://api.jina.ai/v1",
  SILICONFLOW: "https://api.siliconflow.cn/v1",
  BOCHA: "https://api.bochaai.com",
  BRAVE: "https://api.search.brave.com",
  // A reserved name, so that no key goes to a stranger. The control plane's deployment names the real address.
  JEV: "https://api.jev.invalid",
} as const satisfies BaseUrls;

export const VISUAL_BASE_URLS = {
  OPENAI: "https://api.openai.com/v1",
  GOOGLE: "https://generativelanguage.googleapis.com/v1beta",
  MINIMAX: "https://api.minimaxi.com/v1",
  BYTEDANCE: "https://ark.cn-beijing.volces.com/api/v3",
  STABILITY: "https://api.stability.ai/v1",
} as const satisfies BaseUrls;

export const LEGACY_MINIMAX_BASE_URLS: readonly string[] = [
  "https://api.minimax.io/v1",
  VISUAL_BASE_URLS.MINIMAX,
];

/** The providers that are mirrored into the agent runtime's configuration. */
export const OPENAI_COMPATIBLE_PROVIDERS: ReadonlySet<ModelProviderId> = new Set([
  "OPENAI",
  "GOOGLE",
  "KIMI",
  "DEEPSEEK",
  "GLM",
  "QWEN",
  "BYTEDANCE",
  "STEPFUN",
  "CUSTOM",
]);

/** How a stored credential is referred to; the credential itself is never read back. */
export const SECRET_REFERENCE = /^(?:vault|secret|keychain|env-ref):\/\/[A-Za-z0-9._~:/?#@!$&'()*+,;=%-]+$/;
export const isSecretReference = (value: unknown): boolean => textOf(SECRET_REFERENCE)(value);

export function requireProvider(value: unknown): ModelProviderId {
  const id = typeof value === "string" ? value.toUpperCase() : undefined;
  if (!isOneOf(id, PROVIDERS)) throw new Error("DESKTOP_MODEL_PROVIDER_UNSUPPORTED");
  return id;
}

export const byCatalogOrder = (one: { readonly provider: ModelProviderId }, other: typeof one): number =>
  PROVIDERS.indexOf(one.provider) - PROVIDERS.indexOf(other.provider);

/** The only address that the provider may have for the capability, if there is one. */
export function fixedBaseUrl(provider: ModelProviderId, capability: ModelCapability): string | undefined {
  if (capability === "SPEECH" || capability === "MODERATION") return undefined;
  const urls: BaseUrls = capability === "VISUAL" ? VISUAL_BASE_URLS : FIXED_BASE_URLS;
  return urls[provider];
}

const trimUrl = (value: string) => value.trim().replace(/\/+$/, "");

export function normalizedSavedBaseUrl(provider: ModelProviderId, value: string): string {
  const url = trimUrl(value);
  return provider === "MINIMAX" && LEGACY_MINIMAX_BASE_URLS.includes(url) ? FIXED_BASE_URLS.MINIMAX : url;
}

/** Where a provider's OpenAI-compatible routes begin. */
export function agentBaseUrl(provider: ModelProviderId, baseUrl: string): string {
  const url = trimUrl(baseUrl);
  const isBareOrigin =
    (provider === "OPENAI" || provider === "DEEPSEEK") && url === FIXED_BASE_URLS[provider];
  return isBareOrigin ? `${url}/v1` : url;
}

/** Returns the address to store, possibly empty. */
export function validateBaseUrl(
  provider: ModelProviderId,
  value: string,
  capability: ModelCapability = "CHAT",
): string {
  if (capability === "MODERATION") return "";
  // A custom search address is the endpoint itself, so its last slash may matter.
  const keepsSlash = capability === "WEB_SEARCH" && provider === "CUSTOM";
  const text = keepsSlash ? value.trim() : trimUrl(value);
  const fixed = fixedBaseUrl(provider, capability);
  if (fixed !== undefined && text !== fixed) throw new Error("DESKTOP_MODEL_PROVIDER_BASE_URL_DENIED");
  if (text === "") {
    if (isOneOf(provider, ["CUSTOM", "QWEN", "LAYA"]))
      throw new Error("DESKTOP_MODEL_PROVIDER_BASE_URL_REQUIRED");
    return "";
  }
  const url = URL.parse(text);
  if (!url) throw new Error("DESKTOP_MODEL_PROVIDER_BASE_URL_INVALID");
  const schemes = capability === "SPEECH" ? /^(?:https?|wss?):$/ : /^https?:$/;
  if (!schemes.test(url.protocol) || url.username || url.password || /[?#]/.test(url.href)) {
    throw new Error("DESKTOP_MODEL_PROVIDER_BASE_URL_DENIED");
  }
  return keepsSlash ? url.href : url.href.replace(/\/$/, "");
}

const serverOf = (url: string) => URL.parse(url.trim())?.origin.replace(/^ws/, "http");

/** Whether a key that was entered for some addresses may be sent to others, as far as these are complete. */
export const mayKeepKey = (entered: readonly string[], addresses: readonly string[]): boolean => {
  const servers = new Set(entered.map(serverOf));
  return addresses.map(serverOf).every((server) => server === undefined || servers.has(server));
};

/** Settings carry a list as one string. */
export const splitListSetting = (text: string): string[] =>
  text
    .split(/[,\n]/)
    .map((piece) => piece.trim())
    .filter((piece) => piece !== "");
