import type {
  DigitalPartnerAvatar,
  DigitalPartnerPersonality,
} from "@corvane/client-sdk/agents/digitalPartner.ts";

/** A member's own settings in one workspace. */
interface PreferenceFields {
  /** Member context passed to agents. */
  readonly aboutMe: string;
  readonly sendBehavior: SendBehavior;
  /** A name of the time-zone database, or "__browser__" for the device's own. */
  readonly timeZone: string;
  readonly nativeNotifications: boolean;
  readonly digitalPartnerAvatar: DigitalPartnerAvatar;
  /** The partner's name; may be empty, as may its mission. */
  readonly digitalPartnerIdentity: string;
  readonly digitalPartnerMission: string;
  readonly digitalPartnerPersonality: DigitalPartnerPersonality;
}

/** The key that sends a message. */
export const sendBehaviors = ["ENTER", "COMMAND_ENTER"] as const;
export type SendBehavior = (typeof sendBehaviors)[number];

export interface PersonalAssistant {
  readonly id: string;
  readonly name: string;
  readonly available: boolean;
}

/** A folder of a knowledge library that the personal assistant learns from. */
export interface AssistantLearningFolder {
  readonly libraryId: string;
  readonly folderId: string;
  readonly includeChildren: boolean;
}

export interface AssistantLearningDirectory extends AssistantLearningFolder {
  readonly libraryName: string;
  readonly folderName: string;
  readonly available: boolean;
}

export interface PersonalPreferences extends PreferenceFields {
  readonly personalizationOnboardingState: "PENDING" | "COMPLETED" | "SKIPPED";
  readonly version: number;
  readonly personalAssistant: PersonalAssistant | null;
  readonly personalAssistantEnabled: boolean;
  readonly assistantLearningDirectories: readonly AssistantLearningDirectory[];
}

export interface PersonalPreferencesInput extends PreferenceFields {
  /** Nobody goes back to "PENDING". */
  readonly personalizationOnboardingState?: "COMPLETED" | "SKIPPED";
  /** Empty for no assistant. */
  readonly personalAssistantId?: string;
  readonly assistantLearningDirectories?: readonly AssistantLearningFolder[];
  /** Without it the update overwrites whatever there is. */
  readonly expectedVersion?: number;
}
