import { WebFailure } from "./failure.ts";
import { webRequest, type WebRequest, type WebResponse } from "./http.ts";
import { requirePublicAddress, type AddressRules } from "./publicAddress.ts";

const MAX_REDIRECTS = 5;

export interface PublicResponse extends WebResponse {
  /** After redirects. */
  readonly url: URL;
}

/** Reads from the public web. Every address is checked, also those that redirects name. */
export async function requestPublic(
  request: Omit<WebRequest, "lookup" | "method" | "body">,
  signal: AbortSignal,
  addressRules?: AddressRules,
): Promise<PublicResponse> {
  let { url } = request;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const lookup = await requirePublicAddress(url, addressRules);
    const response = await webRequest({ ...request, url, lookup }, signal);
    const { location } = response.headers;
    const next =
      location !== undefined && /^30[12378]$/.test(`${response.status}`) && URL.parse(location, url);
    if (!next) return { ...response, url };
    url = next;
  }
  throw new WebFailure("WEB_UNREACHABLE", "Too many redirects.");
}
