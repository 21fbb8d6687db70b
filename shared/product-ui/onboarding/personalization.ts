import type {
  DigitalPartnerAvatar,
  DigitalPartnerPersonality,
} from "@corvane/client-sdk/agents/digitalPartner.ts";

export type PersonalizationGender = "male" | "female";

/** What users tell of themselves and of the partner that they want. */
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
  readonly onEdit: (fields: Partial<PersonalizationDraft>) => void;
}

export const LONGEST_NAME = 100;
export const LONGEST_PARTNER_NAME = 80;
export const LONGEST_TEXT = 2000;
