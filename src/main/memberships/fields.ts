/*
 * Holds the schemas and small checks that the membership parsers share, so that a value is judged
 * alike wherever it appears.
 */
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse, withCode } from "@corvane/client-sdk/validation/parse.ts";
import { emailAddress, line, normalizedUuid, piped } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";

/** The one code for every malformed value, from a page or from the control plane. */
export const MEMBERSHIP_INVALID = "DESKTOP_MEMBERSHIP_RESPONSE_INVALID";

export const normalizedEmail = z.lazy(() =>
  piped(line(320).check(z.toLowerCase()), withCode(emailAddress, "DESKTOP_INVITATION_INPUT_INVALID")),
);

export const secretText = z.lazy(() => z.string().check(z.regex(/^\S{32,4096}$/)));

export const positionSchema = z.lazy(() =>
  z.strictObject({ id: normalizedUuid, name: line(100), code: line(64), enabled: z.boolean() }),
);

export const requireUuid = (value: unknown): string => parse(normalizedUuid, value, MEMBERSHIP_INVALID);

/**
 * Only undefined counts as absent; an empty text goes through requireUuid like other values.
 */
export const optionalUuid = (value: string | undefined) =>
  value === undefined ? undefined : requireUuid(value);

export const tagOf = ({ version }: { readonly version: number }): string =>
  strongVersion(version, MEMBERSHIP_INVALID);

/**
 * The assertion also narrows types: after it, invite can use its record without testing for
 * undefined again.
 */
export function requireValid(condition: boolean): asserts condition {
  if (!condition) throw new Error(MEMBERSHIP_INVALID);
}
