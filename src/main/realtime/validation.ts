/*
 * Checks subscription requests and derives the WebSocket address from the base URL. Bad input
 * makes either function throw an error code.
 */
import { REALTIME_WEBSOCKET_PATH } from "@corvane/client-sdk/realtime/protocol.ts";
import { isSafeIdentifier } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { RealtimeSubscriptionRequest } from "../../shared/realtime/requests.ts";
import { hasQuery, safeDesktopApplicationUrl } from "../shell/endpoints.ts";

const isId = isSafeIdentifier(256);

export function validateSubscriptionRequest(request: RealtimeSubscriptionRequest): void {
  const { workspaceId, subscriptionId, scope } = request;
  if (!isId(workspaceId)) throw new Error("DESKTOP_REALTIME_WORKSPACE_INVALID");
  if (!isUuid(subscriptionId)) throw new Error("DESKTOP_REALTIME_SUBSCRIPTION_INVALID");
  if (!isId(scope.id)) throw new Error("DESKTOP_REALTIME_SCOPE_INVALID");
  // These scopes name the workspace itself: a request for workspace w1 with scope id w2 is
  // refused.
  if ((scope.type === "workspace" || scope.type === "workspace_members") && scope.id !== workspaceId) {
    throw new Error("DESKTOP_REALTIME_SCOPE_MISMATCH");
  }
  // Only a workspace scope may have an id that is not a UUID; workspace_members must pass this
  // check as well as the one above.
  if (scope.type !== "workspace" && !isUuid(scope.id)) throw new Error("DESKTOP_REALTIME_SCOPE_INVALID");
}

export function desktopRealtimeWebSocketUrl(baseUrl: string): string {
  const code = "DESKTOP_REALTIME_BASE_URL_DENIED";
  const url = safeDesktopApplicationUrl(baseUrl, code);
  if (hasQuery(url)) throw new Error(code);
  url.protocol = url.protocol === "https:" ? "wss:" : "ws:";
  // A base without a path has the pathname "/", which becomes empty before the socket path is
  // added.
  url.pathname = url.pathname.replace(/\/$/, "") + REALTIME_WEBSOCKET_PATH;
  return url.href;
}
