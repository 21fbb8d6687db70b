import { isRecord, isString } from "../validation/values.ts";
import type { KnowledgeTransport } from "./client.ts";

/** What may change without making it another search. */
const WITHIN_SEARCH = ["page", "pageSize", "sort", "scoreAbove", "minScore", "searchSession"];

function searchKey(parameters: URLSearchParams): string {
  const key = new URLSearchParams(parameters);
  for (const name of WITHIN_SEARCH) key.delete(name);
  key.sort();
  return key.toString();
}

/** Sends the token that the server gave for a search's first page with its other pages and orders. */
export function withKnowledgeSearchSession(transport: KnowledgeTransport): KnowledgeTransport {
  let current: { readonly key: string; token?: string } | undefined;
  return async (path, body, signal) => {
    const url = new URL(path, "https://knowledge.invalid");
    const key = searchKey(url.searchParams);
    if (current?.key !== key) current = { key };
    const search = current;
    if (search.token !== undefined) url.searchParams.set("searchSession", search.token);
    const answer = await transport(url.pathname + url.search, body, signal);
    if (!signal?.aborted && search === current && isRecord(answer) && isString(answer["searchSession"]))
      search.token = answer["searchSession"];
    return answer;
  };
}
