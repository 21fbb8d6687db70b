/*
 * Defines which web addresses the desktop application accepts and looks up the configured ones.
 * The small predicates on parsed URLs are combined in two ways: one parser answers undefined, for
 * callers that test a value, and the others throw the code they were given. Lookup and validation
 * are separate steps, so a value read from the environment is unchecked until it goes through
 * resolveDesktopApplicationEndpoints.
 */
import type { DesktopApplicationIdentity } from "./applicationIdentity.ts";

type Environment = Readonly<Record<string, string | undefined>>;

export interface DesktopApplicationEndpoints {
  readonly apiUrl: string;
  readonly appUrl: string;
}

export const DEFAULT_API_URL = "http://127.0.0.1:8080";
const DEFAULT_APP_URL = "http://127.0.0.1:3000";

export function isDesktopTransportUrl(url: URL): boolean {
  return url.protocol === "http:" || url.protocol === "https:";
}

/** Whether the address carries user information or a fragment, be it an empty one. */
export function hasHiddenParts(url: URL): boolean {
  // The href is searched because url.hash is empty both without a fragment and for a bare "#".
  return url.username !== "" || url.password !== "" || url.href.includes("#");
}

export function hasQuery(url: URL): boolean {
  // For the same reason this doesn't use url.search, which is empty for a trailing "?".
  return url.href.includes("?");
}

/** An HTTP or HTTPS address without user information, query or fragment; otherwise undefined. */
export function parseBareTransportUrl(value: unknown): URL | undefined {
  const url = typeof value === "string" ? URL.parse(value) : null;
  return url && isDesktopTransportUrl(url) && !hasHiddenParts(url) && !hasQuery(url) ? url : undefined;
}

/**
 * A query is allowed here; endpoint adds the stricter rule.
 */
export function safeDesktopApplicationUrl(text: string, code: string): URL {
  const url = URL.parse(text);
  if (!url || !isDesktopTransportUrl(url) || hasHiddenParts(url)) throw new Error(code);
  return url;
}

function endpoint(text: string, code: string): string {
  const url = safeDesktopApplicationUrl(text, code);
  if (hasQuery(url)) throw new Error(code);
  return url.href.replace(/\/$/, "");
}

export function resolveDesktopApplicationEndpoints(
  configured: Partial<DesktopApplicationEndpoints>,
): DesktopApplicationEndpoints {
  return {
    apiUrl: endpoint(configured.apiUrl ?? DEFAULT_API_URL, "DESKTOP_API_URL_INVALID"),
    appUrl: endpoint(configured.appUrl ?? DEFAULT_APP_URL, "DESKTOP_APP_URL_INVALID"),
  };
}

/** A development build leaves the production variables alone, so that it never reaches production. */
export function desktopApiUrl(
  { variant }: DesktopApplicationIdentity,
  environment: Environment,
): string | undefined {
  const name = variant === "development" ? "CORVANE_DEV_API_URL" : "CORVANE_API_URL";
  // An empty variable counts as unset, so that a default can apply; passed on as "" it would be
  // refused as an endpoint.
  return environment[name] || undefined;
}

export function desktopAppUrl(
  { variant }: DesktopApplicationIdentity,
  environment: Environment,
): string | undefined {
  const name = variant === "development" ? "CORVANE_DEV_APP_URL" : "CORVANE_APP_URL";
  return environment[name] || undefined;
}

export function desktopInsecureHttpEnabled(environment: Environment): boolean {
  // Exactly "true" enables it, the text that deploymentEnvironment writes; "1" or "TRUE" does not.
  return environment.CORVANE_ALLOW_INSECURE_HTTP === "true";
}

export function desktopDocumentationUrl(appUrl: string): string {
  const url = safeDesktopApplicationUrl(appUrl, "DESKTOP_APP_URL_INVALID");
  return new URL("/docs/v1.0", url.origin).href;
}
