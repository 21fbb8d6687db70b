/*
 * Lists the choices a profile offers and turns an unknown gender value into a listed one.
 */
import { isOneOf, textOf } from "../validation/values.ts";

export const profileGenders = ["MALE", "FEMALE", "UNSPECIFIED"] as const;

export type ProfileGender = (typeof profileGenders)[number];

export const appearances = ["system", "light", "dark"] as const;

/** One of the pictures that come with the product. */
export const isAvatarPreset = textOf(/^member-0[1-8]$/);

export function normalizeProfileGender(value: unknown): ProfileGender {
  // " female " becomes "FEMALE"; a value that is no string matches nothing and ends as
  // "UNSPECIFIED".
  const gender = typeof value === "string" ? value.trim().toUpperCase() : value;
  return isOneOf(gender, profileGenders) ? gender : "UNSPECIFIED";
}
