import type { ProfileValues } from "@corvane/product-ui/productSettings/account/ProductSettingsProfileCard.tsx";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import type { DesktopAccountProfile } from "../../../shared/identity/types.ts";
import type { PersonalPreferences } from "../../../shared/productSettings/personalPreferences.ts";
import { personalPreferencesDraft } from "../personalPreferences.ts";

/** The records that a profile form was filled from; their versions guard its save. */
export interface ProfileRecords {
  readonly profile: DesktopAccountProfile;
  readonly preferences: PersonalPreferences | undefined;
}

/** Whether only what the form doesn't write has changed, such as what the assistant learns from. */
export function isSameForProfile(
  held: PersonalPreferences | undefined,
  latest: PersonalPreferences | undefined,
): boolean {
  if (!held || !latest) return false;
  const written = (preferences: PersonalPreferences) =>
    JSON.stringify([personalPreferencesDraft(preferences), preferences.personalAssistant?.id]);
  return written(held) === written(latest);
}

/** The label for an account without a name is never offered as its name. */
export function resolvedProfileDisplayName(
  saved: string,
  signedIn: string,
  currentAccountLabel: string,
): string {
  return saved.trim() || (signedIn.trim() === currentAccountLabel.trim() ? "" : signedIn.trim());
}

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
