/*
 * Carries out what a user does to workspaces: switch, create, edit, leave and delete. The
 * operations load the session first, and those on an existing workspace check against fresh
 * memberships that the account may do this. Writes carry the version that was read, so a change
 * made in between shows as a conflict. Switching and creating remember the new selection inside a
 * serialized step, while leaving and deleting hand over to the landing, which finds the next
 * workspace if needed.
 */
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { requireMerged } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { identifier, line, multiline } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import type { DesktopAvatarUpload } from "../../../../shared/identity/types.ts";
import type { WorkspaceInput } from "../../ports.ts";
import type { DesktopAuthCore } from "../core.ts";
import { authFailureCode } from "../failures.ts";
import { uploadWorkspaceAvatar } from "../profile/avatars.ts";
import {
  allMemberships,
  requireWorkspace,
  requireWorkspaceMembership,
  versionTag,
  workspacePrefix,
  workspaceSlug,
} from "../records.ts";
import { requireSelected, selectForAccount, selectLandingWorkspace } from "./selection.ts";

/**
 * The texts that take part in the merge of an edit; the avatar stays outside, as it has no seen
 * value to compare with.
 */
interface WorkspaceTexts extends WorkspaceInput {
  readonly description: string;
  readonly agentContext: string;
}

/**
 * Without an avatar the update request has no such field at all, as opposed to one that is null.
 */
export interface WorkspaceSettingsInput extends WorkspaceTexts {
  readonly avatar?: DesktopAvatarUpload;
}

/**
 * Cuts each side of the merge down to the same five fields. A workspace record also carries its
 * id, version and avatar, which are no edits of the user.
 */
const textsOf = ({ name, slug, workItemPrefix, description, agentContext }: WorkspaceTexts) => ({
  name,
  slug,
  workItemPrefix,
  description,
  agentContext,
});

/**
 * Used both for the count made here and for the control plane's own refusal, so that callers
 * handle one code.
 */
const LAST_OWNER = "DESKTOP_WORKSPACE_LAST_OWNER_REQUIRED";

/**
 * Ignores case, so "owner" and "OWNER" count alike.
 */
const isOwner = (role: string) => role.toUpperCase() === "OWNER";

/** Fails when the id could not be one. */
function requireWorkspaceId(workspaceId: string): void {
  parse(identifier, workspaceId, "DESKTOP_WORKSPACE_ID_INVALID");
}

/**
 * Checks and tidies the names for creating and editing alike, so " Our Team!! " becomes "our-team"
 * and "ab1" becomes "AB1" in both.
 */
const namesOf = ({ name, slug, workItemPrefix }: WorkspaceInput): WorkspaceInput => ({
  name: parse(line(100), name, "DESKTOP_WORKSPACE_NAME_INVALID"),
  slug: workspaceSlug(slug),
  workItemPrefix: workspacePrefix(workItemPrefix),
});

/**
 * Which workspace this desktop works in, and the account's workspaces themselves. The current one is this
 * login's own: the account's choice on the control plane only follows it, and tells a new login where to land.
 */
