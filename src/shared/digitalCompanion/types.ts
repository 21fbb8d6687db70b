import {
  digitalPartnerAvatars,
  digitalPartnerPersonalities,
} from "@corvane/client-sdk/agents/digitalPartner.ts";

export const desktopDigitalCompanionAvatars = digitalPartnerAvatars;
export const desktopDigitalCompanionPersonalities = digitalPartnerPersonalities;

/** The most memories that a companion keeps active. */
export const DIGITAL_COMPANION_MEMORY_LIMIT = 2000;
/** The most memories that one import brings, and the longest list that belongs to it. */
export const DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT = 200;
export const DIGITAL_COMPANION_MEMORY_IMPORT_MAX_BYTES = 1024 * 1024;
