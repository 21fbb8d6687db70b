import {
  agentBaseUrl,
  VISUAL_BASE_URLS,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";

/** One model at one provider, with the key in the clear. Never stored or logged. */
export interface Upstream {
  readonly provider: ModelProviderId;
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly model: string;
}

/** Providers whose OpenAI-compatible routes are not under their configured address. */
const COMPATIBLE_ROOTS: Partial<Record<ModelProviderId, string>> = {
  ANTHROPIC: "https://api.anthropic.com/v1",
  MINIMAX: VISUAL_BASE_URLS.MINIMAX,
  COHERE: "https://api.cohere.com/compatibility/v1",
};

/** Many copy a whole endpoint from their provider's page. */
const ENDPOINT =
  /\/(?:chat\/completions|embeddings|rerank|audio\/transcriptions|images\/generations|videos)$/;

export const nativeUrl = ({ provider, baseUrl }: Upstream, route: string): URL =>
  new URL(agentBaseUrl(provider, baseUrl).replace(ENDPOINT, "") + route);

export const compatibleUrl = (upstream: Upstream, route: string): URL =>
  nativeUrl({ ...upstream, baseUrl: COMPATIBLE_ROOTS[upstream.provider] ?? upstream.baseUrl }, route);

export const authorization = ({ provider, apiKey }: Upstream): Record<string, string> =>
  provider === "ANTHROPIC"
    ? { "x-api-key": apiKey, "anthropic-version": "2023-06-01" }
    : { Authorization: `Bearer ${apiKey}` };

/** For the routes of `nativeUrl` that generate media. */
export const nativeHeaders = (upstream: Upstream): Record<string, string> =>
  upstream.provider === "GOOGLE" ? { "x-goog-api-key": upstream.apiKey } : authorization(upstream);
