import type { PersonalPreferencesRecord } from "@corvane/client-sdk/controlPlane/personalPreferences.ts";
import {
  digitalPartnerPersonalities,
  isDigitalPartnerAvatar,
} from "@corvane/client-sdk/agents/digitalPartner.ts";
import { isTimeZone } from "@corvane/client-sdk/identity/timeZones.ts";
import {
  isCount,
  isBoolean,
  isOneOf,
  isPlainText,
  isString,
  isUuid,
} from "@corvane/client-sdk/validation/values.ts";
import {
  sendBehaviors,
  type PersonalPreferences,
  type PersonalPreferencesInput,
} from "../../shared/productSettings/personalPreferences.ts";
import { orAbsent, recordReaders, type Reader } from "../../shared/recordReaders.ts";
import { strongVersion } from "../identity/auth/records.ts";
import type { ProductSettingsCore } from "./core.ts";

const isLongText = (value: unknown): value is string =>
  isString(value) && value.length <= 2000 && isPlainText(value);

const isShortLine = (value: unknown): value is string =>
  // oxlint-disable-next-line no-control-regex
  isString(value) && value.length <= 80 && !/[\u0000-\u001f\u007f-\u009f]/.test(value);

/** What members can set and see alike. */
const fields = ({ that }: ReturnType<typeof recordReaders>) => ({
  aboutMe: that(isLongText),
  sendBehavior: that((value) => isOneOf(value, sendBehaviors)),
  timeZone: that(isTimeZone),
  nativeNotifications: that(isBoolean),
  digitalPartnerAvatar: that(isDigitalPartnerAvatar),
  digitalPartnerIdentity: that(isShortLine),
  digitalPartnerMission: that(isLongText),
  digitalPartnerPersonality: that((value) => isOneOf(value, digitalPartnerPersonalities)),
});

const folder = ({ that }: ReturnType<typeof recordReaders>) => ({
  libraryId: that(isUuid),
  folderId: that(isUuid),
  includeChildren: that(isBoolean),
});

/** What the control plane left out, or told as null, has its empty value. */
const orElse =
  <Value, Empty>(empty: Empty, read: Reader<Value>): Reader<Value | Empty> =>
  (value) =>
    value === undefined || value === null ? empty : read(value);

const answered = recordReaders("DESKTOP_PERSONAL_PREFERENCES_RESPONSE_INVALID");

export const parsePersonalPreferences: Reader<PersonalPreferences> = answered.recordOfOnly({
  ...fields(answered),
  personalizationOnboardingState: answered.that((value) =>
    isOneOf(value, ["PENDING", "COMPLETED", "SKIPPED"]),
  ),
  version: answered.that(isCount),
  personalAssistant: orElse(
    null,
    answered.recordOfOnly({
      id: answered.that(isUuid),
      name: answered.that(isString),
      available: answered.that(isBoolean),
    }),
  ),
  personalAssistantEnabled: (value) => orAbsent(answered.that(isBoolean))(value) ?? false,
  assistantLearningDirectories: orElse(
    [],
    answered.list(
      answered.recordOfOnly({
        ...folder(answered),
        libraryName: answered.that(isString),
        folderName: answered.that(isString),
        available: answered.that(isBoolean),
      }),
    ),
  ),
} satisfies Record<keyof PersonalPreferencesRecord, Reader<unknown>>);

const asked = recordReaders("DESKTOP_PERSONAL_PREFERENCES_INVALID");

const readInput: Reader<PersonalPreferencesInput> = asked.recordOfOnly({
  ...fields(asked),
  personalizationOnboardingState: orAbsent(asked.that((value) => isOneOf(value, ["COMPLETED", "SKIPPED"]))),
  personalAssistantId: orAbsent(asked.that((value): value is string => value === "" || isUuid(value))),
  assistantLearningDirectories: orAbsent(asked.list(asked.recordOfOnly(folder(asked)))),
  expectedVersion: orAbsent(asked.that(isCount)),
} satisfies Record<keyof PersonalPreferencesInput, Reader<unknown>>);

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
      const { expectedVersion, ...given } = readInput(input);
      const change = {
        ...given,
        aboutMe: given.aboutMe.trim(),
        digitalPartnerIdentity: given.digitalPartnerIdentity.trim(),
        digitalPartnerMission: given.digitalPartnerMission.trim(),
      };
      const bearer = await core.authorize(workspaceId);
      const { version } = await read(workspaceId, bearer);
      const tag = strongVersion(expectedVersion ?? version);
      return parsePersonalPreferences(
        await client.updatePersonalProductPreferencesV1(workspaceId, tag, change, bearer),
      );
    },
  };
}
