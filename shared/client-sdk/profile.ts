import { isOneOf } from "./values.ts";

export const profileGenders = ["MALE", "FEMALE", "UNSPECIFIED"] as const;

export type ProfileGender = (typeof profileGenders)[number];

export function normalizeProfileGender(value: unknown): ProfileGender {
  const gender = typeof value === "string" ? value.trim().toUpperCase() : value;
  return isOneOf(gender, profileGenders) ? gender : "UNSPECIFIED";
}
