/*
 * Describes a member's preferences twice: as the record that is read, with loose strings and
 * display data, and as the change that is written, with closed sets of values and bare ids. A form
 * that loads the one and saves the other has to convert between them.
 */
import * as z from "zod/mini";
import { digitalPartnerAvatars, digitalPartnerPersonalities } from "../agents/digitalPartner.ts";
import { isTimeZone } from "../identity/timeZones.ts";
import { line, list, matching, multiline } from "../validation/schemas.ts";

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
  /**
   * Written back as personalAssistantId alone; the name and the availability are only read.
   */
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

/**
 * z.object drops keys it doesn't know, so a record passed in as it stands would lose its
 * personalAssistant without an error. The same goes for the library and folder names and the
 * availability of each learning directory.
 */
export const personalPreferencesChange = z.lazy(() =>
  z.object({
    aboutMe: multiline(2000),
    sendBehavior: z.enum(["ENTER", "COMMAND_ENTER"]),
    timeZone: matching(isTimeZone),
    nativeNotifications: z.boolean(),
    digitalPartnerAvatar: z.enum(digitalPartnerAvatars),
    digitalPartnerIdentity: line(80, 0),
    digitalPartnerMission: multiline(2000),
    digitalPartnerPersonality: z.enum(digitalPartnerPersonalities),
    personalizationOnboardingState: z.optional(z.enum(["COMPLETED", "SKIPPED"])),
    personalAssistantId: z.optional(line(128, 0)),
    assistantLearningDirectories: z.optional(
      list(z.object({ libraryId: line(128), folderId: line(128, 0), includeChildren: z.boolean() })),
    ),
  }),
);

/**
 * Derived from the schema, so a field added there is at once part of this type.
 */
export type PersonalPreferencesChange = z.infer<typeof personalPreferencesChange>;
