/*
 * Opens a workspace's event stream over HTTP. The workspace is first resolved to tenant, actor and
 * bearer, then the cursor is checked, a ticket is issued, and ticket and cursor are posted to the
 * stream endpoint. A good answer has its body passed through under fixed headers; other answers
 * are reduced to an empty response.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  parseRealtimeCursorRejectionCode,
  REALTIME_PROTOCOL_VERSION,
  REALTIME_STREAM_PATH,
  realtimeCursorRejectionHeader,
} from "@corvane/client-sdk/realtime/protocol.ts";
import type { RealtimeScope } from "@corvane/client-sdk/realtime/scopes.ts";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";

export type StreamExecutionEvents = (
  workspaceId: string,
  cursor?: string,
  scopes?: readonly RealtimeScope[],
  signal?: AbortSignal,
) => Promise<Response>;

const STREAM_HEADERS = {
  "Access-Control-Allow-Origin": "*",
  "Cache-Control": "private, no-cache, no-store, no-transform",
  "Content-Type": "text/event-stream; charset=utf-8",
  "X-Content-Type-Options": "nosniff",
};

/** Nothing of the server's response is passed on but its status and a known cursor rejection. */
function failureResponse({ status, headers, body }: Response): Response {
  // The body is never read, so it is cancelled to let go of the connection; a failed cancel
  // changes nothing for the caller.
  body?.cancel().catch(() => undefined);
  const rejection = parseRealtimeCursorRejectionCode(headers.get(realtimeCursorRejectionHeader));
  // The constructor throws for a status of 0, as an error response has, so 0 becomes 502 while 403
  // stays 403.
  return new Response(null, {
    status: status || 502,
    headers: {
      "Cache-Control": "private, no-cache, no-store, max-age=0, must-revalidate",
      ...(rejection && { [realtimeCursorRejectionHeader]: rejection }),
    },
  });
}

/** Opens the workspace's server-sent events, for networks that block WebSockets. */
export function createEventStreamProxy(
  client: Pick<ControlPlaneClient, "issueRealtimeTicketV1">,
  identity: ScopeIdentity,
  baseUrl: string,
  fetchImpl: typeof fetch,
): StreamExecutionEvents {
  const scopeOf = workspaceScope(identity, {
    invalid: "DESKTOP_WORK_ITEMS_WORKSPACE_INVALID",
    denied: "DESKTOP_WORK_ITEMS_WORKSPACE_SCOPE_DENIED",
  });
  return async function streamExecutionEvents(workspaceId, cursor, scopes = [], signal) {
    const { tenantId, actorId: targetUserId, bearer } = await scopeOf(workspaceId);
    // No cursor is fine, but a blank one, one of 513 characters or one with a control character is
    // refused before a ticket is spent on it.
    if (
      cursor !== undefined &&
      (cursor.trim() === "" || cursor.length > 512 || hasControlCharacter(cursor))
    ) {
      throw new Error("DESKTOP_REALTIME_CURSOR_INVALID");
    }
    const { ticket, protocolVersion, expiresAt } = await client.issueRealtimeTicketV1(
      { tenantId, targetUserId, protocolVersion: REALTIME_PROTOCOL_VERSION },
      bearer,
      { signal },
    );
    // A redirect rejects the fetch, so bearer and ticket are not sent on to another address.
    // JSON.stringify leaves out an undefined cursor.
    const upstream = await fetchImpl(baseUrl.replace(/\/$/, "") + REALTIME_STREAM_PATH, {
      method: "POST",
      headers: {
        Accept: "text/event-stream",
        Authorization: `Bearer ${bearer}`,
        "Content-Type": "application/json",
      },
      body: JSON.stringify({ ticket, tenantId, targetUserId, protocolVersion, expiresAt, cursor, scopes }),
      cache: "no-store",
      redirect: "error",
      ...(signal && { signal }),
    });
    if (!upstream.ok || !upstream.body) return failureResponse(upstream);
    return new Response(upstream.body, { status: 200, headers: STREAM_HEADERS });
  };
}
