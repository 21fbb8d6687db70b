/*
 * Stores and serves one member's preferences in one workspace, as a JSON text beside a version
 * number. A read fills in usual values when nothing is saved, and an update goes through the same
 * read to learn the current version before it writes. The version lives only in its own column: it
 * is added to the record on the way out and taken off again before saving. Both operations check
 * membership before they touch the preferences.
 */
import { accountOperations } from "@corvane/client-sdk/controlPlane/operations/account.ts";
import type { PersonalPreferencesRecord } from "@corvane/client-sdk/controlPlane/personalPreferences.ts";
import {
  digitalPartnerPersonalities,
  isDigitalPartnerAvatar,
} from "@corvane/client-sdk/agents/digitalPartner.ts";
import { DEVICE_TIME_ZONE, isTimeZone } from "@corvane/client-sdk/identity/timeZones.ts";
import { isBoolean } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { controlPlaneModule, Refusal, requireVersion, type Caller, type ControlPlane } from "../../module.ts";
import { line, lines, oneOf, optional, readBody } from "../../readBody.ts";
import { requireMembership } from "../membership.ts";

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

/**
 * These checks cover what an update writes from the body, and their keys become the keys of the
 * stored JSON. The onboarding state is left out because it is optional and falls back to the saved
 * one.
 */
const fields = {
  aboutMe: lines(2000),
  sendBehavior: oneOf(["ENTER", "COMMAND_ENTER"]),
  timeZone: isTimeZone,
  nativeNotifications: isBoolean,
  digitalPartnerAvatar: isDigitalPartnerAvatar,
  digitalPartnerIdentity: line(80, 0),
  digitalPartnerMission: lines(2000),
  digitalPartnerPersonality: oneOf(digitalPartnerPersonalities),
};

/**
 * The identity and mission are translated at each read, so they follow the language until the
 * first save. From then on the saved text is returned as it is, whatever the locale.
 */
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
  // Starting from the profile gives a row even when no preferences are saved, so the profile's
  // locale is still at hand for the usual ones. The caller's locale serves only when the profile
  // has none.
  const row = sql.get`SELECT preferences, personal_preferences.version, ifnull(locale, ${locale}) AS locale
    FROM profiles LEFT JOIN personal_preferences
      ON personal_preferences.actor_id = profiles.actor_id AND workspace_id = ${workspaceId}
    WHERE profiles.actor_id = ${actorId}`;
  const saved = row?.["preferences"];
  const preferences =
    typeof saved === "string" ? JSON.parse(saved) : usualPreferences(row?.["locale"] as Locale);
  // Without saved preferences the joined version is NULL, which Number turns into 0, so a first
  // update has to name version 0 and stores version 1.
  return { ...preferences, version: Number(row?.["version"]) };
}

export const personalPreferences = controlPlaneModule({
  name: "personal preferences",
  operations: { getPersonalProductPreferencesV1, updatePersonalProductPreferencesV1 },
  migrations: [migration],
  handlers: (plane) => ({
    getPersonalProductPreferencesV1: (caller, workspaceId) => {
      requireMembership(plane, caller, workspaceId);
      return readPreferences(plane, caller, workspaceId);
    },

    updatePersonalProductPreferencesV1: (caller, workspaceId, tag, body) => {
      const change = readBody(body, fields);
      // The assistant fields are checked but never stored. An absent id or an empty list of
      // directories passes, while a filled one refuses the whole update before anything is
      // written.
      const { personalizationOnboardingState: state, ...assistant } = readBody(body, {
        personalizationOnboardingState: optional(oneOf(["COMPLETED", "SKIPPED"])),
        personalAssistantId: optional(line(128, 0)),
        assistantLearningDirectories: optional(Array.isArray),
      });
      // There are no assistants and no libraries that one could learn from.
      if (assistant.personalAssistantId || assistant.assistantLearningDirectories?.length) {
        throw new Refusal(409, "PERSONAL_ASSISTANT_DISABLED");
      }
      // Reading the version, comparing it and writing the next one share a transaction, so two
      // updates made from the same version cannot both succeed.
      return plane.transaction(() => {
        requireMembership(plane, caller, workspaceId);
        const { version, ...current } = readPreferences(plane, caller, workspaceId);
        requireVersion(tag, version);
        // A body without a state keeps the current one, PENDING at first. As only COMPLETED and
        // SKIPPED are accepted, no update can bring PENDING back.
        const personalizationOnboardingState = state ?? current.personalizationOnboardingState;
        const preferences = { ...change, personalizationOnboardingState };
        // The values stand in the order of the table's columns, since none are named here.
        plane.sql.run`INSERT OR REPLACE INTO personal_preferences
          VALUES (${workspaceId}, ${caller.actorId}, ${JSON.stringify(preferences)}, ${version + 1})`;
        return { ...preferences, version: version + 1 };
      });
    },
  }),
});
