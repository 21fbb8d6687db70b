/*
 * Turns the control plane's member records into checked ones, at three levels of strictness. A
 * single record is checked for its form; a page also for duplicates and for members who supervise
 * themselves; a full list also for references that lead outside it. The last check suits complete
 * lists only, as a supervisor may stand on another page.
 */
import { isAvatarPreset, normalizeProfileGender } from "@corvane/client-sdk/identity/profile.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import {
  compact,
  count,
  emptyAsAbsent,
  line,
  list,
  mapped,
  normalizedUuid,
  piped,
  uniqueBy,
  withFallback,
} from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { memberRoles, type WorkspaceMember } from "../../../shared/client-sdk/memberships/records.ts";
import type { MembershipContext } from "./context.ts";
import { MEMBERSHIP_INVALID, normalizedEmail, positionSchema, requireValid } from "./fields.ts";

const MAX_MEMBERS = 10_000;

/**
 * An avatar "preset-3" is read as "member-03", while "preset-12" stays as it is and must pass
 * isAvatarPreset under that name.
 */
const memberSchema = z.lazy(() => {
  // Older records call the first one "preset-1".
  const avatarPreset = mapped(line(32), (name) => name.replace(/^preset-(?=[1-8]$)/, "member-0"));
  const member = z.strictObject({
    personalAssistantEnabled: z._default(z.boolean(), false),
    actorId: normalizedUuid,
    displayName: line(160),
    email: piped(z.nullable(z.string()), withFallback(emptyAsAbsent(normalizedEmail), "")),
    role: z.enum(memberRoles),
    organizationId: emptyAsAbsent(normalizedUuid),
    // Dropped: the organizations carry their own names.
    organizationName: emptyAsAbsent(mapped(line(100), () => undefined)),
    directSupervisorActorId: emptyAsAbsent(normalizedUuid),
    avatarObjectId: emptyAsAbsent(normalizedUuid),
    employeeNumber: emptyAsAbsent(line(64)),
    phoneNumber: emptyAsAbsent(line(32)),
    avatarPreset: emptyAsAbsent(avatarPreset.check(z.refine(isAvatarPreset))),
    gender: emptyAsAbsent(z.transform(normalizeProfileGender)),
    position: emptyAsAbsent(positionSchema),
    version: count,
  });
  return compact(member);
});

const membersSchema = z.lazy(() => list(memberSchema, MAX_MEMBERS).check(uniqueBy(({ actorId }) => actorId)));

export const parseMember = (value: unknown): WorkspaceMember =>
  parse(memberSchema, value, MEMBERSHIP_INVALID);

/** Some members of a workspace. */
export function parseMemberDirectoryPageItems(values: unknown): readonly WorkspaceMember[] {
  const found = parse(membersSchema, values, MEMBERSHIP_INVALID);
  // A member without a supervisor passes, since undefined differs from the actor id.
  requireValid(found.every((member) => member.directSupervisorActorId !== member.actorId));
  return found;
}

/** All members of a workspace, who refer only to each other and, when given, to these organizations. */
export function parseMembers(
  values: unknown,
  organizationIds?: ReadonlySet<string>,
): readonly WorkspaceMember[] {
  const found = parseMemberDirectoryPageItems(values);
  // Collected before the check, so that a member may come before their supervisor in the list.
  const actorIds = new Set(found.map(({ actorId }) => actorId));
  // Without a set of organizations, the optional call gives undefined, which is not false, so the
  // reference passes. With a set, an id missing from it gives false and rejects the list.
  const isConsistent = found.every(
    ({ directSupervisorActorId: supervisor, organizationId }) =>
      (supervisor === undefined || actorIds.has(supervisor)) &&
      (organizationId === undefined || organizationIds?.has(organizationId) !== false),
  );
  requireValid(isConsistent);
  return found;
}

/**
 * No organizations are given here, so supervisors are checked against the list but organization
 * ids only for their form.
 */
export const listMembers = async ({ client, workspaceId, bearer }: MembershipContext) =>
  parseMembers(await client.listWorkspaceMembersV1(workspaceId, bearer));
