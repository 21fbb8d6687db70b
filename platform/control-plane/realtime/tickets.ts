/*
 * Issues short-lived tickets and redeems each of them once. Both methods share one map from a
 * ticket's hash to its holder; the ticket itself goes to the client and isn't kept.
 */
import type { RealtimeTicket } from "@corvane/client-sdk/controlPlane/operations/realtime.ts";
import { REALTIME_PROTOCOL_VERSION } from "@corvane/client-sdk/realtime/protocol.ts";
import { hashOf, newToken } from "../login/secrets.ts";
import { ApiError, type ControlPlane, type Principal } from "../module.ts";
import { serviceKey } from "../services.ts";

const TICKET_LIFETIME_MS = 30_000;

interface TicketClaims {
  readonly tenantId: string;
  readonly targetUserId: string;
  readonly protocolVersion: string;
}

export interface TicketHolder extends Principal {
  readonly tenantId: string;
}

/** Kept in memory: after a restart a client just asks for another. */
export function createTickets({ sql, now }: ControlPlane) {
  // Entries stand in the order of issue, and as all live equally long, also in the order of
  // expiry. The sweep in `issue` relies on this.
  const open = new Map<string, TicketHolder & { readonly expiresAt: number }>();
  return {
    issue({ actorId, sessionId }: Principal, claims: TicketClaims): RealtimeTicket {
      const { tenantId, targetUserId, protocolVersion } = claims;
      if (protocolVersion !== REALTIME_PROTOCOL_VERSION)
        throw new ApiError(400, "REALTIME_PROTOCOL_UNSUPPORTED");
      // A membership in any workspace of the tenant is enough here. The particular workspace is
      // checked when the stream opens.
      const membership = sql.get`SELECT 1 FROM memberships JOIN workspaces ON id = workspace_id
        WHERE actor_id = ${actorId} AND tenant_id = ${tenantId}`;
      if (targetUserId !== actorId || !membership) throw new ApiError(403, "REALTIME_TICKET_DENIED");
      for (const [key, { expiresAt }] of open) {
        // The first ticket that is still valid ends the sweep, as those behind it expire no
        // earlier.
        if (expiresAt > now()) break;
        open.delete(key);
      }
      const ticket = newToken("rt_");
      const expiresAt = now() + TICKET_LIFETIME_MS;
      open.set(hashOf(ticket), { actorId, sessionId, tenantId, expiresAt });
      return { ticket, protocolVersion, expiresAt: new Date(expiresAt).toISOString() };
    },

    redeem(ticket: string): TicketHolder {
      const key = hashOf(ticket);
      const holder = open.get(key);
      // Removed before the checks, so that an expired ticket is gone as well.
      open.delete(key);
      if (!holder || holder.expiresAt <= now()) throw new ApiError(401, "REALTIME_TICKET_INVALID");
      return holder;
    },
  };
}

export const realtimeTickets = serviceKey<ReturnType<typeof createTickets>>("realtime tickets");
