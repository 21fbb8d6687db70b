import { isFilledText, isRecord, valueAt } from "../validation/values.ts";
import type { WebSearchProtocol } from "./webSearch.ts";

export interface WebSearchService {
  readonly protocol: WebSearchProtocol;
  /** An origin, to which the protocol's usual path is added, or the endpoint itself. */
  readonly baseUrl: string;
  readonly credential: string;
  readonly modelId?: string | undefined;
}

export interface WebSearchResult {
  readonly title: string;
  readonly url: string;
  readonly snippet: string;
}

interface Protocol {
  readonly path: string;
  readonly authorization: (key: string) => Record<string, string>;
  /** A JSON body, or else query parameters. */
  readonly request: (
    query: string,
    count: number,
    model: string | undefined,
  ) => { body: object } | { query: Record<string, string> };
  /** The list of results, if the response is one of this protocol. */
  readonly results: (response: unknown) => unknown;
}

const bearer = (key: string) => ({ Authorization: `Bearer ${key}` });

const protocols: Readonly<Record<WebSearchProtocol, Protocol>> = {
  TAVILY: {
    path: "/search",
    authorization: bearer,
    request: (query, count) => ({ body: { query, max_results: count } }),
    results: (response) => valueAt(response, "results"),
  },
  EXA: {
    path: "/search",
    authorization: (key) => ({ "x-api-key": key }),
    request: (query, count) => ({
      body: { query, numResults: count, contents: { text: { maxCharacters: 600 } } },
    }),
    results: (response) => valueAt(response, "results"),
  },
  BOCHA: {
    path: "/v1/web-search",
    authorization: bearer,
    request: (query, count) => ({ body: { query, count, summary: true } }),
    results: (response) =>
      isRecord(valueAt(response, "data")) && (valueAt(response, "data", "webPages", "value") ?? []),
  },
  BRAVE: {
    path: "/res/v1/web/search",
    authorization: (key) => ({ "X-Subscription-Token": key }),
    request: (query, count) => ({ query: { q: query, count: String(count), text_decorations: "false" } }),
    results: (response) =>
      valueAt(response, "type") === "search" && (valueAt(response, "web", "results") ?? []),
  },
  DEEPSEEK: {
    path: "/anthropic/v1/messages",
    authorization: (key) => ({ "x-api-key": key, "anthropic-version": "2023-06-01" }),
    request: (query, _count, model = "deepseek-chat") => ({
      body: {
        model,
        max_tokens: 1024,
        messages: [{ role: "user", content: `Search the web for: ${query}` }],
        tools: [{ type: "web_search_20250305", name: "web_search", max_uses: 1 }],
      },
    }),
    results(response) {
      // A search that failed has an error in place of its list, and the model may not have searched at all.
      const lists = [valueAt(response, "content")]
        .flat()
        .filter((block) => valueAt(block, "type") === "web_search_tool_result")
        .map((block) => valueAt(block, "content"))
        .filter(Array.isArray);
      return lists.length > 0 && lists.flat();
    },
  },
  DASHSCOPE: {
    path: "/api/v1/services/aigc/text-generation/generation",
    authorization: bearer,
    request: (query, _count, model = "qwen-plus") => ({
      body: {
        model,
        input: { messages: [{ role: "user", content: query }] },
        parameters: { enable_search: true, search_options: { enable_source: true, forced_search: true } },
      },
    }),
    results: (response) => valueAt(response, "output", "search_info", "search_results"),
  },
};

export function webSearchRequest(service: WebSearchService, query: string, count: number) {
  const protocol = protocols[service.protocol];
  const url = new URL(service.baseUrl);
  if (url.pathname === "/") url.pathname = protocol.path;
  const request = protocol.request(query, count, service.modelId || undefined);
  const headers = { Accept: "application/json", ...protocol.authorization(service.credential) };
  if ("body" in request) {
    return {
      url,
      method: "POST",
      headers: { ...headers, "Content-Type": "application/json" },
      body: JSON.stringify(request.body),
    };
  }
  url.search = new URLSearchParams(request.query).toString();
  return { url, method: "GET", headers };
}

/** Undefined for a response that is not of the protocol. */
export function parseWebSearchResults(
  protocol: WebSearchProtocol,
  response: unknown,
): WebSearchResult[] | undefined {
  const results = protocols[protocol].results(response);
  if (!Array.isArray(results)) return undefined;
  return results.filter(isRecord).flatMap((result) => {
    const text = (...keys: string[]) => keys.map((key) => result[key]).find(isFilledText) ?? "";
    const url = text("url");
    return url === ""
      ? []
      : [
          {
            title: text("title", "name"),
            url,
            snippet: text("summary", "content", "description", "snippet", "text"),
          },
        ];
  });
}
