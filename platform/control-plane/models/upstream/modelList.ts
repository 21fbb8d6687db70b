/*
 * Asks a provider for its models and turns the differing answers into one ordered list of names
 * and profiles. `LISTS` maps a provider to a factory that describes the request: address, query,
 * headers, paging and filter; a provider without an entry gets the compatible form. `listEntries`
 * follows that description page by page and returns raw entries. `listProviderModels` then drops
 * unusable entries, ranks the rest and removes duplicates. Nothing is kept between calls.
 */
import type { ModelCapabilityProfile } from "@corvane/client-sdk/modelProviders/capabilities.ts";
import {
  VISUAL_BASE_URLS,
  type ModelCapability,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { defaultModelOf } from "@corvane/client-sdk/modelProviders/defaultModels.ts";
import { isCount, isRecord, isString, isTextList, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { messages, messagesHeaders } from "./chat/messages.ts";
import { protocolFor } from "./chat/protocols.ts";
import {
  authorization,
  chatUrl,
  compatibleUrl,
  nativeHeaders,
  nativeUrl,
  type Upstream,
} from "./endpoints.ts";
import { requestJson, unexpectedResponse } from "./http.ts";

/** Settings separate names by commas, and a custom route must fit into 300 characters. */
export const isModelName = (name: unknown): name is string =>
  isString(name) && /^(?! )[^,\p{Cc}]{1,200}(?<! )$/u.test(name);

interface ModelList {
  /**
   * `listEntries` writes the query and page tokens into this object, so a factory must build a new
   * URL for each call.
   */
  readonly url: URL;
  /**
   * Undefined values are not sent.
   */
  readonly query?: Readonly<Record<string, string | undefined>>;
  /**
   * When absent, `authorization` of the given upstream is used.
   */
  readonly headers?: Readonly<Record<string, string>>;
  /** The query parameter that asks for the next page, and where a page names it. */
  readonly next?: readonly [parameter: string, field: string];
  /** Whether a model serves the capability, as far as its entry tells. */
  readonly serves?: (entry: unknown, name: string) => boolean;
}

/**
 * A capability without an entry, such as RERANK, is not filtered by method.
 */
const GOOGLE_METHODS: Partial<Record<ModelCapability, string>> = {
  CHAT: "generateContent",
  EMBEDDING: "embedContent",
};
const COHERE_ENDPOINTS: Partial<Record<ModelCapability, string>> = {
  CHAT: "chat",
  EMBEDDING: "embed",
  RERANK: "rerank",
};

/** OpenAI lists everything it has, without abilities. */
const OPENAI_CHAT = /^(?:ft:)?gpt-\d(?!.*(?:image|audio|realtime|transcribe|tts|search|instruct))/;
/** These generate content too, but hold no conversations. */
const GOOGLE_OTHER = /image|banana|tts|audio|transcribe|omni|live|lyria|robotics|computer-use/;

type ListFactory = (upstream: Upstream, capability: ModelCapability | undefined) => ModelList;

/**
 * Has no `next`, so only one page is read.
 */
const compatible: ListFactory = (upstream) => ({ url: compatibleUrl(upstream, "/models") });

/** A custom connection is asked where, and as, its conversations are. */
const custom: ListFactory = (given, capability = "CHAT") => {
  const { protocol, upstream } = protocolFor(given);
  // Only conversations in the messages protocol have a list of their own. There `chatUrl` removes
  // a final `/v1` before adding the route, so base paths `/v1` and an empty one both give
  // `/v1/models`. The provider is read from the upstream that `protocolFor` returns, as `given` is
  // CUSTOM here.
  if (capability !== "CHAT" || protocol !== messages || upstream.provider === "MINIMAX")
    return compatible(given, capability);
  return {
    url: chatUrl(upstream, "/v1/models"),
    headers: messagesHeaders(upstream),
    query: { limit: "1000" },
    next: ["after_id", "last_id"],
  };
};

const LISTS: Partial<Record<ModelProviderId, ListFactory>> = {
  OPENAI: (upstream, capability) => ({
    ...compatible(upstream, capability),
    // Names alone decide, and only for CHAT: `gpt-4o` passes, while `gpt-4o-audio-preview` fails
    // on "audio".
    serves: (_, name) => capability !== "CHAT" || OPENAI_CHAT.test(name),
  }),
  // The `last_id` of one page is sent as `after_id` for the next.
  ANTHROPIC: (upstream, capability) => ({
    ...compatible(upstream, capability),
    query: { limit: "1000" },
    next: ["after_id", "last_id"],
  }),
  GOOGLE(upstream, capability) {
    // Without a capability this is undefined, which turns the method filter off.
    const method = capability && GOOGLE_METHODS[capability];
    return {
      url: nativeUrl({ ...upstream, baseUrl: VISUAL_BASE_URLS.GOOGLE }, "/models"),
      query: { pageSize: "1000" },
      headers: nativeHeaders(upstream),
      next: ["pageToken", "nextPageToken"],
      // An entry that names no methods is dropped whenever one is required. The name is checked
      // too, since image models can list `generateContent` as well.
      serves: (entry, name) =>
        (method === undefined || [valueAt(entry, "supportedGenerationMethods")].flat().includes(method)) &&
        !(capability === "CHAT" && GOOGLE_OTHER.test(name)),
    };
  },
  // Uses the configured address, because `compatibleUrl` would replace it with the compatibility
  // root. The provider filters by `endpoint` itself, so there is no `serves`.
  COHERE: (upstream, capability) => ({
    url: nativeUrl(upstream, "/models"),
    query: { page_size: "1000", endpoint: capability && COHERE_ENDPOINTS[capability] },
    next: ["page_token", "next_page_token"],
  }),
  CUSTOM: custom,
  // For capabilities other than CHAT the list comes unfiltered.
  SILICONFLOW: (upstream, capability) => ({
    ...compatible(upstream, capability),
    query: { sub_type: capability === "CHAT" ? "chat" : undefined },
  }),
};

/**
 * A shutdown date still ahead keeps the model. So does an unreadable one, as a comparison with NaN
 * is false.
 */
const isRetired = (entry: unknown) => {
  const shutdown = valueAt(entry, "shutdown_date");
  return (
    valueAt(entry, "lifecycle") === "retired" ||
    valueAt(entry, "is_deprecated") === true ||
    (isString(shutdown) && Date.parse(shutdown) <= Date.now())
  );
};

/**
 * Ends the loop even if a provider goes on naming further pages. The entries read so far are then
 * returned without an error.
 */
const MAX_PAGES = 20;

async function listEntries(
  { url, query = {}, next }: ModelList,
  headers: Record<string, string>,
  signal: AbortSignal,
) {
  for (const [name, value] of Object.entries(query))
    if (value !== undefined) url.searchParams.set(name, value);
  const entries: unknown[] = [];
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const response = await requestJson({ url, headers }, signal);
    // The list stands under either name, depending on the provider.
    const listed = valueAt(response, "data") ?? valueAt(response, "models");
    if (!Array.isArray(listed)) return unexpectedResponse();
    entries.push(...(listed as unknown[]));
    const token = next && valueAt(response, next[1]);
    // A last page may still name a token, so `has_more: false` ends the loop even then. Where that
    // field is missing, an absent or empty token does.
    if (!next || !isString(token) || token === "" || valueAt(response, "has_more") === false) break;
    // Replaces the token of the previous page and leaves the rest of the query in place.
    url.searchParams.set(next[0], token);
  }
  return entries;
}

/**
 * Seconds since 1970, from a number or a date text: "1970-01-02T00:00:00Z" gives 86,400,000 / 1000
 * = 86,400. A missing or unreadable time becomes 0, since NaN would upset the sorting.
 */
const createdAt = (entry: unknown): number => {
  const time = valueAt(entry, "created") ?? valueAt(entry, "created_at");
  return (isString(time) ? Date.parse(time) / 1000 : Number(time)) || 0;
};

/** Small and unfinished models are for those who choose them. */
const isSecondary = (name: string) => /[-.](?:mini|nano|lite)\b|preview|beta/i.test(name);

export interface ListedModel {
  readonly name: string;
  /** What its entry tells about it. */
  readonly profile: Partial<ModelCapabilityProfile>;
}

/**
 * The filter in `profileOf` walks this list, so efforts come out in this order, whatever the order
 * in the entry.
 */
const EFFORTS = ["low", "medium", "high", "xhigh", "max"];

/** Providers tell the same things under different names, and most tell little. */
function profileOf(entry: unknown): Partial<ModelCapabilityProfile> {
  // The first positive count in this order of fields wins; a zero is passed over.
  const contextWindowTokens = ["max_input_tokens", "inputTokenLimit", "context_length"]
    .map((field) => valueAt(entry, field))
    .find((value) => isCount(value) && value > 0) as number | undefined;
  const modalities = valueAt(entry, "input_modalities");
  // Looks for a boolean, not for a true value: an explicit false settles the matter, and only
  // silence moves on to the next field. If none tells, `vision` is left out and not set to false.
  const vision = [
    valueAt(entry, "capabilities", "image_input", "supported"),
    valueAt(entry, "supports_image_in"),
    isTextList(modalities) ? modalities.includes("image") : undefined,
  ].find((value) => typeof value === "boolean");
  const efforts = valueAt(entry, "capabilities", "effort");
  // An entry with an effort record but no supported level yields an empty list; one without the
  // record yields no field at all.
  const reasoningEfforts = EFFORTS.filter((effort) => valueAt(efforts, effort, "supported") === true);
  return {
    ...(contextWindowTokens !== undefined && { contextWindowTokens }),
    ...(vision !== undefined && { vision }),
    ...(isRecord(efforts) && { reasoningEfforts }),
  };
}

/** What the provider offers now, the best to begin with first. Without a capability it is everything. */
export async function listProviderModels(
  upstream: Upstream,
  signal: AbortSignal,
  capability?: ModelCapability,
): Promise<ListedModel[]> {
  const list = (LISTS[upstream.provider] ?? compatible)(upstream, capability);
  const preferred = capability && defaultModelOf(upstream.provider, capability);
  const entries = await listEntries(list, list.headers ?? authorization(upstream), signal);
  const models = entries.flatMap((entry) => {
    const id = valueAt(entry, "id") ?? valueAt(entry, "name");
    // Google prefixes names with `models/`, which the routes for a single model add again
    // themselves.
    const name = isString(id) && upstream.provider === "GOOGLE" ? id.replace(/^models\//, "") : id;
    // An unusable entry is skipped and doesn't fail the whole list. The name is checked first, so
    // `serves` gets a valid string.
    if (!isModelName(name) || isRetired(entry) || !(list.serves?.(entry, name) ?? true)) return [];
    // The default model stays first even if its name has "mini" or "preview" in it.
    const rank = name === preferred ? 0 : isSecondary(name) ? 2 : 1;
    return [{ name, profile: profileOf(entry), rank, created: createdAt(entry) }];
  });
  // Rank goes before age. With `a` created at 100, `b` at 200 and `c-mini` at 300, none of them
  // preferred, the order is `b`, `a`, `c-mini`.
  const sorted = models.toSorted((one, other) => one.rank - other.rank || other.created - one.created);
  // A repeated name keeps the place of its first entry but takes the profile of its last, as a Map
  // does when a key is set again.
  return [...new Map(sorted.map(({ name, profile }) => [name, { name, profile }])).values()];
}
