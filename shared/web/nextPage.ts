import type { IncomingHttpHeaders } from "node:http";
import { isRecord, isString, valueAt } from "@corvane/client-sdk/validation/values.ts";

/** Where a server's list goes on. Shops and the like send a page at a time, and many say so only here. */
export function nextPageOf(url: URL, { link = "" }: IncomingHttpHeaders): string | undefined {
  const links = String(link).matchAll(/<([^<>]*)>([^<]*)/g);
  const [, address] =
    [...links].find(([, , parameters = ""]) => /;\s*rel\s*=\s*"?next\b/i.test(parameters)) ?? [];
  const next = address === undefined ? null : URL.parse(address, url);
  return next && /^https?:$/.test(next.protocol) ? next.href : undefined;
}

/** What is filled in or true only while a list goes on, as many services send it in their data. */
const NEXT_FIELDS = [
  ["@odata.nextLink"],
  ["nextRecordsUrl"],
  ["nextPageToken"],
  ["has_more"],
  ["data", "has_more"],
  ["hasMore"],
  ["data", "hasMore"],
  ["paging", "next"],
];

/** Some name an address also with the last page, or the one of the next article. */
const END_FIELDS = [["has_more"], ["data", "has_more"], ["meta", "has_more"]];
const LIST_ADDRESS = /^(?:https?:\/)?\/.*(?:\?|page)/i;

/** Whether the data that a server has sent are a list that goes on, by its own word. */
export function goesOn(body: unknown): boolean {
  const hasList = [body, valueAt(body, "data")].some(
    (part) => isRecord(part) && Object.values(part).some(Array.isArray),
  );
  const hasEnded =
    END_FIELDS.some((path) => /^(?:false|0)$/i.test(String(valueAt(body, ...path)))) ||
    valueAt(body, "paging", "is_end") === true;
  const next = [["next"], ["links", "next"], ["links", "next", "href"]].map((path) => valueAt(body, ...path));
  const leadsOn = next.some((address) => isString(address) && LIST_ADDRESS.test(address));
  return hasList && !hasEnded && (leadsOn || NEXT_FIELDS.some((path) => Boolean(valueAt(body, ...path))));
}
