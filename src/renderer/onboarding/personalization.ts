/*
 * Loads, maps and saves what the personalization page asks, which is stored in two places: the
 * account's profile and the personal preferences of a workspace. Loading joins both into one
 * snapshot, and `personalizationDraft` cuts that down to the fields the user can edit. Saving
 * reads a fresh snapshot, lets the shared edit reconcile it with the form, and then writes the
 * profile before the preferences. Skipping touches the preferences alone.
 */
import type { Translate } from "@corvane/localization";
import type { FieldLabels, SharedEdit } from "@corvane/product-ui/data/useSharedEdit.ts";
import type {
  Personalization,
  PersonalizationDraft,
} from "@corvane/product-ui/onboarding/personalization.ts";
import {
  PRODUCT_PROFILE_UPDATED_EVENT,
  PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT,
} from "@corvane/product-ui/profileEvents.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAccountProfile } from "../../shared/identity/types.ts";
import type { PersonalPreferences } from "../../shared/productSettings/personalPreferences.ts";
import {
  changePersonalPreferences,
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

/**
 * Both reads run at the same time, and if either fails the whole load fails. A snapshot therefore
 * never holds just one of its halves.
 */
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

/**
 * Keyed by the profile's values, with the page's values on the right. UNSPECIFIED becomes an empty
 * string, so nothing is preselected.
 */
const GENDERS = { MALE: "male", FEMALE: "female", UNSPECIFIED: "" } as const;

/** What the user is asked. */
export const personalizationDraft = ({
  preferences,
  profile,
}: PersonalizationSnapshot): PersonalizationDraft => ({
  displayName: profile.displayName,
  gender: GENDERS[profile.gender],
  aboutMe: preferences.aboutMe,
  digitalPartnerAvatar: preferences.digitalPartnerAvatar,
  digitalPartnerIdentity: preferences.digitalPartnerIdentity,
  digitalPartnerMission: preferences.digitalPartnerMission,
  digitalPartnerPersonality: preferences.digitalPartnerPersonality,
});

export type PersonalizationEdit = SharedEdit<PersonalizationSnapshot, PersonalizationDraft>;

/**
 * Names the fields when a conflict is described. A field with fixed choices is a pair, its label
 * and a function that words the value; free text needs only the label. The empty gender has no
 * translation of its own and stays empty.
 */
const personalizationLabels = (t: Translate): FieldLabels<PersonalizationDraft> => ({
  displayName: t("common.name"),
  gender: [
    t("personalization.you.gender"),
    (gender) => (gender === "" ? "" : t(`personalization.you.${gender}`)),
  ],
  aboutMe: t("personalization.you.about"),
  digitalPartnerAvatar: [
    t("desktop.digitalCompanion.avatar"),
    (avatar) => t(`desktop.digitalCompanion.avatar.${avatar}`),
  ],
  digitalPartnerIdentity: t("desktop.digitalCompanion.name"),
  digitalPartnerMission: t("desktop.digitalCompanion.mission"),
  digitalPartnerPersonality: [
    t("desktop.digitalCompanion.personality"),
    (personality) => t(`desktop.digitalCompanion.personality.${personality}`),
  ],
});

/** Saves both parts, one after the other. What was saved before a failure stays saved. */
export async function savePersonalization(
  identity: IdentityController,
  settings: PreferencesController,
  { workspaceId }: PersonalizationSnapshot,
  edit: PersonalizationEdit,
  personalization: Personalization,
  t: Translate,
): Promise<void> {
  // Passed on to the edit as well, so it can read the saved values again by itself.
  const load = () => loadPersonalization(identity, settings, workspaceId);
  // Trimmed before anything is compared, so a blank typed after Ann neither counts as a change nor
  // gets saved.
  const edited = { ...personalization, displayName: personalization.displayName.trim() };
  // Brings the edit up to what is saved right now, before saving starts. With Ann loaded and left
  // alone and Anna saved elsewhere, Anna is what gets written.
  edit.follow(await load(), edited, personalizationDraft);
  const options = { fieldsOf: personalizationDraft, labels: personalizationLabels(t), load };
  // The callback gets the reconciled values and the snapshot they are to be written over. Name and
  // gender belong to the profile; `partner` holds all the rest, including `aboutMe`, and goes to
  // the preferences.
  await edit.save(edited, options, async ({ displayName, gender, ...partner }, { profile, preferences }) => {
    // Checked before the first write, so without a member version neither part is changed.
    if (profile.memberVersion === undefined) throw new Error("DESKTOP_PROFILE_MEMBER_UNAVAILABLE");
    // Locale and appearance are not asked here but are part of the update, so they are passed
    // through from the fresh profile.
    await identity.updateProfile({
      workspaceId,
      memberVersion: profile.memberVersion,
      displayName,
      locale: profile.locale,
      appearance: profile.appearance,
      gender: gender === "male" ? "MALE" : "FEMALE",
    });
    // Sent between the two writes: the profile is already saved, and whoever shows the name or
    // avatar should hear of it even if the preferences fail next.
    window.dispatchEvent(new Event(PRODUCT_PROFILE_UPDATED_EVENT));
    window.dispatchEvent(new Event(PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT));
    // The order of the spreads matters: all saved preferences come first, then the user's answers
    // replace their own fields, and the onboarding state is set last. `expectedVersion` is that of
    // the very preferences these values were built on.
    await settings.updatePersonalPreferences(workspaceId, {
      ...personalPreferencesDraft(preferences),
      ...partner,
      // Whoever skipped it once is here by choice, and was not asked again.
      personalizationOnboardingState:
        preferences.personalizationOnboardingState === "SKIPPED" ? "SKIPPED" : "COMPLETED",
      expectedVersion: preferences.version,
    });
  });
}

export async function skipPersonalization(
  settings: PreferencesController,
  { preferences, workspaceId }: PersonalizationSnapshot,
): Promise<void> {
  // Completed or skipped before, it stays so.
  if (preferences.personalizationOnboardingState !== "PENDING") return;
  // Hands over nothing but the state, so the answers loaded earlier are not written back. A
  // failure is left to the caller.
  await changePersonalPreferences(settings, workspaceId, { personalizationOnboardingState: "SKIPPED" });
}
