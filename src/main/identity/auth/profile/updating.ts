/*
 * Saves a profile change that may be spread over three records: the account, the workspace's
 * profile and the membership with the name. Scope, name and member version are checked first, then
 * an avatar is uploaded, and then the records are written in that order, each with a version of
 * its own. The writes are separate requests and not one transaction, so a failure at the name is
 * reported as a partial save. After success the status cache is dropped and the stored state is
 * brought up to date.
 */
import type {
  UserChange,
  WorkspaceProfileChange,
} from "@corvane/client-sdk/controlPlane/operations/account.ts";
import { isAvatarPreset, normalizeProfileGender } from "@corvane/client-sdk/identity/profile.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count, line } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAccountProfile, DesktopProfileUpdate } from "../../../../shared/identity/types.ts";
import type { DesktopAuthCore } from "../core.ts";
import { allMemberships, profileSummary, versionTag } from "../records.ts";
import { uploadProfileAvatar } from "./avatars.ts";
import { profileInWorkspace, requireOwnMember, workspaceInScope } from "./members.ts";

function readLocale(locale: string) {
  if (!isSupportedLocale(locale)) throw new Error("DESKTOP_PROFILE_LOCALE_INVALID");
  return locale;
}

/**
 * Pages use lower case and the control plane upper case: `dark` becomes `DARK` here, and
 * `profileSummary` turns it back.
 */
function readAppearance(appearance: string) {
  const given = appearance.toUpperCase();
  if (!isOneOf(given, ["SYSTEM", "LIGHT", "DARK"])) throw new Error("DESKTOP_PROFILE_APPEARANCE_INVALID");
  return given;
}

/** Empty for none. */
function readAvatarPreset(preset: string): string {
  if (preset !== "" && !isAvatarPreset(preset)) throw new Error("DESKTOP_PROFILE_AVATAR_PRESET_INVALID");
  return preset;
}

/** Shows the change also at a start without network. The next reconciliation makes up for a failure. */
async function updateCachedProfile(
  { sessions }: DesktopAuthCore,
  { avatar, avatarPreset, ...profile }: DesktopAccountProfile,
): Promise<void> {
  try {
    // Both store methods are optional. Without `loadState` the state is undefined, and the next
    // line ends the update.
    const state = await sessions.loadState?.();
    if (!state?.authenticated || state.actorId !== profile.id) return;
    // Two missing ids also count as the same place: an account without a workspace.
    const isHere = profile.workspaceId === state.currentWorkspaceId;
    if (profile.workspaceId !== undefined && !isHere) return;
    // Both are taken out of the old state and set again below if the new profile has them.
    // Spreading the old state whole would keep an avatar that is gone.
    const { avatar: _avatar, avatarPreset: _preset, ...rest } = state;
    // The name is replaced only for the workspace shown and only by one that is not empty;
    // otherwise the state keeps the name it has, which may be a fallback.
    await sessions.saveState?.({
      ...rest,
      ...(avatar && { avatar }),
      ...(avatarPreset !== undefined && { avatarPreset }),
      appearance: profile.appearance,
      gender: profile.gender,
      locale: profile.locale,
      displayName: (isHere && profile.displayName) || state.displayName,
    });
  } catch {
    // The control plane has the change.
  }
}

/**
 * Each field is kept in one place: locale and appearance with the account, the name with the membership,
 * the rest with the workspace's own profile. An account without a workspace keeps them all.
 */
