/*
 * Builds the HTTP request for a web search and reads the response, for several services with
 * different formats. One table holds what differs between protocols, and both exported functions
 * look up their entry there, so a response must be parsed with the protocol that its request was
 * built for. Nothing is sent here: the caller gets the URL, method, headers and perhaps a body,
 * and does the exchange itself. The table's type demands an entry for each member of the protocol
 * union, so a new protocol does not compile until it is described here.
 */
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
  /** An endpoint that this protocol had before; stored connections may still name it. */
  readonly formerPath?: string;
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
    // A "data" record without pages is a valid answer with no hits and gives []. Without that
    // record the result is false, which the parser below reports as a foreign response.
    results: (response) =>
      isRecord(valueAt(response, "data")) && (valueAt(response, "data", "webPages", "value") ?? []),
  },
  BRAVE: {
    path: "/res/v1/web/search",
    authorization: (key) => ({ "X-Subscription-Token": key }),
    request: (query, count) => ({ query: { q: query, count: String(count), text_decorations: "false" } }),
    // The "type" marks a response of this protocol, so a missing "web" part means no hits rather
    // than a foreign response.
    results: (response) =>
      valueAt(response, "type") === "search" && (valueAt(response, "web", "results") ?? []),
  },
  DEEPSEEK: {
    path: "/v1/tools/search",
    formerPath: "/anthropic/v1/messages",
    authorization: bearer,
    // Longer queries are cut, not refused: of 200 characters the first 128 are sent.
    request: (query, count) => ({ body: { query: query.slice(0, 128), count } }),
    results: (response) => valueAt(response, "results"),
  },
  DASHSCOPE: {
    path: "/api/v1/services/aigc/text-generation/generation",
    authorization: bearer,
    // The count is not sent, so callers cannot rely on it to limit the list. The default model
    // applies only when the argument is undefined.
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
  // A base URL without a path parses to "/" and gets the protocol's path, as does one that still
  // has the former path. Any other path is taken as the full endpoint and kept.
  if (url.pathname === "/" || url.pathname === protocol.formerPath) url.pathname = protocol.path;
  // An empty model id has to become undefined here, or it would suppress the protocol's default
  // model.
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
  // This replaces any query that the base URL had, whereas a POST request keeps it.
  url.search = new URLSearchParams(request.query).toString();
  return { url, method: "GET", headers };
}

/** Undefined for a response that is not of the protocol. */
export function parseWebSearchResults(
  protocol: WebSearchProtocol,
  response: unknown,
): WebSearchResult[] | undefined {
  const results = protocols[protocol].results(response);
  // An empty list stays [], so callers can tell "no hits" from a response in another format.
  if (!Array.isArray(results)) return undefined;
  return results.filter(isRecord).flatMap((result) => {
    // The first key with filled text wins, in the order given: a result with no "title" but a
    // "name" takes the name. With none, the text is empty, and a result without a URL is dropped.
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
