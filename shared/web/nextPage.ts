import type { IncomingHttpHeaders } from "node:http";

/** Where a server's list goes on. Shops and the like send a page at a time, and many say so only here. */
export function nextPageOf(url: URL, { link = "" }: IncomingHttpHeaders): string | undefined {
  const links = String(link).matchAll(/<([^<>]*)>([^<]*)/g);
  const [, address] =
    [...links].find(([, , parameters = ""]) => /;\s*rel\s*=\s*"?next\b/i.test(parameters)) ?? [];
  const next = address === undefined ? null : URL.parse(address, url);
  return next && /^https?:$/.test(next.protocol) ? next.href : undefined;
}
