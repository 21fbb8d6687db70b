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
  ["paging", "next"],
  ["links", "next"],
];

/** Whether the data that a server has sent are a list that goes on, by its own word. */
export function goesOn(body: unknown): boolean {
  const hasList = [body, valueAt(body, "data")].some(
    (part) => isRecord(part) && Object.values(part).some(Array.isArray),
  );
  const next = valueAt(body, "next");
  const isNextAddress = isString(next) && /^(?:https?:\/)?\//.test(next);
  return hasList && (isNextAddress || NEXT_FIELDS.some((path) => Boolean(valueAt(body, ...path))));
}
