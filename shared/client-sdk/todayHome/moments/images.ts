import * as z from "zod/mini";
import { MAX_IMAGE_PREVIEW_BYTES } from "../../files/attachmentPreview.ts";
import { parse } from "../../validation/parse.ts";
import { mapped, matching } from "../../validation/schemas.ts";

export const MOMENT_IMAGE_TYPES = ["image/png", "image/jpeg", "image/webp", "image/gif"] as const;

const contentSchema = z.lazy(() =>
  z.strictObject({
    bytes: mapped(
      matching(
        (value): value is Uint8Array =>
          value instanceof Uint8Array && value.length >= 1 && value.length <= MAX_IMAGE_PREVIEW_BYTES,
      ),
      (bytes) => new Uint8Array(bytes),
    ),
    mediaType: z.enum(MOMENT_IMAGE_TYPES),
    /** Whether the picture is still the one that the moment was written about. */
    evidenceState: z.enum(["recorded", "unknown"]),
  }),
);

export type TodayMomentImageContent = z.infer<typeof contentSchema>;

/** The result holds a copy of the bytes. */
export const parseTodayMomentImageContent = (value: unknown): TodayMomentImageContent =>
  parse(contentSchema, value, "TODAY_MOMENTS_IMAGE_RESPONSE_INVALID");
