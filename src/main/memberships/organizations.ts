/*
 * Reads and writes the organizations of a workspace through the control plane client. Creating,
 * updating and deleting each fetch the whole list first, so that parents, targets and version tags
 * come from fresh data and not from the caller. Replies that carry an organization go through one
 * parser, which checks whom the record belongs to and then drops those two ownership fields. The
 * list itself is checked as a tree before it is used. No result is kept between calls.
 */
import { hasCycleFrom } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type { Organization, OrganizationInput } from "@corvane/client-sdk/memberships/records.ts";
import { requireMerged } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import {
  compact,
  count,
  emptyAsAbsent,
  line,
  list,
  normalizedUuid,
  withFallback,
} from "@corvane/client-sdk/validation/schemas.ts";
import { isRecord, present } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import type { MembershipContext } from "./context.ts";
import { MEMBERSHIP_INVALID, requireUuid, requireValid, tagOf } from "./fields.ts";

const MAX_ORGANIZATIONS = 2000;
const PARENT_INVALID = "DESKTOP_ORGANIZATION_PARENT_INVALID";

/**
 * Strict: a key that is not named here makes the whole reply invalid, so a field added by the
 * control plane has to be added here too.
 */
const organizationSchema = z.lazy(() =>
  compact(
    z.strictObject({
      id: normalizedUuid,
      tenantId: normalizedUuid,
      managingWorkspaceId: normalizedUuid,
      name: line(160),
      description: withFallback(emptyAsAbsent(line(2000)), ""),
      parentId: emptyAsAbsent(normalizedUuid),
      version: count,
    }),
  ),
);

/**
 * Unlike the record schema this one drops unknown keys, so a caller may hand over a whole
 * organization and its id and version fall away.
 */
const inputSchema = z.lazy(() =>
  z.object({ name: line(160), description: line(2000, 0), parentId: z.optional(normalizedUuid) }),
);

function normalizeOrganizationInput(given: unknown) {
  if (!isRecord(given)) throw new Error("DESKTOP_ORGANIZATION_INPUT_INVALID");
  return parse(inputSchema, given, MEMBERSHIP_INVALID);
}

function parseOrganization(value: unknown, context: MembershipContext): Organization {
  const { tenantId, managingWorkspaceId, ...organization } = parse(
    organizationSchema,
    value,
    MEMBERSHIP_INVALID,
  );
  // The context's workspace id is lowercased first, since it may be spelled otherwise than the
  // parsed one.
  requireValid(tenantId === context.tenantId && managingWorkspaceId === context.workspaceId.toLowerCase());
  return organization;
}

/** All organizations that the workspace manages, by id. */
export async function listOrganizations(
  context: MembershipContext,
): Promise<ReadonlyMap<string, Organization>> {
  const response = await context.client.listOrganizationsV1(context.workspaceId, context.bearer);
  const values = parse(list(z.unknown(), MAX_ORGANIZATIONS), response, MEMBERSHIP_INVALID);
  const found = values.map((value) => parseOrganization(value, context));
  const byId = new Map(found.map((organization) => [organization.id, organization]));
  // A map keeps one entry per id, so three records of which two share an id give a size of 2 and
  // are refused. A parent must be in the same list.
  requireValid(byId.size === found.length && found.every(({ parentId }) => !parentId || byId.has(parentId)));
  // An organization that names itself as its parent passes the check above, because that parent is
  // listed, and is caught here.
  if (found.some(({ id }) => hasCycleFrom(id, (each) => byId.get(each)?.parentId)))
    throw new Error(PARENT_INVALID);
  return byId;
}

export function requireOrganization(
  organizations: ReadonlyMap<string, Organization>,
  id: string,
): Organization {
  const organization = organizations.get(id);
  if (!organization) throw new Error("DESKTOP_ORGANIZATION_NOT_FOUND");
  return organization;
}

export async function createOrganization(
  context: MembershipContext,
  given: OrganizationInput,
): Promise<Organization> {
  const input = normalizeOrganizationInput(given);
  const organizations = await listOrganizations(context);
  // A new organization has no children yet and cannot close a loop, so it is enough that the
  // parent exists.
  if (input.parentId && !organizations.has(input.parentId)) throw new Error(PARENT_INVALID);
  const { client, workspaceId, bearer } = context;
  return parseOrganization(await client.createOrganizationV1(workspaceId, input, bearer), context);
}

/** Writes what differs from what the user has `seen`, and nothing over what somebody else has changed since. */
export async function updateOrganization(
  context: MembershipContext,
  organizationId: string,
  given: OrganizationInput,
  seen: OrganizationInput,
): Promise<Organization> {
  const id = requireUuid(organizationId);
  const fieldsOf = ({ name, description, parentId }: OrganizationInput) => ({ name, description, parentId });
  const edited = fieldsOf(normalizeOrganizationInput(given));
  const organizations = await listOrganizations(context);
  const current = requireOrganization(organizations, id);
  // A three-way merge: what the user saw, what they made of it, and what is stored now, each cut
  // down to the same three fields.
  const input = present(requireMerged(fieldsOf(normalizeOrganizationInput(seen)), edited, fieldsOf(current)));
  // Walks the tree as it would be after the edit. With Sub under Top, moving Top under Sub gives
  // Top, Sub, Top, and the walk comes back to its start.
  const parentOf = (each: string) => (each === id ? input : organizations.get(each))?.parentId;
  if (input.parentId && (!organizations.has(input.parentId) || hasCycleFrom(id, parentOf)))
    throw new Error(PARENT_INVALID);
  const { client, workspaceId, bearer } = context;
  const changed = parseOrganization(
    await client.updateOrganizationV1(tagOf(current), id, workspaceId, input, bearer),
    context,
  );
  // The version must have risen: after version 4 a reply with 5 passes, and one that still says 4
  // is refused.
  requireValid(changed.id === id && changed.version > current.version);
  return changed;
}

export async function deleteOrganization(context: MembershipContext, organizationId: string): Promise<void> {
  const id = requireUuid(organizationId);
  // The list supplies the version for the tag, and an unknown id fails here before a delete is
  // sent.
  const current = requireOrganization(await listOrganizations(context), id);
  await context.client.deleteOrganizationV1(tagOf(current), id, context.workspaceId, context.bearer);
}
