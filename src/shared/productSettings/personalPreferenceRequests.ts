/*
 * Declares the requests that read and update a member's preferences in a workspace and report a
 * time zone. Choices are held to shared lists of values, and the folders to learn from pass
 * through a reader of their own.
 */
import {
  digitalPartnerAvatars,
  digitalPartnerPersonalities,
} from "@corvane/client-sdk/agents/digitalPartner.ts";
import { assertExactKeys, readBoolean, readRecord, readString, refusePayload } from "../ipc/payload.ts";
import {
  sendBehaviors,
  type AssistantLearningFolder,
  type PersonalPreferences,
} from "./personalPreferences.ts";
import {
  flag,
  integer,
  oneOf,
  optional,
  parsed,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";

function readAssistantLearningDirectories(value: unknown): readonly AssistantLearningFolder[] {
  // An empty array is accepted and gives an empty list.
  if (!Array.isArray(value)) return refusePayload();
  return value.map((item: unknown) => {
    // A folder as `PersonalPreferences` lists it also has `libraryName`, `folderName` and
    // `available`; these aren't among the keys named here, so pick out the three before sending
    // one back.
    assertExactKeys(readRecord(item), ["libraryId", "folderId", "includeChildren"]);
    return {
      libraryId: readString(item, "libraryId"),
      folderId: readString(item, "folderId"),
      includeChildren: readBoolean(item, "includeChildren"),
    };
  });
}

/**
 * The eight fields outside `optional` are those of `PreferenceFields`: an update sends the whole
 * set, not just what changed.
 */
export const personalPreferencesRequests = requestGroup("productSettings", {
  getPersonalPreferences: request(text("workspaceId")).returns<PersonalPreferences>(),
  updatePersonalPreferences: request(
    text("workspaceId"),
    spread(
      text("aboutMe"),
      oneOf("sendBehavior", sendBehaviors),
      text("timeZone"),
      flag("nativeNotifications"),
      oneOf("digitalPartnerAvatar", digitalPartnerAvatars),
      text("digitalPartnerIdentity"),
      text("digitalPartnerMission"),
      oneOf("digitalPartnerPersonality", digitalPartnerPersonalities),
      optional(oneOf("personalizationOnboardingState", ["COMPLETED", "SKIPPED"])),
      optional(text("personalAssistantId")),
      optional(parsed("assistantLearningDirectories", readAssistantLearningDirectories)),
      optional(integer("expectedVersion")),
    ),
  ).returns<PersonalPreferences>(),
  /** Only a page knows at once when the computer has come to another zone. */
  reportTimeZone: request(text("workspaceId"), text("timeZone")),
});
