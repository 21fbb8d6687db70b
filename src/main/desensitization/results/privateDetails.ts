/*
 * Checks the list of replacements that comes with a copy before other code may use it. The schema
 * tests shape and ranges, then the hash ties the list to the one copy it describes. Both steps use
 * the same error code.
 */
import * as z from "zod/mini";
import { isCellName, locationParts } from "@corvane/client-sdk/desensitization/artifacts.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";

const MAX_ENTRIES = 50_000;
const MAX_TEXT_LENGTH = 100_000;
/** Fractions are rounded. */
const MAX_EXTENT = 1.00001;

/**
 * Built at the first parse instead of when the module loads.
 */
const detailsSchema = z.lazy(() => {
  const fraction = z.number().check(z.minimum(0), z.maximum(1));
  // Each fraction can be in range while the box still leaves the page: x 0.6 with width 0.5 ends
  // at 1.1 and is refused, whereas an end at 1.000005 passes as rounding.
  const bounds = z
    .object({ x: fraction, y: fraction, width: fraction, height: fraction })
    .check(z.refine(({ x, y, width, height }) => x + width <= MAX_EXTENT && y + height <= MAX_EXTENT));
  const location = z.object({
    part: z.enum(locationParts),
    index: z.int().check(z.minimum(1), z.maximum(1_000_000)),
    cell: z.optional(z.string().check(z.refine(isCellName))),
    segment: z.optional(z.int().check(z.minimum(1))),
    bounds: z.optional(bounds),
  });
  return z.object({
    version: z.literal(1),
    sha256: z.string(),
    /** Whether every replacement is listed. */
    complete: z.boolean(),
    entries: z
      .array(
        z.object({
          original: z.string().check(z.minLength(1), z.maxLength(MAX_TEXT_LENGTH)),
          replacement: z.string().check(z.maxLength(MAX_TEXT_LENGTH)),
          /** The engine is unsure. */
          review: z.boolean(),
          location,
        }),
      )
      .check(z.maxLength(MAX_ENTRIES)),
  });
});

/** What was replaced in one copy. It is shown to the user and never leaves this computer. */
export type PrivateResultDetails = z.infer<typeof detailsSchema>;

export function readPrivateResultDetails(value: unknown, sha256: string): PrivateResultDetails {
  const details = parse(detailsSchema, value, "DESENSITIZATION_OUTPUT_INVALID");
  // A well-formed list of another copy would show wrong originals, so it is refused too.
  if (details.sha256 !== sha256) throw new Error("DESENSITIZATION_OUTPUT_INVALID");
  return details;
}
