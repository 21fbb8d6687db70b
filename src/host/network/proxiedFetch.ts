import { setTimeout as delay } from "node:timers/promises";
import { noticeSleep, onSlept, sleepCount } from "@corvane/client-sdk/async/sleep.ts";
import { IDEMPOTENCY_HEADER } from "@corvane/client-sdk/controlPlane/operation.ts";
import { failureChain, failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import type { CertificateVerifier } from "../../main/shell/loopbackCertificate.ts";
import type { BytesRequest } from "./dispatchers.ts";
import { NO_PROXY, type ProxySettings } from "@corvane/web/proxyRules.ts";
import { findProxy } from "./proxyScript.ts";

export type Fetch = typeof fetch;

export const addressOf = (input: Parameters<Fetch>[0]): URL | null =>
  URL.parse(typeof input === "object" && "url" in input ? input.url : input);

export type Dispatcher = NonNullable<RequestInit["dispatcher"]>;

let loopbackVerifier: CertificateVerifier | undefined;

/** Holds for the whole process, like the replaced `fetch`. Set it before the first request. */
export function verifyLoopbackCertificates(verifier: CertificateVerifier | undefined): void {
  loopbackVerifier = verifier;
}

const verifierFor = (url: URL) =>
  url.protocol === "https:" && isLoopback(url) ? loopbackVerifier : undefined;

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

/** Of the connections to this computer itself, which a sleep doesn't break. */
const HERE = "here";

/** Finds the way to an address. The settings are read when the first request leaves this computer. */
export function createProxyRouter(readSettings: () => Promise<ProxySettings>, isLongLived: boolean) {
  const dispatchers = new Map<string | CertificateVerifier | undefined, Dispatcher>();
  let settings: Promise<ProxySettings> | undefined;
  let readAt = 0;

  // Nobody answers on these any more. What waits for an answer fails at once.
  onSlept(() => {
    settings = undefined;
    for (const [key, dispatcher] of dispatchers) {
      if (key === HERE || typeof key === "function") continue;
      dispatchers.delete(key);
      void dispatcher.destroy();
    }
  });

  function currentSettings(): Promise<ProxySettings> {
    if (!settings) readAt = performance.now();
    settings ??= readSettings();
    return settings;
  }

  return {
    async route(url: URL): Promise<{ dispatcher: Dispatcher; isProxied: boolean }> {
      // Whoever comes back to their computer mustn't wait on a connection from before.
      noticeSleep();
      const current = isLoopback(url) ? NO_PROXY : await currentSettings();
      const [{ createDispatcher }, first] = await Promise.all([
        import("./dispatchers.ts"),
        findProxy(url, current),
      ]);
      const dispatchTo = (
        target: URL,
        proxy: string | undefined,
        ...[options, handler]: Parameters<Dispatcher["dispatch"]>
      ) => {
        const verifier = verifierFor(target);
        const key = proxy ?? verifier ?? (isLoopback(target) ? HERE : undefined);
        const dispatcher =
          dispatchers.get(key) ?? (createDispatcher(proxy, verifier) as unknown as Dispatcher);
        dispatchers.set(key, dispatcher);
        return dispatcher.dispatch(
          isLongLived ? { ...options, headersTimeout: 0, bodyTimeout: 0 } : options,
          handler,
        );
      };
      // A redirect may lead to where another proxy, or none, is right.
      const dispatch: Dispatcher["dispatch"] = (options, handler) => {
        const target = new URL(options.origin ?? url);
        if (target.origin === url.origin) return dispatchTo(target, first, options, handler);
        void findProxy(target, isLoopback(target) ? NO_PROXY : current).then((proxy) =>
          dispatchTo(target, proxy, options, handler),
        );
        return true;
      };
      return { dispatcher: { dispatch } as Dispatcher, isProxied: first !== undefined };
    },
    reportFailure(): void {
      if (performance.now() - readAt > SETTINGS_AGE_MS) settings = undefined;
    },
  };
}

export type ProxyRouter = ReturnType<typeof createProxyRouter>;

const isBytesRequest = (init: RequestInit | undefined): init is BytesRequest =>
  init?.method === "POST" && init.redirect === "error" && init.body instanceof Uint8Array;

/** The network takes its time to come back. */
const AWAKE_DELAYS_MS = [0, 1000, 3000, 5000];

/** Whether it does no harm when it is done twice. */
function isRepeatable(input: Parameters<Fetch>[0], { method, headers, body }: RequestInit = {}): boolean {
  if (typeof input === "object" && "url" in input) return false;
  if (method === undefined || method === "GET" || method === "HEAD") return true;
  return new Headers(headers).has(IDEMPOTENCY_HEADER) && !(body instanceof ReadableStream);
}

/** Sends again what was lost because the computer has slept. */
const createWokenFetch =
  (send: Fetch): Fetch =>
  async (input, init) => {
    const sleeps = sleepCount();
    try {
      return await send(input, init);
    } catch (failure) {
      if (sleepCount() === sleeps || !isRepeatable(input, init)) throw failure;
      for (const waitMs of AWAKE_DELAYS_MS) {
        await delay(waitMs, undefined, init?.signal ? { signal: init.signal } : {});
        const response = await send(input, init).catch(() => undefined);
        if (response) return response;
      }
      throw failure;
    }
  };

/**
 * Sends through the proxy that the settings name.
 *
 * Long-lived requests have no time limit and connections of their own. Many share one, and there a response
 * that isn't read holds up all others.
 */
export function createProxiedFetch(
  send: Fetch,
  readSettings: () => Promise<ProxySettings>,
  isLongLived = false,
): Fetch {
  const router = createProxyRouter(readSettings, isLongLived);
  return createWokenFetch(async (input, init) => {
    const url = addressOf(input);
    if (!url || (isLoopback(url) && !isLongLived && !verifierFor(url))) return send(input, init);
    const { dispatcher, isProxied } = await router.route(url);
    try {
      return await (isBytesRequest(init)
        ? (await import("./dispatchers.ts")).sendBytes(url, init, dispatcher)
        : send(input, { ...init, dispatcher }));
    } catch (failure) {
      router.reportFailure();
      if (!isProxied || !isUnreachable(failure)) throw failure;
      throw new TypeError("net::ERR_PROXY_CONNECTION_FAILED", { cause: failure });
    }
  });
}
