import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import type { Fetch } from "@corvane/mcp/httpChannel.ts";
import { Agent, EnvHttpProxyAgent, fetch, type RequestInit } from "undici";

/** Each request has its own deadline, and an event stream may be silent for long. */
const NO_TIMEOUTS = { headersTimeout: 0, bodyTimeout: 0 };

const direct = new Agent(NO_TIMEOUTS);
let proxied: EnvHttpProxyAgent | undefined;

/** Follows the proxy variables, which Node's own `fetch` ignores. */
export const serverFetch: Fetch = async (url, init) => {
  const dispatcher = isLoopback(new URL(url)) ? direct : (proxied ??= new EnvHttpProxyAgent(NO_TIMEOUTS));
  return (await fetch(url, { ...(init as RequestInit), dispatcher })) as unknown as Response;
};
