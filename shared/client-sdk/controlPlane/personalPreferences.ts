/** How one member works in one workspace, as the control plane keeps it. */
export interface PersonalPreferencesRecord {
  readonly aboutMe: string;
  readonly sendBehavior: string;
  readonly timeZone: string;
  readonly nativeNotifications: boolean;
  readonly digitalPartnerAvatar: string;
  readonly digitalPartnerIdentity: string;
  readonly digitalPartnerMission: string;
  readonly digitalPartnerPersonality: string;
  readonly personalizationOnboardingState: string;
  readonly version: number;
  readonly personalAssistant?: {
    readonly id: string;
    readonly name: string;
    readonly available: boolean;
  } | null;
  readonly personalAssistantEnabled?: boolean;
  readonly assistantLearningDirectories?:
    | readonly {
        readonly libraryId: string;
        readonly folderId: string;
        readonly includeChildren: boolean;
        readonly libraryName: string;
        readonly folderName: string;
        readonly available: boolean;
      }[]
    | null;
}

type Required =
  | "aboutMe"
  | "sendBehavior"
  | "timeZone"
  | "nativeNotifications"
  | "digitalPartnerAvatar"
  | "digitalPartnerIdentity"
  | "digitalPartnerMission"
  | "digitalPartnerPersonality";

export interface PersonalPreferencesChange extends Pick<PersonalPreferencesRecord, Required> {
  readonly personalizationOnboardingState?: string;
  readonly personalAssistantId?: string;
  readonly assistantLearningDirectories?: readonly {
    readonly libraryId: string;
    readonly folderId: string;
    readonly includeChildren: boolean;
  }[];
}
