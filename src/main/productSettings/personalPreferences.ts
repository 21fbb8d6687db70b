import type {
  PersonalPreferencesChange,
  PersonalPreferencesRecord,
} from "@corvane/client-sdk/controlPlane/personalPreferences.ts";
import { digitalPartnerPersonalities, isDigitalPartnerAvatar } from "@corvane/client-sdk/digitalPartner.ts";
import {
  absentOr,
  hasControlCharacter,
  hasFields,
  isCount,
  isOneOf,
  isUuid,
  type ValueTest,
} from "@corvane/client-sdk/values.ts";
import { isPlainText } from "../../shared/fieldRules.ts";
import {
  sendBehaviors,
  type PersonalPreferences,
  type PersonalPreferencesInput,
} from "../../shared/personalPreferences.ts";
import type { ProductSettingsCore } from "./core.ts";

const INPUT_INVALID = "DESKTOP_PERSONAL_PREFERENCES_INVALID";
const RESPONSE_INVALID = "DESKTOP_PERSONAL_PREFERENCES_RESPONSE_INVALID";

const DEVICE_TIME_ZONE = "__browser__";

const isText: ValueTest = (value) => typeof value === "string";
const isFlag: ValueTest = (value) => typeof value === "boolean";
const oneOf =
  (allowed: readonly string[]): ValueTest =>
  (value) =>
    isOneOf(value, allowed);

const isLongText: ValueTest = (value) =>
  typeof value === "string" && value.length <= 2000 && isPlainText(value);

const isShortLine: ValueTest = (value) =>
  // oxlint-disable-next-line no-control-regex
  typeof value === "string" && value.length <= 80 && !/[\u0000-\u001f\u007f-\u009f]/.test(value);

/** Whether the host can tell the time there. */
const isTimeZone: ValueTest = (value) => {
  if (value === DEVICE_TIME_ZONE) return true;
  if (typeof value !== "string" || value === "" || value.length > 100 || hasControlCharacter(value))
    return false;
  try {
    new Intl.DateTimeFormat("zh-CN", { timeZone: value }).format(0);
    return true;
  } catch {
    return false;
  }
};

const fields = {
  aboutMe: isLongText,
  sendBehavior: oneOf(sendBehaviors),
  timeZone: isTimeZone,
  nativeNotifications: isFlag,
  digitalPartnerAvatar: isDigitalPartnerAvatar,
  digitalPartnerIdentity: isShortLine,
  digitalPartnerMission: isLongText,
  digitalPartnerPersonality: oneOf(digitalPartnerPersonalities),
};

const nothingOr =
  (test: ValueTest): ValueTest =>
  (value) =>
    value === undefined || value === null || test(value);

const listOf =
  (item: Readonly<Record<string, ValueTest>>): ValueTest =>
  (value) =>
    Array.isArray(value) && value.every((each) => hasFields(each, item));

const folder = { libraryId: isUuid, folderId: isUuid, includeChildren: isFlag };

const isRecordOfPreferences = (value: unknown): value is PersonalPreferencesRecord =>
  hasFields(value, {
    ...fields,
    personalizationOnboardingState: oneOf(["PENDING", "COMPLETED", "SKIPPED"]),
    version: isCount,
    personalAssistant: nothingOr((assistant) =>
      hasFields(assistant, { id: isUuid, name: isText, available: isFlag }),
    ),
    personalAssistantEnabled: absentOr(isFlag),
    assistantLearningDirectories: nothingOr(
      listOf({ ...folder, libraryName: isText, folderName: isText, available: isFlag }),
    ),
  });

const isInput: ValueTest = (value) =>
  hasFields(value, {
    ...fields,
    personalizationOnboardingState: absentOr(oneOf(["COMPLETED", "SKIPPED"])),
    personalAssistantId: absentOr((id) => id === "" || isUuid(id)),
    assistantLearningDirectories: absentOr(listOf(folder)),
    expectedVersion: absentOr(isCount),
  });

/** A member's own settings as the control plane told them; what it left out has its empty value. */
export function parsePersonalPreferences(record: unknown): PersonalPreferences {
  if (!isRecordOfPreferences(record)) throw new Error(RESPONSE_INVALID);
  return {
    ...(record as PersonalPreferences),
    personalAssistant: record.personalAssistant ?? null,
    personalAssistantEnabled: record.personalAssistantEnabled ?? false,
    assistantLearningDirectories: record.assistantLearningDirectories ?? [],
  };
}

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
      if (!isInput(input)) throw new Error(INPUT_INVALID);
      const { expectedVersion, ...given } = input;
      const change: PersonalPreferencesChange = {
        ...given,
        aboutMe: given.aboutMe.trim(),
        digitalPartnerIdentity: given.digitalPartnerIdentity.trim(),
        digitalPartnerMission: given.digitalPartnerMission.trim(),
      };
      const bearer = await core.authorize(workspaceId);
      const { version } = await read(workspaceId, bearer);
      const tag = `"${expectedVersion ?? version}"`;
      return parsePersonalPreferences(
        await client.updatePersonalProductPreferencesV1(workspaceId, tag, change, bearer),
      );
    },
  };
}

export type PersonalPreferencesOperations = ReturnType<typeof personalPreferences>;
