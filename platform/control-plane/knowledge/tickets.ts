import { randomBytes } from "node:crypto";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import { accessDenied } from "./store.ts";

const CAPTURE_LIFETIME_MS = 15 * 60_000;
const PAGE_LIFETIME_MS = 2 * 60_000;

interface Ticket {
  /** All that has to be the same when it is redeemed. */
  readonly purpose: string;
  readonly expires: number;
}

/** Short-lived permissions for one use. A restart ends them, and whoever holds one asks for another. */
export const knowledgeTickets = serviceKey<Map<string, Ticket>>("knowledge tickets");

const ticketPurpose = ({ workspaceId, actorId }: WorkspaceCaller, ...about: readonly string[]) =>
  JSON.stringify([workspaceId, actorId, ...about]);

function issue(plane: ControlPlane, purpose: string, lifetimeMs: number) {
  const tickets = plane.service(knowledgeTickets);
  const now = plane.now();
  for (const [ticket, { expires }] of tickets) if (expires <= now) tickets.delete(ticket);
  const ticket = randomBytes(32).toString("base64url");
  tickets.set(ticket, { purpose, expires: now + lifetimeMs });
  return { ticket, expiresAt: new Date(now + lifetimeMs).toISOString() };
}

function redeem(plane: ControlPlane, ticket: string, purpose: string): void {
  const tickets = plane.service(knowledgeTickets);
  const held = tickets.get(ticket);
  tickets.delete(ticket);
  if (!held || held.expires <= plane.now() || held.purpose !== purpose) throw accessDenied();
}

/** For the document of a captured page, which the member may then upload into this library. */
export const issueSourceToken = (plane: ControlPlane, caller: WorkspaceCaller, libraryId: string): string =>
  issue(plane, ticketPurpose(caller, "capture", libraryId), CAPTURE_LIFETIME_MS).ticket;

export const redeemSourceToken = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  libraryId: string,
  token: string,
): void => redeem(plane, token, ticketPurpose(caller, "capture", libraryId));

/** For a page on the web, which passes it to the desktop of the same member. */
export const issuePageTicket = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  origin: string,
  operation: string,
) => issue(plane, ticketPurpose(caller, "page", origin, operation), PAGE_LIFETIME_MS);

export const redeemPageTicket = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  {
    ticket,
    origin,
    operation,
  }: { readonly ticket: string; readonly origin: string; readonly operation: string },
): void => redeem(plane, ticket, ticketPurpose(caller, "page", origin, operation));
