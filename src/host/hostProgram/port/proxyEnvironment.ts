import type { Environment } from "../../processes/searchPath.ts";

const HTTPS_PROXY_KEYS = ["ALL_PROXY", "all_proxy", "HTTPS_PROXY", "https_proxy"];
const PROXY_ENVIRONMENT_KEYS = [...HTTPS_PROXY_KEYS, "HTTP_PROXY", "http_proxy"];

const RESPONSE_INVALID = "DESKTOP_HOST_PROXY_RESPONSE_INVALID";

function proxyUrl(kind: string, authority: string): string {
  const scheme = kind.toUpperCase() === "HTTPS" ? "https" : "http";
  const url = URL.parse(`${scheme}://${authority}`);
  // Read from the text: parsing drops a port that is the scheme's default.
  const port = /:(\d+)\/?$/.exec(authority)?.[1];
  if (!url || !port || url.href !== `${url.origin}/`) throw new Error(RESPONSE_INVALID);
  return `${scheme}://${url.hostname}:${Number(port)}`;
}

/**
 * Turns the system's proxy decision, in the form of a proxy auto-configuration result, into the variable that
 * the host program understands. It fails rather than guess or silently connect directly.
 */
export async function resolveDesktopSystemProxyEnvironment(
  serverUrl: string,
  inheritedEnvironment: Environment,
  resolveProxy: (url: string) => Promise<string>,
): Promise<Environment> {
  const url = URL.parse(serverUrl);
  if (!url || !["http:", "https:"].includes(url.protocol) || url.username || url.password) {
    throw new Error("DESKTOP_HOST_PROXY_ENDPOINT_INVALID");
  }
  const isSecure = url.protocol === "https:";
  const explicitKeys = isSecure ? HTTPS_PROXY_KEYS : PROXY_ENVIRONMENT_KEYS;
  if (explicitKeys.some((key) => inheritedEnvironment[key]?.trim())) return {};

  const response = (await resolveProxy(url.href)).trim();
  if (!response) throw new Error("DESKTOP_HOST_PROXY_RESOLUTION_FAILED");
  const directive =
    response
      .split(";")
      .map((piece) => piece.trim())
      .find(Boolean) ?? "";
  if (directive.toUpperCase() === "DIRECT") return {};
  if (/^(?:SOCKS[45]?|QUIC)\b/i.test(directive)) throw new Error("DESKTOP_HOST_PROXY_UNSUPPORTED");
  const [, kind, authority] = /^(PROXY|HTTPS?)\s+(\S+)$/i.exec(directive) ?? [];
  if (!kind || !authority) throw new Error(RESPONSE_INVALID);
  return { [isSecure ? "HTTPS_PROXY" : "HTTP_PROXY"]: proxyUrl(kind, authority) };
}