export function workspaceOperations(core: DesktopAuthCore) {
  const { client } = core;

  // Reads the memberships anew on each call, so the role and version are those at the time of the
  // operation and not of an earlier state.
  async function membershipOf({ accessToken }: LoginSession, workspaceId: string) {
    return requireWorkspaceMembership(await client.listWorkspacesV1(accessToken), workspaceId);
  }

  async function workspaceRecord({ accessToken }: LoginSession, workspaceId: string) {
    const workspace = await client.getWorkspaceV1(workspaceId, accessToken);
    requireWorkspace(workspace);
    return workspace;
  }

  return {
    async ensureLandingWorkspace(): Promise<DesktopAuthState> {
      return selectLandingWorkspace(core, await core.requireSession());
    },

    async selectWorkspace(workspaceId: string): Promise<DesktopAuthState> {
      requireWorkspaceId(workspaceId);
      const session = await core.requireSession();
      // Reads the memberships itself because the write carries the version found in them. A retry
      // with the first reading would send the same stale version and conflict again.
      const attempt = async () => {
        const memberships = await client.listWorkspacesV1(session.accessToken);
        // Checked on each attempt, so a membership that ended before the retry is noticed.
        if (!allMemberships(memberships).some((membership) => membership.workspaceId === workspaceId)) {
          throw new Error("DESKTOP_WORKSPACE_SCOPE_DENIED");
        }
        requireSelected(await selectForAccount(core, session, memberships, workspaceId), workspaceId);
      };
      // Reading, choosing and remembering go into one serialized step, since each rests on the
      // outcome of the one before.
      await core.serializeWorkspaceSelection(async () => {
        // Comes before the write, so it has taken effect even if the attempt fails.
        core.invalidateStatusCache();
        try {
          await attempt();
        } catch (failure) {
          // Another device of the account has chosen in the meantime, which is no reason not to.
          if (authFailureCode(failure) !== "VERSION_CONFLICT") throw failure;
          // The only retry: a second conflict goes to the caller, and the selection isn't
          // remembered.
          await attempt();
        }
        core.rememberDesktopWorkspaceSelection(session, workspaceId);
      });
      return core.refreshStatus();
    },

    async createWorkspace(input: WorkspaceInput): Promise<DesktopAuthState> {
      const session = await core.requireSession();
      const { accessToken } = session;
      // Checked before the step begins, so invalid names create nothing.
      const names = namesOf(input);
      await core.serializeWorkspaceSelection(async () => {
        core.invalidateStatusCache();
        const workspace = await client.createWorkspaceV1({ ...names, avatar: null }, accessToken);
        requireWorkspace(workspace);
        // Read after the creation, as this shows whether the new workspace is already the
        // account's choice and, if not, the version to write against.
        const memberships = await client.listWorkspacesV1(accessToken);
        if (memberships.current?.workspaceId !== workspace.id) {
          await selectForAccount(core, session, memberships, workspace.id);
        }
        core.rememberDesktopWorkspaceSelection(session, workspace.id);
      });
      return core.refreshStatus();
    },

    /** Writes what differs from what the user has `seen`, and nothing over what somebody else has changed since. */
    async updateWorkspace(
      workspaceId: string,
      input: WorkspaceSettingsInput,
      seen: WorkspaceTexts,
    ): Promise<DesktopAuthState> {
      requireWorkspaceId(workspaceId);
      const session = await core.requireSession();
      const { role } = await membershipOf(session, workspaceId);
      // Comes before the record is read, the input checked or a picture uploaded, so a refusal has
      // no effects.
      if (!canManageWorkspace(role)) throw new Error("DESKTOP_WORKSPACE_MANAGE_DENIED");
      // The texts merged below and the version sent with the update come from this one record. A
      // save by somebody else after this reading makes the version stale, so it can't be
      // overwritten.
      const workspace = await workspaceRecord(session, workspaceId);
      // After a conflict the page asks for what stands there now.
      core.invalidateStatusCache();
      // Takes what was seen, what is wanted and what stands now. Seen "", wanted "" and now "Never
      // quote prices" keeps the present text; seen "", wanted "Buying" and now "Sales" is a
      // conflict and throws.
      const texts = requireMerged<WorkspaceTexts>(
        textsOf(seen),
        {
          ...namesOf(input),
          description: parse(multiline(2000), input.description, "DESKTOP_WORKSPACE_DESCRIPTION_INVALID"),
          agentContext: parse(multiline(8000), input.agentContext, "DESKTOP_WORKSPACE_CONTEXT_INVALID"),
        },
        textsOf(workspace),
      );
      // Uploaded only after the merge has passed, so a conflict in the texts uploads nothing, and
      // before the update, which has to refer to the result.
      const avatar = input.avatar && (await uploadWorkspaceAvatar(core, session, workspace, input.avatar));
      const updated = await client.updateWorkspaceV1(
        versionTag(workspace.version),
        workspaceId,
        { ...texts, ...(avatar && { avatar }) },
        session.accessToken,
      );
      requireWorkspace(updated);
      if (updated.id !== workspaceId) throw new Error("DESKTOP_WORKSPACE_RESPONSE_INVALID");
      return core.refreshStatus();
    },

    async leaveWorkspace(workspaceId: string): Promise<DesktopAuthState> {
      requireWorkspaceId(workspaceId);
      const session = await core.requireSession();
      const { accessToken } = session;
      // This is the version of the membership, which leaving changes, and not that of the
      // workspace.
      const { role, version } = await membershipOf(session, workspaceId);
      if (isOwner(role)) {
        const members: unknown = await client.listWorkspaceMembersV1(workspaceId, accessToken);
        // An answer that isn't a list counts as no owners, which leads to a refusal and not to
        // leaving.
        const owners = Array.isArray(members) ? members.filter((member) => isOwner(member.role)) : [];
        // The account is itself an owner here, so a count of one means nobody else is. With two it
        // may go.
        if (owners.length <= 1) throw new Error(LAST_OWNER);
      }
      // The count above can be outdated by now, for instance if the other owner left in between.
      // The control plane then refuses, and its code is turned into the same one, with the failure
      // kept as cause.
      try {
        await client.leaveWorkspaceV1(workspaceId, versionTag(version), accessToken);
      } catch (failure) {
        const isLast = authFailureCode(failure) === "LAST_OWNER_REQUIRED";
        throw isLast ? new Error(LAST_OWNER, { cause: failure }) : failure;
      }
      return selectLandingWorkspace(core, session);
    },

    async deleteWorkspace(workspaceId: string): Promise<DesktopAuthState> {
      requireWorkspaceId(workspaceId);
      const session = await core.requireSession();
      const { role } = await membershipOf(session, workspaceId);
      // Stricter than editing: a role that may manage the workspace is not enough to delete it.
      if (!isOwner(role)) throw new Error("DESKTOP_WORKSPACE_DELETE_DENIED");
      // Deleting goes by the version of the workspace, which the membership doesn't give, so the
      // record is read as well.
      const { version } = await workspaceRecord(session, workspaceId);
      await client.deleteWorkspaceV1(versionTag(version), workspaceId, session.accessToken);
      // Awaited before the landing: if it fails, the workspace is already deleted, but no other
      // one has been selected yet.
      await core.deleted?.({ workspaceId });
      return selectLandingWorkspace(core, session);
    },
  };
}
