/*
 * Creates, finds, revokes and lists workspace invitations through the control plane client.
 * Records from its answers pass through parseInvitations, which checks their form and that they
 * belong to the caller's tenant and workspace. Creating and revoking also compare the answer with
 * what was asked. Revoking has to find the invitation first, because it needs the current state
 * and version.
 */
import {
  INVITATION_ROLES,
  INVITATION_STATES,
  type InvitationPage,
  type InvitationPageQuery,
  type InvitationRole,
  type IssuedInvitation,
  type WorkspaceInvitation,
} from "@corvane/client-sdk/memberships/records.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import {
  compact,
  count,
  emptyAsAbsent,
  line,
  list,
  mapped,
  normalizedUuid,
  uniqueBy,
  uuid,
} from "@corvane/client-sdk/validation/schemas.ts";
import { isDateString } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import type { MembershipContext } from "./context.ts";
import { MEMBERSHIP_INVALID, normalizedEmail, requireValid, secretText, tagOf } from "./fields.ts";

const DAY_MS = 86_400_000;
const MAX_INVITATIONS = 2000;
const MAX_PAGE_SIZE = 100;

const invitationsSchema = z.lazy(() => {
  // A time must end in "Z" or an offset, since one without would be read in this computer's time
  // zone. It is then rewritten in UTC: 10:00 at +02:00 becomes 08:00.
  const instant = mapped(line(64).check(z.regex(/(?:Z|[+-]\d\d:\d\d)$/), z.refine(isDateString)), (text) =>
    new Date(text).toISOString(),
  );
  const invitation = z.strictObject({
    tenantId: normalizedUuid,
    workspaceId: normalizedUuid,
    id: normalizedUuid,
    email: normalizedEmail,
    role: z.enum(INVITATION_ROLES),
    state: z.enum(INVITATION_STATES),
    expiresAt: instant,
    createdAt: z.optional(instant),
    updatedAt: z.optional(instant),
    organizationId: emptyAsAbsent(normalizedUuid),
    directSupervisorActorId: emptyAsAbsent(normalizedUuid),
    version: count,
  });
  // Two records with the same id reject the list.
  return list(compact(invitation), MAX_INVITATIONS).check(uniqueBy(({ id }) => id));
});

/**
 * The invitation is left unknown here because invite passes it to parseInvitations, which also
 * compares its owner.
 */
const creationSchema = z.lazy(() => z.strictObject({ invitation: z.unknown(), token: secretText }));

function parseInvitations(values: unknown, context: MembershipContext): WorkspaceInvitation[] {
  const found = parse(invitationsSchema, values, MEMBERSHIP_INVALID);
  // One record of another tenant or workspace rejects the whole answer. Parsed ids are compared in
  // lower case, hence the conversion of the caller's workspace id.
  requireValid(
    found.every(
      (each) => each.tenantId === context.tenantId && each.workspaceId === context.workspaceId.toLowerCase(),
    ),
  );
  return found;
}

export async function invite(
  context: MembershipContext,
  input: { readonly email: string; readonly role: InvitationRole; readonly expiryDays: 1 | 7 | 30 },
  now: number,
): Promise<IssuedInvitation> {
  const { client, workspaceId, bearer } = context;
  const { role, expiryDays } = input;
  // Normalized before sending, so that the comparison with the answer holds when the address was
  // typed with capitals.
  const email = parse(normalizedEmail, input.email, MEMBERSHIP_INVALID);
  // Counted from the caller's clock: 7 days add 604,800,000 ms to now.
  const expiresAt = new Date(now + expiryDays * DAY_MS).toISOString();
  const response = await client.createInvitationV1({ workspaceId, email, role, expiresAt }, bearer);
  const created = parse(creationSchema, response, MEMBERSHIP_INVALID);
  const [issued] = parseInvitations([created.invitation], context);
  requireValid(issued?.email === email && issued.role === role && issued.state === "PENDING");
  // Tenant and workspace have been compared by now and are left out of the result.
  const { tenantId: _tenantId, workspaceId: _workspaceId, ...invitation } = issued;
  return { invitation, credential: created.token };
}

/** A full list may have left the oldest invitations out; the pending ones are then read page by page. */
async function findInvitation(context: MembershipContext, invitationId: string) {
  const { client, workspaceId, bearer } = context;
  const isTarget = ({ id }: WorkspaceInvitation) => id === invitationId;
  const listed = parseInvitations(await client.listInvitationsV1(workspaceId, bearer), context);
  let target = listed.find(isTarget);
  // An empty cursor asks for the first page, and undefined ends the search. A list of 1999 is
  // taken as complete; one of 2000 may have been cut.
  let cursor = listed.length === MAX_INVITATIONS ? "" : undefined;
  while (!target && cursor !== undefined) {
    // Only pending invitations can be revoked, so an older one in another state, left out of the
    // full list, is reported as not found.
    const page = await loadInvitationPage(context, { cursor, limit: MAX_PAGE_SIZE, state: "PENDING" });
    // A page that names its own cursor as the next would keep this loop running forever.
    requireValid(page.nextCursor !== cursor);
    target = page.items.find(isTarget);
    cursor = page.nextCursor;
  }
  return target;
}

export async function revokeInvitation(context: MembershipContext, invitationId: string): Promise<void> {
  const { client, workspaceId, bearer } = context;
  parse(uuid, invitationId, MEMBERSHIP_INVALID);
  const target = await findInvitation(context, invitationId);
  if (!target) throw new Error("DESKTOP_INVITATION_NOT_FOUND");
  if (target.state !== "PENDING") throw new Error("DESKTOP_INVITATION_NOT_PENDING");
  // The tag carries the version just read, so the request names the exact state that was found
  // pending.
  const [revoked] = parseInvitations(
    [await client.revokeInvitationV1(tagOf(target), invitationId, workspaceId, bearer)],
    context,
  );
  // The version must have risen, so an answer that still shows the old record is not taken for a
  // revocation.
  requireValid(
    revoked?.id === invitationId && revoked.state === "REVOKED" && revoked.version > target.version,
  );
}

export async function loadInvitationPage(
  context: MembershipContext,
  query: InvitationPageQuery,
): Promise<InvitationPage> {
  // The client takes its arguments by position, so each filter left out needs a value: an empty
  // text, or 0 for the page.
  const {
    cursor = "",
    limit = 10,
    email = "",
    role = "",
    state = "",
    invitedFrom = "",
    invitedBefore = "",
    page = 0,
  } = query;
  const { nextCursor, ...found } = await context.client.listInvitationPageV1(
    context.workspaceId,
    cursor,
    limit,
    email,
    role,
    state,
    invitedFrom,
    invitedBefore,
    page,
    context.bearer,
  );
  // An empty next cursor is left out, and its absence is what ends the loop in findInvitation.
  return { ...found, ...(nextCursor && { nextCursor }), items: parseInvitations(found.items, context) };
}
