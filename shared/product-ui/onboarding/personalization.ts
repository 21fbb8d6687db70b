/*
 * Defines the data of the personalization and the limits of its text fields. The steps pass around
 * a draft, whose gender may still be empty; it has to be narrowed before it fits
 * `Personalization`.
 */
import type {
  DigitalPartnerAvatar,
  DigitalPartnerPersonality,
} from "@corvane/client-sdk/agents/digitalPartner.ts";

export type PersonalizationGender = "male" | "female";

/** What users enter about themselves and the partner they want. */
export interface Personalization {
  readonly displayName: string;
  readonly gender: PersonalizationGender;
  readonly aboutMe: string;
  readonly digitalPartnerAvatar: DigitalPartnerAvatar;
  readonly digitalPartnerIdentity: string;
  readonly digitalPartnerMission: string;
  readonly digitalPartnerPersonality: DigitalPartnerPersonality;
}

/** As long as it is being written. */
export type PersonalizationDraft = Omit<Personalization, "gender"> & {
  readonly gender: PersonalizationGender | "";
};

export interface DraftStepProps {
  readonly draft: PersonalizationDraft;
  /**
   * Takes just the fields that changed; the others keep their values.
   */
  readonly onEdit: (fields: Partial<PersonalizationDraft>) => void;
}

export const MAX_NAME_LENGTH = 100;
export const MAX_PARTNER_NAME_LENGTH = 80;
export const MAX_TEXT_LENGTH = 2000;
