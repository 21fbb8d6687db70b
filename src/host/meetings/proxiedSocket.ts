/*
 * Opens WebSockets through the proxy that the system's settings give for the address, and reports
 * a failing socket to the router.
 */
import type { DesktopHost } from "../lifecycle/host.ts";
import { createProxyRouter } from "../network/proxiedFetch.ts";
import { readProxySettings } from "../network/systemProxy.ts";

/** WebSockets of the host's own, which follow the system's proxy as its requests do. */
export function createProxiedSocket({
  environment,
  shell,
}: DesktopHost): (url: string) => Promise<WebSocket> {
  const { platform } = shell.application;
  const proxies = createProxyRouter(() => readProxySettings(environment, platform), true);
  return async (url) => {
    // The router is asked with an http scheme, so ws becomes http and wss becomes https; the
    // socket keeps its own.
    const { dispatcher } = await proxies.route(new URL(url.replace(/^ws/, "http")));
    const socket = new WebSocket(url, { dispatcher } as never);
    socket.addEventListener("error", () => proxies.reportFailure());
    return socket;
  };
}
