/*
 * Puts the membership operations together into one service that takes a workspace id with each
 * call. A call resolves the context for that id, requires a manager where the operation is wrapped
 * so, and then runs the operation with the remaining arguments. Imports, removals and account
 * commands take untyped input, which is parsed before the context is asked for. The client, the
 * identity and the clock are passed in, so tests can supply their own.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  parseMemberAccountCommand,
  type MemberAccountCommand,
} from "@corvane/client-sdk/memberships/accountCommands.ts";
import {
  memberImportSchema,
  organizationImportSchema,
} from "@corvane/client-sdk/memberships/importSchemas.ts";
import { parseMemberRemovalPlan } from "@corvane/client-sdk/memberships/removal.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { membershipContext, type MembershipContext, type MembershipIdentity } from "./context.ts";
import { memberPreviewSchema, organizationPreviewSchema, parseImportPreview } from "./importPreviews.ts";
import { invite, loadInvitationPage, revokeInvitation } from "./invitations.ts";
import { createOrganization, deleteOrganization, updateOrganization } from "./organizations.ts";
import * as profile from "./profileChanges.ts";
import * as reads from "./reads.ts";
import * as structure from "./structure.ts";
import { requireManager } from "./targets.ts";

const PAYLOAD_INVALID = "IPC_PAYLOAD_INVALID";

/** The control plane checks the caller's role. Passwords are passed on and never kept. */
function runAccountCommand(
  { client, workspaceId, bearer }: MembershipContext,
  command: MemberAccountCommand,
): Promise<unknown> {
  // There is no default case, so under strict type checking a new kind of command does not compile
  // until it is handled here.
  switch (command.kind) {
    case "policy":
      return client.accountPasswordPolicyV1();
    case "preflight":
      return client.preflightMemberAccountsV1(workspaceId, command.emails, bearer);
    case "query":
      return client.queryMemberAccountsV1(workspaceId, command.actorIds, bearer);
    case "create":
      return client.createMemberAccountV1(workspaceId, command.input, bearer);
    case "update":
      return client.updateMemberAccountV1(workspaceId, command.actorId, command.input, bearer);
    case "change": {
      // Picked one by one, so that nothing else in the command reaches the request body.
      const { currentPassword, newPassword } = command;
      return client.changePasswordV1(workspaceId, { currentPassword, newPassword }, bearer);
    }
  }
}

/**
 * The shape that lets an operation be wrapped below: the context comes first, then whatever the
 * caller passes after the workspace id.
 */
type Operation<Values extends unknown[], Result> = (
  context: MembershipContext,
  ...values: Values
) => Promise<Result>;

/** The people of the current workspace. It keeps no state. */
export function createDesktopMembershipService(
  client: ControlPlaneClient,
  identity: MembershipIdentity,
  now = Date.now,
) {
  // Resolved anew for each call, so a changed session or workspace counts from the next call on.
  const memberContext = (workspaceId: string) => membershipContext(client, identity, workspaceId);
  async function managerContext(workspaceId: string) {
    const context = await memberContext(workspaceId);
    // Runs before the operation does, so somebody who is no manager causes none of its requests.
    requireManager(context);
    return context;
  }
  // Turns an operation on a context into a method on a workspace id. For example,
  // loadMemberDirectoryPage(context, query) becomes loadMemberDirectoryPage(workspaceId, query),
  // with the types of the further arguments kept.
  const within =
    (contextOf: typeof memberContext) =>
    <Values extends unknown[], Result>(operation: Operation<Values, Result>) =>
    async (workspaceId: string, ...values: Values) =>
      operation(await contextOf(workspaceId), ...values);
  const [anyRole, managers] = [within(memberContext), within(managerContext)];

  // Preview and commit differ only in the client method that is named here, so both take the same
  // input and have their reply checked in the same way.
  const memberImport =
    (operation: "previewMemberImportV1" | "commitMemberImportV1") =>
    async (workspaceId: string, given: unknown) => {
      // Parsed before the context is resolved, so a malformed payload gets the payload error
      // whatever the caller's role.
      const input = parse(memberImportSchema, given, PAYLOAD_INVALID);
      const { bearer } = await managerContext(workspaceId);
      // The input goes along because the reply must agree with it, for example in its digest.
      return parseImportPreview(
        memberPreviewSchema,
        await client[operation](workspaceId, input, bearer),
        input,
      );
    };
  const organizationImport =
    (operation: "previewOrganizationImportV1" | "commitOrganizationImportV1") =>
    async (workspaceId: string, given: unknown) => {
      const input = parse(organizationImportSchema, given, PAYLOAD_INVALID);
      const { bearer } = await managerContext(workspaceId);
      return parseImportPreview(
        organizationPreviewSchema,
        await client[operation](workspaceId, input, bearer),
        input,
      );
    };

  // Name, phone and identifiers are open to any role here because members may edit their own.
  // Those functions decide themselves whether the target is allowed, so moving one to the
  // managers' wrapper would lock members out of their own data.
  return {
    load: anyRole(reads.loadSnapshot),
    loadOrganizationSnapshot: anyRole(reads.loadOrganizationSnapshot),
    loadMemberNames: anyRole(reads.loadMemberNames),
    loadMemberDirectoryPage: anyRole(reads.loadMemberDirectoryPage),

    changeRole: managers(profile.changeRole),
    changePersonalAssistantEnabled: managers(profile.changePersonalAssistantEnabled),
    changePosition: managers(profile.changePosition),
    changeDisplayName: anyRole(profile.changeDisplayName),
    changeExternalIdentifiers: anyRole(profile.changeExternalIdentifiers),
    changePhoneNumber: anyRole(profile.changePhoneNumber),

    assignOrganization: managers(structure.assignOrganization),
    assignDirectSupervisor: managers(structure.assignDirectSupervisor),
    loadMemberRemovalImpact: managers(structure.loadMemberRemovalImpact),
    async removeMember(workspaceId: string, actorId: string, givenPlan?: unknown, expectedVersion?: unknown) {
      // Only an omitted plan means a removal without one. Anything else, null included, has to
      // pass the parser.
      const plan = givenPlan === undefined ? undefined : parseMemberRemovalPlan(givenPlan);
      return structure.removeMember(await managerContext(workspaceId), actorId, plan, expectedVersion);
    },
    createOrganization: managers(createOrganization),
    updateOrganization: managers(updateOrganization),
    deleteOrganization: managers(deleteOrganization),

    loadInvitationPage: managers(loadInvitationPage),
    invite: managers((context, input: Parameters<typeof invite>[1]) => invite(context, input, now())),
    revokeInvitation: managers(revokeInvitation),
    // Open to any role, since changing one's own password goes this way as well.
    async accountCommand(workspaceId: string, given: unknown): Promise<unknown> {
      const command = parseMemberAccountCommand(given, PAYLOAD_INVALID);
      return runAccountCommand(await memberContext(workspaceId), command);
    },

    previewMemberImport: memberImport("previewMemberImportV1"),
    commitMemberImport: memberImport("commitMemberImportV1"),
    previewOrganizationImport: organizationImport("previewOrganizationImportV1"),
    commitOrganizationImport: organizationImport("commitOrganizationImportV1"),
  };
}

/**
 * Derived from the factory, so a method added there becomes part of the type without a second
 * declaration.
 */
export type DesktopMembershipService = ReturnType<typeof createDesktopMembershipService>;
