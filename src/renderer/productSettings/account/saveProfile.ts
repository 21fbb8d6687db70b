import type { ProfileValues } from "@corvane/product-ui/productSettings/account/ProductSettingsProfileCard.tsx";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import type { DesktopAccountProfile } from "../../../shared/identity/types.ts";
import type { PersonalPreferences } from "../../../shared/productSettings/personalPreferences.ts";
import { personalPreferencesDraft } from "../personalPreferences.ts";

/** The records that a profile form is filled from; their versions guard its save. */
export interface ProfileRecords {
  readonly profile: DesktopAccountProfile;
  readonly preferences: PersonalPreferences | undefined;
}

/** As they stand now. What a form has been shown without is not asked for. */
export async function loadProfileRecords(
  { identity, productSettings }: DesktopBridgeApi,
  workspaceId: string,
  shown: ProfileRecords,
): Promise<ProfileRecords> {
  const [{ profile }, preferences] = await Promise.all([
    identity.loadAccountSettings(workspaceId),
    shown.preferences && productSettings.getPersonalPreferences(workspaceId),
  ]);
  return { profile, preferences };
}

/** The label for an account without a name is never offered as its name. */
function resolvedProfileDisplayName(saved: string, signedIn: string, currentAccountLabel: string): string {
  return saved.trim() || (signedIn.trim() === currentAccountLabel.trim() ? "" : signedIn.trim());
}

/** What the form says of these records. A picture of the user's own can't be told in words. */
export const profileFields = (
  { profile, preferences }: ProfileRecords,
  signedInName: string,
  currentAccountLabel: string,
): Omit<ProfileValues, "avatar"> => ({
  displayName: resolvedProfileDisplayName(profile.displayName, signedInName, currentAccountLabel),
  gender: profile.gender,
  avatarPreset: profile.avatarPreset ?? "",
  phoneNumber: profile.phoneNumber ?? "",
  aboutMe: preferences?.aboutMe,
  assistant: preferences?.personalAssistant ?? null,
});

/** Writes the preferences, the profile and the phone number, in this order. */
export async function saveProfile(
  { identity, memberships, productSettings }: DesktopBridgeApi,
  workspaceId: string,
  { profile, preferences }: ProfileRecords,
  { displayName, gender, avatarPreset, avatar, phoneNumber, aboutMe, assistant }: ProfileValues,
): Promise<DesktopAccountProfile> {
  if (preferences && aboutMe !== undefined) {
    await productSettings.updatePersonalPreferences(workspaceId, {
      ...personalPreferencesDraft(preferences),
      aboutMe,
      ...(assistant?.id !== preferences.personalAssistant?.id && {
        personalAssistantId: assistant?.id ?? "",
      }),
      expectedVersion: preferences.version,
    });
  }
  try {
    const { memberVersion } = profile;
    if (memberVersion === undefined) throw new Error("DESKTOP_PROFILE_MEMBER_UNAVAILABLE");
    const saved = await identity.updateProfile({
      workspaceId,
      memberVersion,
      displayName,
      gender,
      avatarPreset,
      ...(avatar && { avatar: avatar.upload }),
    });
    const phone = phoneNumber.trim() || undefined;
    if (phone !== profile.phoneNumber && phone !== saved.phoneNumber) {
      await memberships.changePhoneNumber(workspaceId, saved.id, phone);
    }
    return saved;
  } catch (cause) {
    throw new Error("DESKTOP_PROFILE_PARTIAL_SAVE", { cause });
  }
}