export const profileUpdating = (core: DesktopAuthCore) => ({
  async updateProfile(input: DesktopProfileUpdate): Promise<DesktopAccountProfile> {
    const { client } = core;
    const session = await core.requireSession();
    const { actorId, accessToken } = session;
    const memberships = await client.listWorkspacesV1(accessToken);
    const workspaceId = workspaceInScope(core, session, memberships, input.workspaceId);
    // Without a workspace all settings go to the account, which is meant for accounts that have no
    // membership. A single one is enough to refuse.
    if (workspaceId === undefined && allMemberships(memberships).length > 0) {
      throw new Error("DESKTOP_PROFILE_WORKSPACE_REQUIRED");
    }
    const displayName = parse(line(100), input.displayName, "DESKTOP_PROFILE_NAME_INVALID");
    const [members, account] = await Promise.all([
      workspaceId === undefined ? undefined : client.listWorkspaceMembersV1(workspaceId, accessToken),
      client.getProfileV1(accessToken),
    ]);
    const member = members && requireOwnMember(members, actorId);
    // Spaces around the stored name make no rename: ` Ann ` and `Ann` are the same.
    const isRenamed = member !== undefined && member.displayName.trim() !== displayName;
    // The version that the form showed: a name that was changed since then must not be lost.
    if (isRenamed || input.memberVersion !== undefined) {
      // A page that does not rename may leave the version out, but one that it does send has to be
      // valid.
      parse(count, input.memberVersion, "DESKTOP_PROFILE_MEMBER_VERSION_REQUIRED");
    }
    // Called for its checks alone: a malformed record, or that of another account, throws before
    // the upload and the writes.
    profileSummary(account, actorId);
    const accountVersion = parse(count, account.version, "DESKTOP_PROFILE_RESPONSE_INVALID");

    const avatar =
      input.avatar && (await uploadProfileAvatar(core, session, account, workspaceId, input.avatar));
    const { locale, appearance, avatarPreset, gender } = input;
    const settings: UserChange = {
      ...(locale !== undefined && { locale: readLocale(locale) }),
      ...(appearance !== undefined && { appearance: readAppearance(appearance) }),
    };
    const pictures: WorkspaceProfileChange = {
      ...(avatarPreset !== undefined && { avatarPreset: readAvatarPreset(avatarPreset) }),
      ...(avatar && { avatar }),
    };
    // Used when there is no workspace. A gender that was not given is then sent again as the
    // account has it, while the workspace's change below leaves it out.
    const all = { displayName, gender: normalizeProfileGender(gender ?? account.gender), ...pictures };
    const change = workspaceId === undefined ? { ...all, ...settings } : settings;
    // Sent even if `settings` is empty, because the answer supplies the account's name for the
    // merge below.
    const updated = await client.updateUserV1(versionTag(accountVersion), actorId, change, accessToken);
    let profile = profileSummary(updated, actorId);

    if (workspaceId !== undefined && member) {
      // The workspace's profile counts its versions apart from the account and the membership, so
      // neither `accountVersion` nor `memberVersion` would fit.
      const { workspaceVersion } = await client.getWorkspaceProfileV1(workspaceId, accessToken);
      const there = await client.updateWorkspaceProfileV1(
        workspaceId,
        versionTag(workspaceVersion),
        { ...(gender !== undefined && { gender: normalizeProfileGender(gender) }), ...pictures },
        accessToken,
      );
      // Kept aside because the next line replaces `profile` with the workspace's record.
      const accountName = profile.displayName;
      profile = profileSummary(there, actorId);
      // From here on the account and the workspace's profile are saved. If the rename fails, the
      // cache has to go all the same, and the caller learns that a part was kept.
      try {
        const named = isRenamed
          ? await client.changeOwnWorkspaceMemberDisplayNameV1(
              workspaceId,
              versionTag(input.memberVersion),
              { displayName },
              accessToken,
            )
          : member;
        profile = profileInWorkspace(profile, workspaceId, requireOwnMember([named], actorId), accountName);
      } catch (cause) {
        core.invalidateStatusCache();
        throw new Error("DESKTOP_PROFILE_PARTIAL_SAVE", { cause });
      }
    }
    core.invalidateStatusCache();
    // Catches its own failures, so a change that is saved is not reported as failed.
    await updateCachedProfile(core, profile);
    return profile;
  },
});
