import { FIXED_BASE_URLS, type ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { Upstream } from "../endpoints.ts";
import type { ChatProtocol } from "./chat.ts";
import { completions } from "./completions.ts";
import { gemini } from "./gemini.ts";
import { messages } from "./messages.ts";
import { responses } from "./responses.ts";

const PROTOCOLS: Partial<Record<ModelProviderId, ChatProtocol>> = {
  OPENAI: responses,
  ANTHROPIC: messages,
  MINIMAX: messages,
  GOOGLE: gemini,
};

/** Outside China. */
const OTHER_HOSTS: Readonly<Record<string, ModelProviderId>> = {
  "api.moonshot.ai": "KIMI",
  "api.minimax.io": "MINIMAX",
};

const hostOf = (url: string) => URL.parse(url)?.host;

const PROVIDERS = new Map<string | undefined, ModelProviderId>([
  ...Object.entries(OTHER_HOSTS),
  ...Object.entries(FIXED_BASE_URLS).map(([id, url]) => [hostOf(url), id as ModelProviderId] as const),
]);

/** The known provider that a custom connection leads to. */
const providerAt = (baseUrl: string) => PROVIDERS.get(hostOf(baseUrl) ?? "");

export interface ChatRoute {
  readonly protocol: ChatProtocol;
  readonly upstream: Upstream;
  /** Not one of the known providers, though it may speak as one. */
  readonly isOwnServer: boolean;
}

/** How to speak to this model, and as which provider. A custom connection speaks what its form says. */
export function protocolFor(upstream: Upstream): ChatRoute {
  const known = providerAt(upstream.baseUrl);
  const isOwnServer = upstream.provider === "CUSTOM" && !known;
  const as = (provider: ModelProviderId) => ({
    protocol: PROTOCOLS[provider] ?? completions,
    upstream: { ...upstream, provider },
    isOwnServer,
  });
  const { provider, profile, baseUrl } = upstream;
  if (provider !== "CUSTOM") return as(provider);
  const isMessages = /\/(?:anthropic|messages)(?:\/v1)?\/?$/.test(baseUrl);
  if (profile === "DEEPSEEK" || profile === "KIMI" || profile === "GLM") return as(profile);
  if (profile === "ANTHROPIC" || (profile === "AUTO" && isMessages))
    return known === "ANTHROPIC" ? as(known) : { protocol: messages, upstream, isOwnServer };
  return as((profile === "AUTO" && known) || provider);
}
