/*
 * Reads the account's profile from the control plane for two kinds of callers: one gets a sync key
 * with it, the other the list of personal tokens. Both take one login from
 * `core.requireSession()`, use its access token for their requests and check the answers against
 * its actor id. Where a workspace applies, that workspace's profile record and the own member
 * entry are merged by `profileInWorkspace`; otherwise the account's record stands alone. The read
 * with the sync key also drops the cached signed-in state when the two disagree.
 */
import { isDeepStrictEqual } from "node:util";
import { accountPreferenceSyncKey } from "@corvane/client-sdk/identity/accountPreferenceSync.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import type {
  DesktopAccountPreferences,
  DesktopAccountProfile,
  DesktopAccountSettings,
} from "../../../../shared/identity/types.ts";
import { identityChanged } from "../../ownerAccess.ts";
import type { DesktopAuthCore } from "../core.ts";
import { ownDirectoryEntry } from "../memberDirectory.ts";
import { profileSummary } from "../records.ts";
import { profileInWorkspace, requireOwnMember, workspaceInScope } from "./members.ts";
import { personalTokenSummary } from "./tokens.ts";

/**
 * Fields that have the same name in the profile and in the signed-in state. The display name is
 * not among them, because `isOutdated` has a rule of its own for it.
 */
const SHOWN_EVERYWHERE = ["locale", "appearance", "gender", "avatarPreset", "avatar"] as const;

/** Whether the signed-in state differs; it may show another name for an account that has none. */
function isOutdated(state: DesktopAuthState | undefined, profile: DesktopAccountProfile): boolean {
  if (!state?.authenticated) return false;
  const isRenamed = profile.displayName !== "" && profile.displayName !== state.displayName;
  // `avatar` is an object that is built anew for a profile, so `!==` would report a change at each
  // poll.
  return isRenamed || SHOWN_EVERYWHERE.some((key) => !isDeepStrictEqual(profile[key], state[key]));
}

/** What the settings screens show, and what pages poll to keep up with other devices. */
export function profileReading(core: DesktopAuthCore) {
  const { client } = core;

  async function membership(workspaceId: string, actorId: string, locale: string, accessToken: string) {
    const [{ items, total }, preferences] = await Promise.all([
      ownDirectoryEntry(client, workspaceId, actorId, locale, accessToken),
      client.getPersonalProductPreferencesV1(workspaceId, accessToken),
    ]);
    // With a `total` of 2 an empty list is handed over, so that no member is picked from an
    // ambiguous answer.
    return { workspaceId, member: requireOwnMember(total === 1 ? items : [], actorId), preferences };
  }

  return {
    async loadAccountPreferences(workspaceId?: string): Promise<DesktopAccountPreferences> {
      const session = await core.requireSession();
      const { actorId, accessToken } = session;
      const record = await (workspaceId === undefined
        ? client.getProfileV1(accessToken)
        : client.getWorkspaceProfileV1(workspaceId, accessToken));
      const account = profileSummary(record, actorId);
      // Has to wait for the profile, since the directory is asked in the account's locale.
      const there =
        workspaceId === undefined
          ? undefined
          : await membership(workspaceId, actorId, account.locale, accessToken);
      // The login may have changed during the reads. This comes before the cache is touched, so
      // that an answer for the former login neither drops the state nor reaches the page.
      if (!(await core.isCurrentLogicalSession(session))) throw identityChanged();
      const profile = there ? profileInWorkspace(account, there.workspaceId, there.member) : account;
      if (isOutdated(core.cachedStatus(), profile)) core.invalidateStatusCache();
      return {
        ...profile,
        ...(there && {
          sendBehavior: there.preferences.sendBehavior === "COMMAND_ENTER" ? "COMMAND_ENTER" : "ENTER",
        }),
        syncKey: accountPreferenceSyncKey(record, there?.member, there?.preferences),
      };
    },

    async loadAccountSettings(requested?: string): Promise<DesktopAccountSettings> {
      const session = await core.requireSession();
      const { actorId, accessToken } = session;
      const [account, tokens, memberships] = await Promise.all([
        client.getProfileV1(accessToken),
        client.listPersonalTokensV1(accessToken),
        client.listWorkspacesV1(accessToken),
      ]);
      const workspaceId = workspaceInScope(core, session, memberships, requested);
      let profile: DesktopAccountProfile;
      if (workspaceId === undefined) {
        profile = profileSummary(account, actorId);
      } else {
        const [members, record] = await Promise.all([
          client.listWorkspaceMembersV1(workspaceId, accessToken),
          client.getWorkspaceProfileV1(workspaceId, accessToken),
        ]);
        const member = requireOwnMember(members, actorId);
        // The account's name is handed over separately, because `record` is the workspace's
        // profile here.
        profile = profileInWorkspace(
          profileSummary(record, actorId),
          workspaceId,
          member,
          account.displayName,
        );
      }
      return { profile, tokens: tokens.map(personalTokenSummary) };
    },
  };
}
