/**
 * What stands in a secret's place. Masked texts are quoted, joined and put into JSON everywhere, so each of these
 * counts as masked wherever it is met.
 */
export const secretMasks = [
  "[已脱敏]",
  "[REDACTED]",
  "[…]",
  "••••",
  "••••••••",
  "[已隐藏]",
  "[已隐藏凭据]",
  // As conversations show the first one.
  "[hidden]",
  "[非表示]",
  "[숨김]",
  // As full-width text is read.
  "[...]",
] as const;
export type SecretMask = (typeof secretMasks)[number];

/** Any of them, as a part of a regular expression. */
export const MASK = `(?:${secretMasks
  .toSorted((one, other) => other.length - one.length)
  .map((mask) => mask.replace(/[[.]/g, "\\$&"))
  .join("|")})`;
