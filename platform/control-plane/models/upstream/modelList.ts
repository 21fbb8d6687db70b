import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { authorization, compatibleUrl, nativeUrl, type Upstream } from "./endpoints.ts";
import { requestJson, unexpectedResponse } from "./http.ts";

/** Settings separate names by commas, and a custom route must fit into 300 characters. */
export const isModelName = (name: unknown): name is string =>
  isString(name) && /^(?! )[^,\p{Cc}]{1,200}(?<! )$/u.test(name);

export async function listProviderModels(upstream: Upstream, signal: AbortSignal): Promise<string[]> {
  const url = (upstream.provider === "COHERE" ? nativeUrl : compatibleUrl)(upstream, "/models");
  if (upstream.provider === "ANTHROPIC") url.search = "limit=1000";
  const response = await requestJson({ url, headers: authorization(upstream) }, signal);
  const entries = valueAt(response, "data") ?? valueAt(response, "models");
  if (!Array.isArray(entries)) return unexpectedResponse();
  const names = entries.map((entry) => valueAt(entry, "id") ?? valueAt(entry, "name")).filter(isModelName);
  return [
    ...new Set(upstream.provider === "GOOGLE" ? names.map((name) => name.replace(/^models\//, "")) : names),
  ];
}
