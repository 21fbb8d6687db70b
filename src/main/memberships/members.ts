import { isAvatarPreset, normalizeProfileGender } from "@corvane/client-sdk/identity/profile.ts";
import { isCount, isEmailAddress, isBoolean, isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { memberRoles, type WorkspaceMember } from "../../shared/memberships/types.ts";
import { orAbsent, type Reader } from "../../shared/recordReaders.ts";
import { line, list, optional, recordOfOnly, refuse, that, uuid } from "./fields.ts";

const MAXIMUM_MEMBERS = 10_000;

function email(value: unknown): string {
  if (value === "" || value === null) return "";
  const address = line(320)(value).toLowerCase();
  if (!isEmailAddress(address)) throw new Error("DESKTOP_INVITATION_INPUT_INVALID");
  return address;
}

/** Older records call the first one "preset-1". */
const avatarPreset: Reader<string> = (value) =>
  that(isAvatarPreset)(line(32)(value).replace(/^preset-(?=[1-8]$)/, "member-0"));

const position = recordOfOnly({ id: uuid, name: line(100), code: line(64), enabled: that(isBoolean) });

const member: Reader<WorkspaceMember> = recordOfOnly({
  personalAssistantEnabled: (value) => orAbsent(that(isBoolean))(value) ?? false,
  actorId: uuid,
  displayName: line(160),
  email,
  role: that((value) => isOneOf(value, memberRoles)),
  organizationId: optional(uuid),
  /** Organizations tell their own names. */
  organizationName: (value) => void optional(line(100))(value),
  directSupervisorActorId: optional(uuid),
  avatarObjectId: optional(uuid),
  employeeNumber: optional(line(64)),
  phoneNumber: optional(line(32)),
  avatarPreset: optional(avatarPreset),
  gender: optional(normalizeProfileGender),
  position: optional(position),
  version: that(isCount),
} satisfies Record<keyof WorkspaceMember | "organizationName", Reader<unknown>>);

const members = list(member, MAXIMUM_MEMBERS);

/** All members of a workspace, who refer only to each other and to these organizations. */
export function parseMembers(
  values: unknown,
  organizationIds: ReadonlySet<string>,
): readonly WorkspaceMember[] {
  const found = members(values);
  const actorIds = new Set(found.map(({ actorId }) => actorId));
  const isWhole = found.every(
    ({ actorId, directSupervisorActorId: supervisor, organizationId }) =>
      supervisor !== actorId &&
      (supervisor === undefined || actorIds.has(supervisor)) &&
      (organizationId === undefined || organizationIds.has(organizationId)),
  );
  return isWhole && actorIds.size === found.length ? found : refuse();
}
