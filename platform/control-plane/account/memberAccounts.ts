import { memberAccountOperations } from "@corvane/client-sdk/controlPlane/operations/memberAccounts.ts";
import { PASSWORD_MAXIMUM_LENGTH } from "@corvane/client-sdk/identity/passwordLength.ts";
import { findAccount } from "../login/accounts.ts";
import { countTry, forgetTries, rateLimit } from "../login/limits.ts";
import { checkPassword, newPasswordHash, PASSWORD_MINIMUM_LENGTH, setPassword } from "../login/passwords.ts";
import { endOtherLoginSessions, isLoginSessionOpen } from "../login/sessions.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { hasRole } from "../workspaces/membership.ts";

/** A stolen session must not be a way to guess the password. */
const passwordChanges = rateLimit("password changes", 10, 15 * 60_000);

const hasPassword = ({ sql }: ControlPlane, actorId: string) =>
  sql.get`SELECT 1 FROM passwords WHERE actor_id = ${actorId}` !== undefined;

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
      if (!hasRole(caller.role, "ADMIN") && actorIds.some((id) => id !== caller.actorId)) {
        throw new ApiError(403, "WORKSPACE_ROLE_DENIED");
      }
      const rows = plane.sql.all`SELECT actorId, email FROM members WHERE workspace_id = ${workspaceId}
        AND actorId IN (SELECT value FROM json_each(${JSON.stringify(actorIds)}))`;
      return rows.map((row) => {
        const actorId = row["actorId"] as string;
        return { actorId, loginAccount: row["email"] as string, hasPassword: hasPassword(plane, actorId) };
      });
    },

    async changePasswordV1({ actorId, sessionId }, _workspaceId, { currentPassword, newPassword }) {
      const account = findAccount(plane, actorId);
      if (hasPassword(plane, actorId)) {
        countTry(plane, passwordChanges, actorId);
        // Not 401: clients take that for an expired session.
        if ((await checkPassword(plane, account, currentPassword)) === "WRONG") {
          throw new ApiError(400, "IDENTITY_CURRENT_PASSWORD_INVALID");
        }
        forgetTries(plane, passwordChanges, actorId);
        if (newPassword === currentPassword) throw new ApiError(400, "IDENTITY_PASSWORD_POLICY_INVALID");
      }
      const hash = await newPasswordHash(plane, newPassword, account?.email ?? "");
      plane.transaction(() => {
        // A recovery may have ended this session while the hashes were computed.
        if (!isLoginSessionOpen(plane, sessionId)) throw new ApiError(401, "IDENTITY_TOKEN_INVALID");
        setPassword(plane, actorId, hash);
        endOtherLoginSessions(plane, actorId, sessionId);
      });
      return { sessionEnded: false };
    },
  }),
});
