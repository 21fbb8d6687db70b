import { ostrelKeltSiteOrigin } from "@corvane/assistant-runtime/ostrel-kelt/sites.ts";
import { isRecord, isString, present } from "@corvane/client-sdk/validation/values.ts";

/** What leaves a browser's profile: only the cookies that the one site would get anyway. */

export interface StoredCookie {
  readonly name: string;
  readonly value: string;
  readonly domain: string;
  readonly path?: string;
  readonly secure?: boolean;
  /** In seconds; 0 or less for a session's. */
  readonly expires?: number;
}

export interface CookiePair {
  readonly name: string;
  readonly value: string;
}

const TOKEN = /^[\w!#$%&'*+.^`|~-]+$/;
const MAX_VALUE_LENGTH = 4096;

const isFilled = (value: unknown): value is string => isString(value) && value !== "";

/** A cookie of the browser's protocol; nothing for one without a name or a domain. */
export function storedBrowserCookie(cookie: unknown): StoredCookie | undefined {
  if (!isRecord(cookie)) return undefined;
  const { name, value, domain, path, secure, expires } = cookie;
  if (!isFilled(name) || !isFilled(domain)) return undefined;
  return present({
    name,
    value: isString(value) ? value : "",
    domain,
    path: isString(path) ? path : undefined,
    secure: typeof secure === "boolean" ? secure : undefined,
    expires: typeof expires === "number" && Number.isFinite(expires) ? expires : undefined,
  });
}

/** Names differ in letter case between sites and tools: the last one wins, in the first one's place. */
function uniquePairs(pairs: readonly CookiePair[]): CookiePair[] {
  const unique = new Map<string, CookiePair>();
  for (const pair of pairs) unique.set(pair.name.toLowerCase(), pair);
  return [...unique.values()];
}

export function parseOstrelKeltBrowserCookies(header: string): CookiePair[] {
  const pairs = header.split(";").map((piece) => {
    const separator = piece.indexOf("=");
    return { name: piece.slice(0, Math.max(separator, 0)).trim(), value: piece.slice(separator + 1).trim() };
  });
  return uniquePairs(
    pairs.filter(
      ({ name, value }) => TOKEN.test(name) && value.length <= MAX_VALUE_LENGTH && !/[\r\n\0]/.test(value),
    ),
  );
}

/** With a leading dot, the domain's subdomains get the cookie too. */
export function cookieDomainMatches(domain: string, host: string): boolean {
  const name = domain.replace(/^\./, "");
  return name !== "" && (name === host || (domain.startsWith(".") && host.endsWith(`.${name}`)));
}

export function cookiePathMatches(cookiePath: string, requestPath: string): boolean {
  if (!cookiePath.startsWith("/")) return false;
  if (cookiePath === "/" || cookiePath === requestPath) return true;
  return requestPath.startsWith(cookiePath.endsWith("/") ? cookiePath : `${cookiePath}/`);
}

/** The header that a site receives; empty when none of the cookies is for it. */
export function selectOstrelKeltBrowserCookieHeader(
  cookies: readonly StoredCookie[],
  origin: string,
  now = Date.now() / 1000,
): string {
  if (ostrelKeltSiteOrigin(origin) === undefined) throw new Error("OSTREL_KELT_BASE_URL_INVALID");
  const { hostname, pathname, protocol } = new URL(origin);
  const received = cookies.filter(
    ({ name, value, domain, path, secure, expires = 0 }) =>
      TOKEN.test(name.trim()) &&
      value.length <= MAX_VALUE_LENGTH &&
      !/[;\r\n\0]/.test(value) &&
      cookieDomainMatches(domain.trim().toLowerCase(), hostname.toLowerCase()) &&
      cookiePathMatches(path || "/", pathname || "/") &&
      (!secure || protocol === "https:") &&
      (expires <= 0 || expires > now),
  );
  return uniquePairs(received.map(({ name, value }) => ({ name: name.trim(), value })))
    .map(({ name, value }) => `${name}=${value}`)
    .join("; ");
}

/** The platform's own login, which only its home page issues. */
export const hasWorkflowSession = (header: string): boolean => /(?:^|; *)TIRVEXID=/i.test(header);
