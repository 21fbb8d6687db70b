import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { parseMemberAccountCommand } from "@corvane/client-sdk/memberships/accountCommands.ts";
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type {
  MembershipSnapshot,
  WorkspaceMemberNames,
} from "../../../shared/client-sdk/memberships/records.ts";
import { membershipContext } from "./context.ts";
import { MEMBERSHIP_INVALID } from "./errors.ts";
import { parseMembers } from "./members.ts";
import { parseOrganizations } from "./organizations.ts";
import { changePhoneNumber, runAccountCommand } from "./ownAccount.ts";

/** The people of the current workspace. */
export function createDesktopMembershipService(
  client: ControlPlaneClient,
  identity: Parameters<typeof membershipContext>[0],
) {
  return {
    async load(workspaceId: string): Promise<MembershipSnapshot> {
      const context = await membershipContext(identity, workspaceId);
      const { actorId, role, bearer } = context;
      const [organizationRecords, memberRecords] = await Promise.all([
        client.listOrganizationsV1(workspaceId, bearer),
        client.listWorkspaceMembersV1(workspaceId, bearer),
      ]);
      const organizations = parseOrganizations(organizationRecords, context);
      const members = parseMembers(memberRecords, new Set(organizations.map(({ id }) => id)));
      // Another role than the session's means that one of the two is out of date.
      if (!members.some((member) => member.actorId === actorId && member.role === role)) {
        throw new Error(MEMBERSHIP_INVALID);
      }
      return { actorId, currentRole: role, members, invitations: [], organizations };
    },

    async loadMemberNames(workspaceId: string): Promise<WorkspaceMemberNames> {
      const { actorId, bearer } = await membershipContext(identity, workspaceId);
      const members = parseMembers(await client.listWorkspaceMembersV1(workspaceId, bearer));
      return {
        actorId,
        members: members.map(({ actorId, displayName, avatarObjectId, avatarPreset, gender }) => ({
          actorId,
          displayName,
          ...(avatarObjectId && { avatarUrl: inlineContentUrl(workspaceId, avatarObjectId) }),
          ...(avatarPreset && { avatarPreset }),
          ...(gender && { gender }),
        })),
      };
    },

    changePhoneNumber: async (workspaceId: string, actorId: string, phoneNumber?: string) =>
      changePhoneNumber(client, await membershipContext(identity, workspaceId), actorId, phoneNumber),

    async accountCommand(workspaceId: string, input: unknown): Promise<unknown> {
      const command = parseMemberAccountCommand(input, "IPC_PAYLOAD_INVALID");
      return runAccountCommand(client, await membershipContext(identity, workspaceId), command);
    },
  };
}

export type DesktopMembershipService = ReturnType<typeof createDesktopMembershipService>;
