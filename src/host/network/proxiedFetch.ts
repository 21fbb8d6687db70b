import { setGlobalProxyFromEnv } from "node:http";
import { failureChain, failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import { NO_PROXY, proxyFor, type ProxySettings } from "./proxyRules.ts";

export type Fetch = typeof fetch;

export const addressOf = (input: Parameters<Fetch>[0]): URL | null =>
  URL.parse(typeof input === "object" && "url" in input ? input.url : input);

export type Dispatcher = NonNullable<RequestInit["dispatcher"]>;

/** Under this name Node's client keeps what carries its requests. */
const GLOBAL_DISPATCHER = Symbol.for("undici.globalDispatcher.2");

const globalDispatcher = () =>
  (globalThis as unknown as { readonly [GLOBAL_DISPATCHER]: Dispatcher })[GLOBAL_DISPATCHER];

/** Node makes further clients only for the whole process and behind a proxy; this takes one from there. */
function createDispatcher(proxy: string | undefined): Dispatcher {
  const address = proxy ?? "http://localhost";
  const direct = proxy === undefined ? "*" : ",";
  const restore = setGlobalProxyFromEnv({ http_proxy: address, https_proxy: address, no_proxy: direct });
  const dispatcher = globalDispatcher();
  restore();
  return dispatcher;
}

/** For a request that goes to a proxy, each of these says that there was no way to it. */
const UNREACHABLE = new Set<unknown>([
  "EAI_AGAIN",
  "ECONNREFUSED",
  "EHOSTUNREACH",
  "ENETUNREACH",
  "ENOTFOUND",
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
]);

const isUnreachable = (failure: unknown) =>
  failureChain(failure).some((each) => UNREACHABLE.has(failureField(each, "code")));

/** People change networks, and their proxy with them; a failure is the moment to look again. */
const SETTINGS_AGE_MS = 10_000;

/** Finds the way to an address. The settings are read when the first request leaves this computer. */
export function createProxyRouter(readSettings: () => Promise<ProxySettings>, isLongLived: boolean) {
  const dispatchers = new Map<string | undefined, Dispatcher>();
  let settings: Promise<ProxySettings> | undefined;
  let readAt = 0;

  function currentSettings(): Promise<ProxySettings> {
    if (!settings) readAt = performance.now();
    settings ??= readSettings();
    return settings;
  }

  function dispatcherTo(proxy: string | undefined): Dispatcher {
    if (proxy === undefined && !isLongLived) return globalDispatcher();
    const dispatcher = dispatchers.get(proxy) ?? createDispatcher(proxy);
    dispatchers.set(proxy, dispatcher);
    return dispatcher;
  }

  return {
    async route(url: URL): Promise<{ dispatcher: Dispatcher; isProxied: boolean }> {
      const current = isLoopback(url) ? NO_PROXY : await currentSettings();
      // A redirect may lead to where another proxy, or none, is right.
      const dispatch: Dispatcher["dispatch"] = (options, handler) =>
        dispatcherTo(proxyFor(new URL(options.origin ?? url), current)).dispatch(
          isLongLived ? { ...options, headersTimeout: 0, bodyTimeout: 0 } : options,
          handler,
        );
      return { dispatcher: { dispatch } as Dispatcher, isProxied: Boolean(proxyFor(url, current)) };
    },
    reportFailure(): void {
      if (performance.now() - readAt > SETTINGS_AGE_MS) settings = undefined;
    },
  };
}

export type ProxyRouter = ReturnType<typeof createProxyRouter>;

/**
 * Sends through the proxy that the settings name.
 *
 * Long-lived requests have no time limit and connections of their own. Many share one, and there an answer
 * that isn't read holds up all others.
 */
export function createProxiedFetch(
  send: Fetch,
  readSettings: () => Promise<ProxySettings>,
  isLongLived = false,
): Fetch {
  const router = createProxyRouter(readSettings, isLongLived);
  return async (input, init) => {
    const url = addressOf(input);
    if (!url || (isLoopback(url) && !isLongLived)) return send(input, init);
    const { dispatcher, isProxied } = await router.route(url);
    try {
      return await send(input, { ...init, dispatcher });
    } catch (failure) {
      router.reportFailure();
      if (!isProxied || !isUnreachable(failure)) throw failure;
      throw new TypeError("net::ERR_PROXY_CONNECTION_FAILED", { cause: failure });
    }
  };
}
