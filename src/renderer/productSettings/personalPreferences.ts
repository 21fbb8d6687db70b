/*
 * Saves changes to a member's personal preferences through the bridge. An update carries a whole
 * draft, not a patch, so the current record is read first, turned into a draft and overlaid with
 * the change.
 */
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type {
  PersonalPreferences,
  PersonalPreferencesInput,
} from "../../shared/productSettings/personalPreferences.ts";

export type PreferencesController = Pick<
  DesktopBridgeApi["productSettings"],
  "getPersonalPreferences" | "updatePersonalPreferences"
>;

/** The fields that every update must carry. */
export const personalPreferencesDraft = (preferences: PersonalPreferences): PersonalPreferencesInput => ({
  aboutMe: preferences.aboutMe,
  sendBehavior: preferences.sendBehavior,
  timeZone: preferences.timeZone,
  nativeNotifications: preferences.nativeNotifications,
  digitalPartnerAvatar: preferences.digitalPartnerAvatar,
  digitalPartnerIdentity: preferences.digitalPartnerIdentity,
  digitalPartnerMission: preferences.digitalPartnerMission,
  digitalPartnerPersonality: preferences.digitalPartnerPersonality,
});

/** Applies the change to the current record, so that what another device saved meanwhile stays. */
export async function changePersonalPreferences(
  controller: PreferencesController,
  workspaceId: string,
  change: Partial<PersonalPreferencesInput>,
): Promise<PersonalPreferences> {
  const current = await controller.getPersonalPreferences(workspaceId);
  // The order of the spreads matters: the change wins over the draft, and the version just read
  // wins over both. For a record at version 4 and a change of only timeZone, the other draft
  // fields go out as read, with expectedVersion 4.
  return controller.updatePersonalPreferences(workspaceId, {
    ...personalPreferencesDraft(current),
    ...change,
    expectedVersion: current.version,
  });
}
