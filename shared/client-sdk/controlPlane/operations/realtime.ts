import * as z from "zod/mini";
import { body, operation } from "../operation.ts";

/** Opens one connection, once, within seconds. It lets the access token stay out of the socket. */
export interface RealtimeTicket {
  readonly ticket: string;
  readonly protocolVersion: string;
  readonly expiresAt: string;
}

export const realtimeOperations = {
  issueRealtimeTicketV1: operation(
    "POST /v1/realtime/tickets",
    body(
      z.lazy(() => z.object({ tenantId: z.string(), targetUserId: z.string(), protocolVersion: z.string() })),
    ),
  ).returns<RealtimeTicket>(),
};
