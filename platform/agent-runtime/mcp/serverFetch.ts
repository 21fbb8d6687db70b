import { onSlept } from "@corvane/client-sdk/async/sleep.ts";
import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import type { Fetch } from "@corvane/mcp/httpChannel.ts";
import { proxyOf } from "@corvane/web/http.ts";
import { Agent, fetch, ProxyAgent, type Dispatcher, type RequestInit } from "undici";

/** Each request has its own deadline, and an event stream may be silent for long. */
const NO_TIMEOUTS = { headersTimeout: 0, bodyTimeout: 0 };

const here = new Agent(NO_TIMEOUTS);
/** By the proxy that they lead through. */
const dispatchers = new Map<string | undefined, Dispatcher>();

// Nobody answers on these any more. What waits for an answer learns it at once.
onSlept(() => {
  for (const dispatcher of dispatchers.values()) void dispatcher.destroy();
  dispatchers.clear();
});

function dispatcherFor(url: URL): Dispatcher {
  if (isLoopback(url)) return here;
  const proxy = proxyOf(url);
  const dispatcher =
    dispatchers.get(proxy) ??
    (proxy === undefined ? new Agent(NO_TIMEOUTS) : new ProxyAgent({ uri: proxy, ...NO_TIMEOUTS }));
  dispatchers.set(proxy, dispatcher);
  return dispatcher;
}

/** Follows the proxy variables, which Node's own `fetch` ignores. */
export const serverFetch: Fetch = async (url, init) => {
  const dispatcher = dispatcherFor(new URL(url));
  return (await fetch(url, { ...(init as RequestInit), dispatcher })) as unknown as Response;
};
