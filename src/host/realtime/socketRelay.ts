import { MessageChannel, type MessagePort } from "node:worker_threads";
import type { RealtimeWebSocketFactory } from "@corvane/client-sdk/realtime/hub/transports.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { hasHiddenParts, hasQuery, parseBareTransportUrl } from "../../main/shell/endpoints.ts";
import type { ProxyRouter } from "../network/proxiedFetch.ts";
import {
  CLOSE_ABNORMAL,
  closeDetails,
  createPortBackedRealtimeWebSocketFactory,
  OPEN,
} from "./portSocket.ts";

const CLOSE_UNSUPPORTED_DATA = 1003;

/** A ticket in the URL would end up in the logs of proxies, so there is never a query. */
export function realtimeWebSocketUrl(text: string): string | undefined {
  const url = URL.parse(text);
  const isValid = url && /^wss?:$/.test(url.protocol) && !hasHiddenParts(url) && !hasQuery(url);
  return isValid ? url.href : undefined;
}

/** The server accepts only the application's origin. The realtime endpoint gets it, and no other. */
export function createDesktopRealtimeWebSocketOriginRule(webSocketUrl: string, applicationUrl: string) {
  const endpoint = realtimeWebSocketUrl(webSocketUrl);
  if (!endpoint) throw new Error("DESKTOP_REALTIME_WEBSOCKET_URL_INVALID");
  const origin = parseBareTransportUrl(applicationUrl)?.origin;
  if (!origin) throw new Error("DESKTOP_REALTIME_ORIGIN_INVALID");
  return {
    requestHeaders: (url: string) => (realtimeWebSocketUrl(url) === endpoint ? { Origin: origin } : {}),
  };
}

function closeSocket(socket: WebSocket, code?: number, reason?: string): void {
  if (socket.readyState > OPEN) return;
  try {
    socket.close(code, reason);
  } catch {
    // Clients may send only some codes, and the socket must close all the same.
    socket.close();
  }
}

/** Connects the port to a new socket. `close` is always the last message. */
export async function relayRealtimeWebSocket(
  port: MessagePort,
  url: string,
  createSocket: (url: string) => Promise<WebSocket>,
): Promise<void> {
  const validUrl = realtimeWebSocketUrl(url);
  if (!validUrl) return port.close();
  let isPortClosed = false;
  port.once("close", () => (isPortClosed = true));
  const finish = (details: { code: number; reason?: string }) => {
    port.postMessage({ kind: "close", ...details });
    port.close();
  };
  const socket = await createSocket(validUrl).catch(() => undefined);
  if (!socket) {
    port.postMessage({ kind: "error" });
    return finish({ code: CLOSE_ABNORMAL });
  }
  if (isPortClosed) return closeSocket(socket);

  socket.addEventListener("open", () => port.postMessage({ kind: "open" }));
  socket.addEventListener("error", () => port.postMessage({ kind: "error" }));
  socket.addEventListener("close", ({ code, reason }) => finish({ code, reason }));
  socket.addEventListener("message", ({ data }) => {
    if (isString(data)) port.postMessage({ kind: "message", data });
    else closeSocket(socket, CLOSE_UNSUPPORTED_DATA, "text frames required");
  });
  port.on("close", () => closeSocket(socket));
  port.on("message", (message: unknown) => {
    if (!isRecord(message)) return;
    const { kind, data } = message;
    if (kind === "send" && isString(data) && socket.readyState === OPEN) socket.send(data);
    if (kind !== "close") return;
    const { code, reason } = closeDetails(message);
    closeSocket(socket, code, reason);
  });
}

/**
 * The host opens the socket itself, since the shell can't set the Origin of a page's handshake. The port
 * gives the hub a socket at once, while the system's proxy settings are still being read.
 */
export function createHostWebSocketFactory(
  webSocketUrl: string,
  applicationUrl: string,
  proxies: ProxyRouter,
): RealtimeWebSocketFactory {
  const { requestHeaders } = createDesktopRealtimeWebSocketOriginRule(webSocketUrl, applicationUrl);
  async function createSocket(url: string): Promise<WebSocket> {
    const { dispatcher } = await proxies.route(new URL(url.replace(/^ws/, "http")));
    const socket = new WebSocket(url, { headers: requestHeaders(url), dispatcher } as never);
    socket.addEventListener("error", () => proxies.reportFailure());
    return socket;
  }
  return createPortBackedRealtimeWebSocketFactory((url) => {
    const { port1, port2 } = new MessageChannel();
    void relayRealtimeWebSocket(port2, url, createSocket);
    return port1;
  });
}
