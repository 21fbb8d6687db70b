import { accountOperations } from "@corvane/client-sdk/controlPlane/operations/account.ts";
import { deleteAccount, disableAccount } from "../login/accounts.ts";
import { controlPlaneModule, ApiError, type ControlPlane } from "../module.ts";
import { appendEvent } from "../events/eventLog.ts";
import { memberEvent, workspaceScopeOf } from "../workspaces/membership.ts";
import { dropPortraits } from "../files/pictures.ts";
import { deleteWorkspace } from "../workspaces/workspaces.ts";
import { requireSelf } from "./profile.ts";

const { disableAccountV1, deleteAccountV1, getAccountDeletionV1 } = accountOperations;

interface Responsibility {
  readonly id: string;
  readonly name: string;
  /** 1 when others work there too. */
  readonly shared: number;
}

/** The workspaces that have no other administrator. */
const soleResponsibilities = ({ sql }: ControlPlane, actorId: string) =>
  sql.all`SELECT workspace_id AS id, name, EXISTS (
        SELECT 1 FROM memberships AS other
        WHERE other.workspace_id = own.workspace_id AND other.actor_id <> own.actor_id) AS shared
    FROM memberships AS own JOIN workspaces ON id = workspace_id
    WHERE own.actor_id = ${actorId} AND role = 'OWNER' AND NOT EXISTS (
      SELECT 1 FROM owners WHERE owners.workspace_id = own.workspace_id AND owners.actor_id <> own.actor_id)` as unknown as readonly Responsibility[];

/**
 * Refuses if others would be left with a workspace that no one can manage. Returns the user's solo
 * workspaces.
 */
function requireNoDependants(plane: ControlPlane, actorId: string): readonly string[] {
  const all = soleResponsibilities(plane, actorId);
  const workspaces = all.filter(({ shared }) => shared === 1).map(({ id, name }) => ({ id, name }));
  if (workspaces.length > 0) throw new ApiError(409, "LAST_OWNER_REQUIRED", { workspaces });
  return all.map(({ id }) => id);
}

export const closing = controlPlaneModule({
  name: "closing accounts",
  operations: { disableAccountV1, deleteAccountV1, getAccountDeletionV1 },
  migrations: {
    "create-deleted-accounts": "CREATE TABLE deleted_accounts (id TEXT PRIMARY KEY) STRICT, WITHOUT ROWID",
  },
  handlers: (plane) => ({
    disableAccountV1: (caller, tag, userId) =>
      plane.transaction(() => {
        requireSelf(plane, caller, tag, userId);
        requireNoDependants(plane, userId);
        disableAccount(plane, userId);
        return { id: userId };
      }),

    deleteAccountV1: (caller, tag, userId) =>
      plane.transaction(() => {
        requireSelf(plane, caller, tag, userId);
        for (const workspaceId of requireNoDependants(plane, userId)) deleteWorkspace(plane, workspaceId);
        const memberships = plane.sql
          .all`SELECT workspace_id, version FROM memberships WHERE actor_id = ${userId}`;
        for (const row of memberships) {
          appendEvent(plane, workspaceScopeOf(plane, row["workspace_id"] as string), {
            ...memberEvent("WorkspaceMemberLeft", userId),
            aggregateVersion: Number(row["version"]) + 1,
          });
        }
        dropPortraits(plane, userId);
        deleteAccount(plane, userId);
        plane.sql.run`INSERT INTO deleted_accounts VALUES (${userId})`;
        return { id: userId };
      }),

    getAccountDeletionV1: (_visitor, userId) => ({
      deleted: plane.sql.get`SELECT 1 FROM deleted_accounts WHERE id = ${userId}` !== undefined,
    }),
  }),
});
