/*
 * Serves the workspace operations of the control plane: people list the workspaces they belong to,
 * pick a current one, and create, change, delete or leave one. Updates go through writeVersioned,
 * the other writes run in a transaction of their own. Whoever changes something that exists sends
 * a tag, which is checked against the version of the selection, workspace or membership concerned.
 * Creating and updating share one slug check, and the answers are read back from the tables after
 * the write. Deleting is a separate exported function that leaves the transaction to its caller.
 */
import {
  workspaceOperations,
  type MembershipRecord,
  type WorkspaceRecord,
} from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { canCreateWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { isPageName } from "@corvane/client-sdk/navigation/routes.ts";
import { findAccount } from "../login/accounts.ts";
import { isOfOwnDesktop } from "../login/sessions.ts";
import { newId } from "../ids.ts";
import { controlPlaneModule, ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { appendEvent } from "../events/eventLog.ts";
import { removeDeletedContents } from "../storage/deletedContent.ts";
import { writeVersioned } from "../storage/versioned.ts";
import { dropWorkspaceFiles, requireOwnPicture, withAvatar } from "../files/pictures.ts";
import { hasOpenInvitation } from "../invitations/invitations.ts";
import {
  deletedWorkspacesMigration,
  endMembership,
  hasOtherOwner,
  joinWorkspace,
  workspaceScopeOf,
  membershipMigration,
  ownersMigration,
  requireMembership,
} from "./membership.ts";
import { sandboxMigration } from "./sandbox.ts";

const {
  listWorkspacesV1,
  selectWorkspaceV1,
  createWorkspaceV1,
  getWorkspaceV1,
  updateWorkspaceV1,
  deleteWorkspaceV1,
  leaveWorkspaceV1,
} = workspaceOperations;

/**
 * A slug is unique within its tenant, so two tenants may both have a workspace "design". Creating
 * a workspace also fills has_sandbox, which is not among these columns, so the later migrations
 * must have run before the first insert.
 */
const migration = `
  CREATE TABLE workspaces (
    id TEXT PRIMARY KEY,
    tenant_id TEXT NOT NULL,
    name TEXT NOT NULL,
    slug TEXT NOT NULL,
    work_item_prefix TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    agent_context TEXT NOT NULL DEFAULT '',
    avatar_id TEXT,
    disabled INTEGER NOT NULL DEFAULT 0,
    version INTEGER NOT NULL DEFAULT 1,
    UNIQUE (tenant_id, slug)
  ) STRICT`;

/** Which workspace a new login begins with. The version goes on counting when the workspace is gone. */
const selectionMigration = `
  CREATE TABLE selections (
    actor_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    workspace_id TEXT NOT NULL,
    version INTEGER NOT NULL
  ) STRICT`;

/**
 * The trigger blanks the selection but leaves its row and version: a row at version 3 stays at 3,
 * and the next selection makes it 4. The closing UPDATE does the same once for selections whose
 * workspace was already gone when this migration ran.
 */
const deletedSelectionsMigration = `
  CREATE TRIGGER selections_of_deleted_workspace AFTER DELETE ON workspaces
  BEGIN
    UPDATE selections SET workspace_id = '' WHERE workspace_id = old.id;
  END;
  UPDATE selections SET workspace_id = '' WHERE workspace_id NOT IN (SELECT id FROM workspaces)`;

/**
 * The LEFT JOIN keeps a workspace without a picture in the result, with objectId and
 * pictureTenantId null.
 */
const readWorkspace = ({ sql }: ControlPlane, workspaceId: string) =>
  withAvatar<WorkspaceRecord>(sql.get`SELECT workspaces.id, workspaces.tenant_id AS tenantId, name, slug,
      work_item_prefix AS workItemPrefix, description, agent_context AS agentContext, workspaces.version,
      files.id AS objectId, files.tenant_id AS pictureTenantId
    FROM workspaces LEFT JOIN files ON files.id = avatar_id WHERE workspaces.id = ${workspaceId}`);

/**
 * The workspace itself is left out of the search, so saving it with an unchanged slug is no
 * conflict. A page name is refused as if it were taken, except to a workspace that has it already.
 */
function requireFreeSlug({ sql }: ControlPlane, tenantId: string, slug: string, workspaceId: string): void {
  const isTaken = sql.get`SELECT 1 FROM workspaces
    WHERE tenant_id = ${tenantId} AND slug = ${slug} AND id <> ${workspaceId}`;
  // A function, so that this second query runs just for slugs that are free but also page names.
  const isKept = () => sql.get`SELECT 1 FROM workspaces WHERE id = ${workspaceId} AND slug = ${slug}`;
  if (isTaken || (isPageName(slug) && !isKept())) throw new ApiError(409, "WORKSPACE_SLUG_TAKEN");
}

/**
 * The join drops a selection whose workspace the actor no longer belongs to. It then reads as no
 * selection, although its row still exists.
 */
const readSelection = ({ sql }: ControlPlane, actorId: string) =>
  sql.get`SELECT workspace_id AS workspaceId, selections.version
    FROM selections JOIN memberships USING (actor_id, workspace_id) WHERE actor_id = ${actorId}` as unknown as
    | { readonly workspaceId: string; readonly version: number }
    | undefined;

/**
 * The first selection stores version 1. Later ones reuse the actor's row and count up from the
 * stored version, even when the same workspace is chosen again.
 */
const select = ({ sql }: ControlPlane, actorId: string, workspaceId: string) =>
  sql.run`INSERT INTO selections VALUES (${actorId}, ${workspaceId}, 1)
    ON CONFLICT DO UPDATE SET workspace_id = excluded.workspace_id, version = version + 1`;

/** In the order of joining: a list that people point at doesn't move. */
const readMemberships = ({ sql }: ControlPlane, actorId: string) =>
  sql.all`SELECT workspace_id AS workspaceId, role, memberships.version, workspaces.version AS workspaceVersion
    FROM memberships JOIN workspaces ON id = workspace_id
    WHERE actor_id = ${actorId} ORDER BY memberships.rowid` as unknown as readonly MembershipRecord[];

const workspaceEvent = (eventType: string, workspaceId: string) => ({
  aggregateType: "workspace",
  aggregateId: workspaceId,
  eventType,
});

export const workspaces = controlPlaneModule({
  name: "workspaces",
  operations: {
    listWorkspacesV1,
    selectWorkspaceV1,
    createWorkspaceV1,
    getWorkspaceV1,
    updateWorkspaceV1,
    deleteWorkspaceV1,
    leaveWorkspaceV1,
  },
  migrations: {
    "create-workspaces": migration,
    "create-memberships": membershipMigration,
    "create-selections": selectionMigration,
    "create-owners-view": ownersMigration,
    "create-deleted-workspaces": deletedWorkspacesMigration,
    "clear-deleted-selections": deletedSelectionsMigration,
    "add-sandbox": sandboxMigration,
  },
  audits: {
    updateWorkspaceV1: {
      action: "workspace.updated",
      targetType: "workspace",
      target: "workspaceId",
      shows: ["name"],
      state: (plane, _caller, id) => readWorkspace(plane, id),
    },
    leaveWorkspaceV1: {
      action: "member.left",
      targetType: "workspace",
      target: "workspaceId",
      name: (plane, _caller, id) => readWorkspace(plane, id).name,
    },
  },
  handlers: (plane) => {
    const { sql, transaction } = plane;
    return {
      listWorkspacesV1: ({ actorId }) => {
        const memberships = readMemberships(plane, actorId);
        const current = readSelection(plane, actorId);
        // Somebody who was invited should see that before they make a workspace of their own.
        const canCreateFirstWorkspace = memberships.length === 0 && !hasOpenInvitation(plane, actorId);
        // The two optional keys are left out of the answer when they don't apply, not sent as
        // undefined or false.
        return {
          recent: [],
          memberships,
          ...(current && { current }),
          ...(canCreateFirstWorkspace && { canCreateFirstWorkspace }),
        };
      },

      selectWorkspaceV1: (caller, workspaceId, tag) =>
        transaction(() => {
          // Without a readable selection the version to match is 0, which is also the case after
          // the actor has left the selected workspace.
          requireVersion(tag, readSelection(plane, caller.actorId)?.version ?? 0);
          select(plane, caller.actorId, workspaceId);
          return readWorkspace(plane, workspaceId);
        }),

      createWorkspaceV1: (caller, input) => {
        const { actorId } = caller;
        return transaction(() => {
          const roles = readMemberships(plane, actorId).map(({ role }) => role);
          // Somebody without memberships may create a first workspace. Anybody else needs at least
          // one role, in whichever workspace, that canCreateWorkspace accepts.
          if (roles.length > 0 && !roles.some(canCreateWorkspace)) {
            throw new ApiError(403, "WORKSPACE_CREATE_DENIED");
          }
          const id = newId();
          const tenantId = findAccount(plane, actorId)?.tenantId ?? "";
          // The new id is in no row yet, so a page name gets no exemption here.
          requireFreeSlug(plane, tenantId, input.slug, id);
          const avatarId = input.avatar ? requireOwnPicture(plane, actorId, input.avatar) : null;
          const ownSandbox = Number(isOfOwnDesktop(plane, caller));
          sql.run`INSERT INTO workspaces (id, tenant_id, name, slug, work_item_prefix, avatar_id, has_sandbox)
            VALUES (${id}, ${tenantId}, ${input.name}, ${input.slug}, ${input.workItemPrefix}, ${avatarId}, ${ownSandbox})`;
          // Version 1 is also what the new row gets from its column default, so event and row
          // agree.
          appendEvent(
            plane,
            { tenantId, workspaceId: id },
            { ...workspaceEvent("WorkspaceCreated", id), aggregateVersion: 1 },
          );
          // Without this membership the selection made next would stay invisible, because
          // readSelection joins the two tables.
          joinWorkspace(plane, id, actorId, "OWNER");
          // Creating also selects, which raises the version of an existing selection: a tag from
          // before no longer matches.
          select(plane, actorId, id);
          return readWorkspace(plane, id);
        });
      },

      getWorkspaceV1: ({ workspaceId }) => readWorkspace(plane, workspaceId),

      updateWorkspaceV1: (caller, tag, workspaceId, change) => {
        const write = {
          ...workspaceEvent("WorkspaceUpdated", workspaceId),
          tag,
          // A function, so the version is read when writeVersioned asks for it, not when the
          // request comes in.
          currentVersion: () => readWorkspace(plane, workspaceId).version,
        };
        // The version passed in has to be stored with the change, since the next update or
        // deletion is checked against this column.
        return writeVersioned(plane, caller, write, (version) => {
          requireFreeSlug(plane, caller.tenantId, change.slug, workspaceId);
          sql.run`UPDATE workspaces SET name = ${change.name}, slug = ${change.slug},
              work_item_prefix = ${change.workItemPrefix}, description = ${change.description},
              agent_context = ${change.agentContext}, version = ${version}
            WHERE id = ${workspaceId}`;
          // A change without an avatar keeps the present picture.
          if (change.avatar) {
            const avatarId = requireOwnPicture(plane, caller.actorId, change.avatar);
            sql.run`UPDATE workspaces SET avatar_id = ${avatarId} WHERE id = ${workspaceId}`;
          }
          return readWorkspace(plane, workspaceId);
        });
      },

      deleteWorkspaceV1: (_caller, tag, workspaceId) =>
        transaction(() => {
          // Check and deletion share the transaction, so no other write can come between them.
          requireVersion(tag, readWorkspace(plane, workspaceId).version);
          deleteWorkspace(plane, workspaceId);
        }),

      leaveWorkspaceV1: (caller, workspaceId, tag) =>
        transaction(() => {
          // This is the version of the membership, not of the workspace, so edits to the workspace
          // don't make the tag stale.
          const { role, version } = requireMembership(plane, caller, workspaceId);
          requireVersion(tag, version);
          // A workspace must keep an owner: a sole owner gets a 409 and stays, while one of two
          // owners may go.
          if (role === "OWNER" && !hasOtherOwner(plane, workspaceId, caller.actorId)) {
            throw new ApiError(409, "LAST_OWNER_REQUIRED");
          }
          endMembership(plane, caller, caller.actorId, version);
        }),
    };
  },
});

/** With all that belongs to it. */
export function deleteWorkspace(plane: ControlPlane, workspaceId: string): void {
  // Read while the row still exists: a workspace at version 4 announces its deletion as version 5.
  // The steps below open no transaction, so a caller must bring one for them to succeed or fail
  // together.
  const aggregateVersion = readWorkspace(plane, workspaceId).version + 1;
  // The old events go before the new one is appended. The other way round, this statement would
  // remove the news of the deletion too.
  plane.sql.run`DELETE FROM events WHERE workspace_id = ${workspaceId}`;
  appendEvent(plane, workspaceScopeOf(plane, workspaceId), {
    ...workspaceEvent("WorkspaceDeleted", workspaceId),
    aggregateVersion,
  });
  dropWorkspaceFiles(plane, workspaceId);
  // This also fires the trigger that blanks the selections pointing here.
  plane.sql.run`DELETE FROM workspaces WHERE id = ${workspaceId}`;
  plane.sql.run`INSERT INTO deleted_workspaces VALUES (${workspaceId})`;
  removeDeletedContents(plane);
}
