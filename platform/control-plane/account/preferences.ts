import { accountOperations } from "@corvane/client-sdk/controlPlane/operations/account.ts";
import type { PersonalPreferencesRecord } from "@corvane/client-sdk/controlPlane/personalPreferences.ts";
import { DEVICE_TIME_ZONE } from "@corvane/client-sdk/identity/timeZones.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { controlPlaneModule, ApiError, type Caller, type ControlPlane } from "../module.ts";
import { writeVersioned } from "../storage/versioned.ts";

const { getPersonalProductPreferencesV1, updatePersonalProductPreferencesV1 } = accountOperations;

/** Whoever has saved none has the usual ones, in the language of the moment. */
const migration = `
  CREATE TABLE personal_preferences (
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    preferences TEXT NOT NULL,
    version INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, actor_id),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

function usualPreferences(locale: Locale): Omit<PersonalPreferencesRecord, "version"> {
  const t = createTranslator(locale);
  return {
    aboutMe: "",
    sendBehavior: "ENTER",
    timeZone: DEVICE_TIME_ZONE,
    nativeNotifications: true,
    digitalPartnerAvatar: "aurora",
    digitalPartnerIdentity: t("desktop.digitalCompanion.avatar.aurora"),
    digitalPartnerMission: t("desktop.digitalCompanion.usualMission"),
    digitalPartnerPersonality: "gentle",
    personalizationOnboardingState: "PENDING",
  };
}

function readPreferences(
  { sql }: ControlPlane,
  { actorId, locale }: Caller,
  workspaceId: string,
): PersonalPreferencesRecord {
  const row = sql.get`SELECT preferences, personal_preferences.version, ifnull(locale, ${locale}) AS locale
    FROM profiles LEFT JOIN personal_preferences
      ON personal_preferences.actor_id = profiles.actor_id AND workspace_id = ${workspaceId}
    WHERE profiles.actor_id = ${actorId}`;
  const saved = row?.["preferences"];
  const preferences =
    typeof saved === "string" ? JSON.parse(saved) : usualPreferences(row?.["locale"] as Locale);
  const membership = sql.get`SELECT assistant_enabled FROM memberships
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  return {
    ...preferences,
    personalAssistantEnabled: membership?.["assistant_enabled"] === 1,
    version: Number(row?.["version"]),
  };
}

export const personalPreferences = controlPlaneModule({
  name: "personal preferences",
  operations: { getPersonalProductPreferencesV1, updatePersonalProductPreferencesV1 },
  migrations: { "create-preferences": migration },
  handlers: (plane) => ({
    getPersonalProductPreferencesV1: (caller, workspaceId) => readPreferences(plane, caller, workspaceId),

    updatePersonalProductPreferencesV1: (caller, workspaceId, tag, body) => {
      const {
        personalizationOnboardingState: state,
        personalAssistantId,
        assistantLearningDirectories,
        ...change
      } = body;
      const current = readPreferences(plane, caller, workspaceId);
      const { personalAssistantEnabled = false } = current;
      // There are no assistants and no libraries that one could learn from.
      if (personalAssistantId || assistantLearningDirectories?.length) {
        throw new ApiError(
          409,
          personalAssistantEnabled ? "PERSONAL_ASSISTANT_UNAVAILABLE" : "PERSONAL_ASSISTANT_DISABLED",
        );
      }
      const { tenantId, actorId } = caller;
      const write = {
        aggregateType: "personal_preferences",
        aggregateId: actorId,
        eventType: "PersonalPreferencesChanged",
        tag,
        currentVersion: () => current.version,
      };
      return writeVersioned(plane, { tenantId, workspaceId, targetUserId: actorId }, write, (version) => {
        const personalizationOnboardingState = state ?? current.personalizationOnboardingState;
        const preferences = { ...change, personalizationOnboardingState };
        plane.sql.run`INSERT OR REPLACE INTO personal_preferences
          VALUES (${workspaceId}, ${actorId}, ${JSON.stringify(preferences)}, ${version})`;
        return { ...preferences, personalAssistantEnabled, version };
      });
    },
  }),
});
