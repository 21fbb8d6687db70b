import type { Fetch } from "@corvane/mcp/httpChannel.ts";
import { usesProxy } from "@corvane/web/http.ts";
import { Agent, EnvHttpProxyAgent, fetch, type RequestInit } from "undici";

/** Each request has its own deadline, and an event stream may be silent for long. */
const NO_TIMEOUTS = { headersTimeout: 0, bodyTimeout: 0 };

const direct = new Agent(NO_TIMEOUTS);
let proxied: EnvHttpProxyAgent | undefined;

/** Follows the proxy variables, which Node's own `fetch` ignores. */
export const serverFetch: Fetch = async (url, init) => {
  const dispatcher = usesProxy(new URL(url)) ? (proxied ??= new EnvHttpProxyAgent(NO_TIMEOUTS)) : direct;
  return (await fetch(url, { ...(init as RequestInit), dispatcher })) as unknown as Response;
};
