/*
 * Opens the loopback server that local programs and the web application talk to, and hands each
 * request to its route. The upstream is checked first, so a bad address fails the start before any
 * port is opened. Two exact paths have handlers of their own, and all others go to forwardRequest.
 * Failures that a handler does not answer itself are turned into a response here.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { DESKTOP_ACTIVATION_PATH, DESKTOP_BRIDGE_PORTS } from "@corvane/client-sdk/hostProgram/bridge.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { parseBareTransportUrl } from "../../main/shell/endpoints.ts";
import { openLoopbackServer } from "../network/loopbackServer.ts";
import { activateDesktopWindow, forwardKnowledge } from "./browserRoutes.ts";
import { respondJson, type BridgeOptions } from "./exchange.ts";
import { forwardRequest } from "./forward.ts";

export interface DesktopControlPlaneBridge {
  readonly serverUrl: string;
  readonly close: () => Promise<void>;
}

function requirePort(port: number): number {
  if (!isCount(port) || port > 65_535) throw new Error("DESKTOP_CONTROL_PLANE_BRIDGE_PORT_INVALID");
  return port;
}

/** A configured 0 selects any free port. */
export function resolveDesktopControlPlaneBridgePort(
  variant: keyof typeof DESKTOP_BRIDGE_PORTS,
  configured?: string,
): number {
  if (configured === undefined) return DESKTOP_BRIDGE_PORTS[variant];
  // Number alone would accept "80 " or an empty string, so only digits get through; anything else
  // becomes NaN, which requirePort rejects.
  return requirePort(/^\d+$/.test(configured) ? Number(configured) : Number.NaN);
}

function requireControlPlaneRoot(upstreamUrl: string): string {
  const url = parseBareTransportUrl(upstreamUrl);
  // Also covers an address that could not be parsed, whose pathname is undefined.
  if (url?.pathname !== "/") throw new Error("DESKTOP_CONTROL_PLANE_BRIDGE_UPSTREAM_INVALID");
  return `${url.origin}/`;
}

/**
 * Lets local programs reach the control plane through the desktop's own network stack, with its proxy and its
 * trusted certificates. Nothing of a request or a response is logged.
 */
export async function startDesktopControlPlaneBridge(
  options: BridgeOptions,
): Promise<DesktopControlPlaneBridge> {
  const upstreamRoot = requireControlPlaneRoot(options.upstreamUrl);

  function dispatch(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.url === DESKTOP_ACTIVATION_PATH) return activateDesktopWindow(request, response, options);
    if (request.url === "/knowledge-local") return forwardKnowledge(request, response, options);
    return forwardRequest(request, response, upstreamRoot, options);
  }

  const listen = (port: number) =>
    openLoopbackServer(
      (request, response) => {
        dispatch(request, response).catch(() => {
          // A clean end would pass a truncated body off as complete.
          if (response.headersSent) response.destroy();
          else respondJson(response, 502, { code: "DESKTOP_CONTROL_PLANE_BRIDGE_FAILED" });
        });
      },
      "DESKTOP_CONTROL_PLANE_BRIDGE_ADDRESS_INVALID",
      requirePort(port),
    );
  // Any failure to listen leads to the fallback, not just a taken port. A port out of range throws
  // before there is a promise to catch, so it fails the start even with a fallback.
  const server = await listen(options.port).catch((failure: unknown) => {
    if (options.fallbackPort === undefined) throw failure;
    return listen(options.fallbackPort);
  });
  // The address comes from the server because the port may have been 0 or the fallback.
  return Object.freeze({ serverUrl: server.baseUrl, close: () => server.close() });
}
