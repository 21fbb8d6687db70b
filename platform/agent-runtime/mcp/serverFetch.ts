import type { Fetch } from "@corvane/mcp/httpChannel.ts";
import { proxyOf } from "@corvane/web/http.ts";
import { Agent, fetch, ProxyAgent, type Dispatcher, type RequestInit } from "undici";

/** Each request has its own deadline, and an event stream may be silent for long. */
const NO_TIMEOUTS = { headersTimeout: 0, bodyTimeout: 0 };

/** By the proxy that they lead through. */
const dispatchers = new Map<string | undefined, Dispatcher>([[undefined, new Agent(NO_TIMEOUTS)]]);

/** Follows the proxy variables, which Node's own `fetch` ignores. */
export const serverFetch: Fetch = async (url, init) => {
  const proxy = proxyOf(new URL(url));
  const dispatcher = dispatchers.get(proxy) ?? new ProxyAgent({ uri: proxy ?? "", ...NO_TIMEOUTS });
  dispatchers.set(proxy, dispatcher);
  return (await fetch(url, { ...(init as RequestInit), dispatcher })) as unknown as Response;
};
