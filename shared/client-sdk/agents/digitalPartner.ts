import { isOneOf } from "../validation/values.ts";

/** Each has a picture of its name. Screens offer them in this order. */
export const digitalPartnerAvatars = [
  "aurora",
  "sprout",
  "starlight",
  "moonveil",
  "skywarden",
  "frostwing",
  "violetmist",
  "silverstream",
  "cyanwind",
  "snowglow",
  "heavenstar",
  "violetstar",
  "blueflare",
  "coralspark",
  "lavenderwave",
] as const;

export type DigitalPartnerAvatar = (typeof digitalPartnerAvatars)[number];

export const isDigitalPartnerAvatar = (value: unknown): value is DigitalPartnerAvatar =>
  isOneOf(value, digitalPartnerAvatars);

export const digitalPartnerPersonalities = ["gentle", "cheerful", "rational", "calm"] as const;

export type DigitalPartnerPersonality = (typeof digitalPartnerPersonalities)[number];

const BACKGROUNDS = 5;

/** Which of the home screen's backgrounds, from 1, a login session shows: another one with the next login. */
export function todayPartnerBackgroundVariant(actorId: string, loginSessionId: string): number {
  let hash = 0;
  for (const character of `${actorId}\n${loginSessionId}`) {
    hash = (Math.imul(hash, 31) + (character.codePointAt(0) ?? 0)) >>> 0;
  }
  return 1 + (hash % BACKGROUNDS);
}
