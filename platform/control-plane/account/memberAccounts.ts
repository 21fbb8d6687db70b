import { memberAccountOperations } from "@corvane/client-sdk/controlPlane/operations/memberAccounts.ts";
import { PASSWORD_MAXIMUM_LENGTH } from "@corvane/client-sdk/identity/passwordLength.ts";
import type { MemberAccount } from "@corvane/client-sdk/memberships/accountCommands.ts";
import { recordAudit, type AuditDetails } from "../governance/services.ts";
import { takeInvitationsTo } from "../invitations/services.ts";
import { createAccount, findAccount, findAccountByEmail, setLoginName } from "../login/accounts.ts";
import { countAttempt, resetAttempts, rateLimit } from "../login/limits.ts";
import { checkPassword, newPasswordHash, PASSWORD_MINIMUM_LENGTH, setPassword } from "../login/passwords.ts";
import { endOtherLoginSessions, isLoginSessionOpen, revokeCredentials } from "../login/sessions.ts";
import { settleIn } from "../memberships/invitedProfile.ts";
import { findMember, getMember, guardOwner, guardSelf } from "../memberships/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { endDevices } from "../runtimeIdentity/lifecycle.ts";
import { findAppearance, hasRole, joinWorkspace } from "../workspaces/membership.ts";

/** A stolen session must not be a way to guess the password. */
const passwordChanges = rateLimit("password changes", 10, 15 * 60_000);

const hasPassword = ({ sql }: ControlPlane, actorId: string) =>
  sql.get`SELECT 1 FROM passwords WHERE actor_id = ${actorId}` !== undefined;

/** Whoever sets a password can sign in with it, so an account that reaches another workspace is not managed. */
const readAccounts = (
  { sql }: ControlPlane,
  workspaceId: string,
  actorIds: readonly string[],
): MemberAccount[] =>
  sql.all`SELECT accounts.id, ifnull(login_name, email) AS name,
      EXISTS (SELECT 1 FROM passwords WHERE passwords.actor_id = accounts.id) AS hasPassword,
      managed_by IS ${workspaceId} AND NOT EXISTS (SELECT 1 FROM memberships AS other
        WHERE other.actor_id = accounts.id AND other.workspace_id <> ${workspaceId}) AS isManaged
    FROM json_each(${JSON.stringify(actorIds)}) AS wanted
      CROSS JOIN memberships ON workspace_id = ${workspaceId} AND actor_id = wanted.value
      JOIN accounts ON accounts.id = actor_id`.map((row) => ({
    actorId: row["id"] as string,
    loginAccount: row["name"] as string,
    hasPassword: row["hasPassword"] === 1,
    isManaged: row["isManaged"] === 1,
  }));

const readAccount = (plane: ControlPlane, workspaceId: string, actorId: string) =>
  readAccounts(plane, workspaceId, [actorId])[0] as MemberAccount;

const auditAccount = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  change: string,
  actorId: string,
  payload: AuditDetails,
): void =>
  recordAudit(plane, caller, {
    action: `account.${change}`,
    targetType: "member",
    targetId: actorId,
    targetDisplayName: findAppearance(plane, caller.workspaceId, actorId)?.displayName ?? "",
    riskLevel: "HIGH",
    payload,
  });

export const memberAccounts = controlPlaneModule({
  name: "member accounts",
  dependsOn: ["members"],
  operations: memberAccountOperations,
  handlers: (plane) => ({
    accountPasswordPolicyV1: () => ({
      minimumLength: PASSWORD_MINIMUM_LENGTH,
      maximumLength: PASSWORD_MAXIMUM_LENGTH,
    }),

    queryMemberAccountsV1(caller, workspaceId, actorIds) {
      const visible = hasRole(caller.role, "ADMIN")
        ? actorIds
        : actorIds.filter((id) => id === caller.actorId);
      return Object.fromEntries(
        readAccounts(plane, workspaceId, visible).map((account) => [account.actorId, account]),
      );
    },

    preflightMemberAccountsV1: (caller, _workspaceId, emails) =>
      emails.map((email) => {
        const account = findAccountByEmail(plane, email);
        if (!account) return { email, status: "AVAILABLE" };
        return { email, status: findMember(plane, caller, account.id) ? "MEMBER" : "REGISTERED" };
      }),

    async createMemberAccountV1(caller, workspaceId, { email, loginAccount, displayName, role, password }) {
      const hash = await newPasswordHash(plane, password, email);
      return plane.transaction(() => {
        if (findAccountByEmail(plane, email)) throw new ApiError(409, "IDENTITY_EMAIL_TAKEN");
        const { id } = createAccount(plane, email);
        plane.sql.run`UPDATE accounts SET managed_by = ${workspaceId} WHERE id = ${id}`;
        plane.sql.run`UPDATE profiles SET display_name = ${displayName} WHERE actor_id = ${id}`;
        setLoginName(plane, id, loginAccount);
        setPassword(plane, id, hash, true);
        const { displayName: _imported, ...profile } = takeInvitationsTo(plane, workspaceId, email);
        joinWorkspace(plane, workspaceId, id, role);
        settleIn(plane, caller, id, profile);
        auditAccount(plane, caller, "created", id, { role });
        return readAccount(plane, workspaceId, id);
      });
    },

    async updateMemberAccountV1(caller, workspaceId, actorId, { loginAccount, password }) {
      const email = getMember(plane, caller, actorId).email ?? "";
      const hash = password === undefined ? undefined : await newPasswordHash(plane, password, email);
      return plane.transaction(() => {
        guardSelf(caller, actorId);
        guardOwner(caller, getMember(plane, caller, actorId).role);
        if (!readAccount(plane, workspaceId, actorId).isManaged)
          throw new ApiError(403, "IDENTITY_ACCOUNT_NOT_MANAGED");
        setLoginName(plane, actorId, loginAccount);
        if (hash !== undefined) {
          setPassword(plane, actorId, hash, true);
          revokeCredentials(plane, actorId);
        }
        auditAccount(plane, caller, "updated", actorId, { resetsSignIn: hash !== undefined });
        return readAccount(plane, workspaceId, actorId);
      });
    },

    async changePasswordV1({ actorId, sessionId }, _workspaceId, { currentPassword, newPassword }) {
      const account = findAccount(plane, actorId);
      if (hasPassword(plane, actorId)) {
        countAttempt(plane, passwordChanges, actorId);
        // Not 401: clients take that for an expired session.
        if ((await checkPassword(plane, account, currentPassword)) === "WRONG") {
          throw new ApiError(400, "IDENTITY_CURRENT_PASSWORD_INVALID");
        }
        resetAttempts(plane, passwordChanges, actorId);
        if (newPassword === currentPassword) throw new ApiError(400, "IDENTITY_PASSWORD_POLICY_INVALID");
      }
      const hash = await newPasswordHash(plane, newPassword, account?.email ?? "");
      plane.transaction(() => {
        // A recovery may have ended this session while the hashes were computed.
        if (!isLoginSessionOpen(plane, sessionId)) throw new ApiError(401, "IDENTITY_TOKEN_INVALID");
        setPassword(plane, actorId, hash);
        endOtherLoginSessions(plane, actorId, sessionId);
        endDevices(plane, actorId);
      });
      return { sessionEnded: false };
    },
  }),
});
