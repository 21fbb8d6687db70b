import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import { captureFailure } from "../failure.ts";
import { captureUrl, withoutFragment } from "./addresses.ts";
import { checkRobots, REDIRECTS } from "./robots.ts";
import { safeGet, type SafeGet, type SafeResponse } from "./safeGet.ts";

export const MAX_PAGE_BYTES = 8 * 1024 * 1024;

export interface FetchedPage {
  /** After redirects, with the fragment. */
  readonly url: string;
  readonly html: string;
}

function decode({ headers, body }: SafeResponse): string {
  const type = headers["content-type"] ?? "";
  const [, format] = /^text\/(html|plain)(?:;|$)/i.exec(type) ?? [];
  const encoding = headers["content-encoding"];
  if (!format || (encoding && encoding.toLowerCase() !== "identity"))
    throw captureFailure("sourceTypeUnsupported");
  const text = decodePage(body, type);
  if (text === undefined) throw captureFailure("sourceTypeUnsupported");
  if (format.toLowerCase() === "html") return text;
  return `<article><pre>${text.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</pre></article>`;
}

/** Reads a page as its site allows, following redirects. */
export async function fetchPage(
  value: string | URL,
  signal: AbortSignal,
  progress: (stage: string) => void,
  get: SafeGet = safeGet,
): Promise<FetchedPage> {
  const requested = new Set<string>();
  let url = captureUrl(value);
  for (;;) {
    const bare = withoutFragment(url);
    if (requested.has(bare.href)) throw captureFailure("sourceRedirectLimit");
    requested.add(bare.href);
    progress("ROBOTS");
    await checkRobots(bare, signal, get);
    progress("FETCHING");
    const response = await get(bare, MAX_PAGE_BYTES, signal);
    const { status, headers } = response;
    if (status === 200) return { url: url.href, html: decode(response) };
    if (status === 401 || status === 403) throw captureFailure("sourceAccessDenied");
    if (!REDIRECTS.includes(status)) throw captureFailure("sourceUnavailable");
    const next = captureUrl(headers.location, bare);
    if (!headers.location?.includes("#")) next.hash = url.hash;
    url = next;
  }
}
