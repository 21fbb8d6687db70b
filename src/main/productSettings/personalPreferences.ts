/*
 * Reads and updates a member's personal preferences, and reports the time zone. Input is checked
 * and trimmed before anything is sent, and every set of preferences that comes back passes the
 * response schema, so callers get either a complete record or an error. An update is a read
 * followed by a write, both with one token, and the version ties the two together.
 */
import {
  digitalPartnerPersonalities,
  isDigitalPartnerAvatar,
} from "@corvane/client-sdk/agents/digitalPartner.ts";
import { isTimeZone } from "@corvane/client-sdk/identity/timeZones.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import {
  boundedString,
  count,
  matching,
  uuid,
  withFallback,
} from "@corvane/client-sdk/validation/schemas.ts";
import { isPlainText } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import {
  sendBehaviors,
  type PersonalPreferences,
  type PersonalPreferencesInput,
} from "../../shared/productSettings/personalPreferences.ts";
import type { ProductSettingsCore } from "./core.ts";

const INPUT_INVALID = "DESKTOP_PERSONAL_PREFERENCES_INVALID";

/** The fields that are both read and written. */
function commonFields() {
  // The limit applies to the text as given, before an update trims it.
  const longText = boundedString(2000).check(z.refine(isPlainText));
  return {
    aboutMe: longText,
    sendBehavior: z.enum(sendBehaviors),
    timeZone: matching(isTimeZone),
    nativeNotifications: z.boolean(),
    digitalPartnerAvatar: matching(isDigitalPartnerAvatar),
    digitalPartnerIdentity: boundedString(80).check(z.regex(/^\P{Cc}*$/u)),
    digitalPartnerMission: longText,
    digitalPartnerPersonality: z.enum(digitalPartnerPersonalities),
  };
}

const folderFields = () => ({ libraryId: uuid, folderId: uuid, includeChildren: z.boolean() });

/**
 * Unknown keys are refused, while the three assistant fields may be absent and then get a default.
 * An answer that omits them still gives a complete record.
 */
const responseSchema = z.lazy(() =>
  z.strictObject({
    ...commonFields(),
    personalizationOnboardingState: z.enum(["PENDING", "COMPLETED", "SKIPPED"]),
    version: count,
    personalAssistant: withFallback(
      z.strictObject({ id: uuid, name: z.string(), available: z.boolean() }),
      null,
    ),
    personalAssistantEnabled: z._default(z.boolean(), false),
    assistantLearningDirectories: withFallback(
      z.array(
        z.strictObject({
          ...folderFields(),
          libraryName: z.string(),
          folderName: z.string(),
          available: z.boolean(),
        }),
      ),
      [],
    ),
  }),
);

/**
 * This is not the response schema with optional fields: `version` is unknown here and "PENDING" is
 * not accepted, so a record that was read cannot be passed back unchanged.
 */
const inputSchema = z.lazy(() =>
  z.strictObject({
    ...commonFields(),
    personalizationOnboardingState: z.optional(z.enum(["COMPLETED", "SKIPPED"])),
    personalAssistantId: z.optional(z.union([z.literal(""), uuid])),
    assistantLearningDirectories: z.optional(z.array(z.strictObject(folderFields()))),
    expectedVersion: z.optional(count),
  }),
);

export const parsePersonalPreferences = (value: unknown): PersonalPreferences =>
  parse(responseSchema, value, "DESKTOP_PERSONAL_PREFERENCES_RESPONSE_INVALID");

export function personalPreferences(core: ProductSettingsCore) {
  const { client } = core;

  const read = async (workspaceId: string, bearer: string) =>
    parsePersonalPreferences(await client.getPersonalProductPreferencesV1(workspaceId, bearer));

  return {
    async getPersonalPreferences(workspaceId: string): Promise<PersonalPreferences> {
      return read(workspaceId, await core.authorize(workspaceId));
    },

    async updatePersonalPreferences(
      workspaceId: string,
      input: PersonalPreferencesInput,
    ): Promise<PersonalPreferences> {
      // Checking comes first, so that wrong input costs no request. `expectedVersion` is split off
      // because it travels in the tag and not in the body.
      const { expectedVersion, ...given } = parse(inputSchema, input, INPUT_INVALID);
      const change = {
        ...given,
        aboutMe: trimText(given.aboutMe),
        digitalPartnerIdentity: given.digitalPartnerIdentity.trim(),
        digitalPartnerMission: trimText(given.digitalPartnerMission),
      };
      const bearer = await core.authorize(workspaceId);
      // The read happens even when the caller names a version, so an unreadable record stops the
      // update before the write.
      const { version } = await read(workspaceId, bearer);
      // With 3 stored, a caller that expects 2 sends 2 and leaves the conflict to the control
      // plane; a caller that expects nothing sends 3. `??` keeps an expected 0, which `||` would
      // replace.
      const tag = strongVersion(expectedVersion ?? version, INPUT_INVALID);
      return parsePersonalPreferences(
        await client.updatePersonalProductPreferencesV1(workspaceId, tag, change, bearer),
      );
    },

    // No version is read or sent, so a report does not depend on what a form has loaded.
    async reportTimeZone(workspaceId: string, timeZone: string): Promise<void> {
      await client.reportTimeZoneV1(workspaceId, { timeZone }, await core.authorize(workspaceId));
    },
  };
}
