import { WebFailure } from "./failure.ts";
import { usesProxy, webRequest, type WebRequest, type WebResponse } from "./http.ts";
import { requirePublicAddress, type AddressRules } from "./publicAddress.ts";

const MAX_REDIRECTS = 5;

export interface PublicResponse extends WebResponse {
  /** After redirects. */
  readonly url: URL;
}

/** Other headers may hold credentials, which are only for the server that the caller has named. */
const HARMLESS_HEADERS = ["accept", "accept-language", "content-type", "user-agent"];

export type PublicRequest = Omit<WebRequest, "lookup">;

function redirected(
  { method = "GET", body, headers, ...request }: PublicRequest,
  url: URL,
  status: number,
): PublicRequest {
  const isRead = method === "GET" || method === "HEAD";
  const becomesRead = !isRead && (status === 303 || (method === "POST" && status < 303));
  const isSameOrigin = url.origin === request.url.origin;
  const kept = Object.entries(headers).filter(
    ([name]) =>
      (isSameOrigin || HARMLESS_HEADERS.includes(name.toLowerCase())) &&
      !(becomesRead && name.toLowerCase().startsWith("content-")),
  );
  return {
    ...request,
    url,
    method: becomesRead ? "GET" : method,
    headers: Object.fromEntries(kept),
    ...(!becomesRead && body !== undefined && { body }),
  };
}

/** Talks to the public web. It follows no redirect. */
export async function requestPublicOnce(
  request: PublicRequest,
  signal: AbortSignal,
  addressRules?: AddressRules,
): Promise<WebResponse> {
  const isProxied = (url: URL) => !request.isDirect && usesProxy(url);
  const lookup = await requirePublicAddress(request.url, { isProxied, ...addressRules });
  return webRequest({ ...request, lookup }, signal);
}

/** Talks to the public web. Every address is checked, also those that redirects name. */
export async function requestPublic(
  request: PublicRequest,
  signal: AbortSignal,
  addressRules?: AddressRules,
): Promise<PublicResponse> {
  let next = request;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const { url } = next;
    const response = await requestPublicOnce(next, signal, addressRules);
    const { location } = response.headers;
    const target =
      location !== undefined && /^30[12378]$/.test(`${response.status}`) && URL.parse(location, url);
    if (!target) return { ...response, url };
    next = redirected(next, target, response.status);
  }
  throw new WebFailure("WEB_UNREACHABLE", "Too many redirects.");
}
