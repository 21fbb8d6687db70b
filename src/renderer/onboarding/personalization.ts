import type { Personalization } from "@corvane/product-ui/onboarding/personalization.ts";
import {
  PRODUCT_PROFILE_UPDATED_EVENT,
  PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT,
} from "@corvane/product-ui/profileEvents.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAccountProfile } from "../../shared/identity/types.ts";
import type { PersonalPreferences } from "../../shared/productSettings/personalPreferences.ts";
import {
  personalPreferencesDraft,
  type PreferencesController,
} from "../productSettings/personalPreferences.ts";

export type IdentityController = Pick<
  DesktopBridgeApi["identity"],
  "loadAccountSettings" | "updateProfile" | "status"
>;

/** What a workspace knows of the user and of the user's digital partner. */
export interface PersonalizationSnapshot {
  readonly preferences: PersonalPreferences;
  readonly profile: DesktopAccountProfile;
  readonly workspaceId: string;
}

export async function loadPersonalization(
  identity: IdentityController,
  settings: PreferencesController,
  workspaceId: string,
): Promise<PersonalizationSnapshot> {
  const [{ profile }, preferences] = await Promise.all([
    identity.loadAccountSettings(workspaceId),
    settings.getPersonalPreferences(workspaceId),
  ]);
  return { preferences, profile, workspaceId };
}

/** Saves both parts, one after the other. What was saved before a failure stays saved. */
export async function savePersonalization(
  identity: IdentityController,
  settings: PreferencesController,
  { preferences, profile, workspaceId }: PersonalizationSnapshot,
  { displayName, gender, ...partner }: Personalization,
): Promise<void> {
  const { profile: latest } = await identity.loadAccountSettings(workspaceId);
  if (latest.memberVersion === undefined) throw new Error("DESKTOP_PROFILE_MEMBER_UNAVAILABLE");
  // The version alone says little: it also moves when the user merely changes the workspace.
  if (latest.displayName !== profile.displayName && latest.displayName !== displayName.trim()) {
    throw new Error("VERSION_CONFLICT");
  }
  await identity.updateProfile({
    workspaceId,
    memberVersion: latest.memberVersion,
    displayName,
    locale: latest.locale,
    appearance: latest.appearance,
    gender: gender === "male" ? "MALE" : "FEMALE",
  });
  window.dispatchEvent(new Event(PRODUCT_PROFILE_UPDATED_EVENT));
  window.dispatchEvent(new Event(PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT));
  await settings.updatePersonalPreferences(workspaceId, {
    ...personalPreferencesDraft(preferences),
    ...partner,
    // Whoever skipped it once is here by choice, and was not asked again.
    personalizationOnboardingState:
      preferences.personalizationOnboardingState === "SKIPPED" ? "SKIPPED" : "COMPLETED",
  });
}

export async function skipPersonalization(
  settings: PreferencesController,
  { preferences, workspaceId }: PersonalizationSnapshot,
): Promise<void> {
  // Completed or skipped before, it stays so.
  if (preferences.personalizationOnboardingState !== "PENDING") return;
  await settings.updatePersonalPreferences(workspaceId, {
    ...personalPreferencesDraft(preferences),
    personalizationOnboardingState: "SKIPPED",
  });
}
