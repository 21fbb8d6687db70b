import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { boundedString, count, list, normalizedUuid } from "../validation/schemas.ts";

/** What is copied of a message besides its text: the files, which the host puts on the clipboard itself. */

const contentSchema = z.lazy(() =>
  z.strictObject({
    /** The workspace that the files belong to. */
    scope: normalizedUuid,
    /** In the order of the message. */
    attachments: list(
      z.strictObject({
        id: normalizedUuid,
        fileName: boundedString(255),
        mediaType: boundedString(255),
        length: count,
      }),
      100,
    ),
  }),
);

export type WorkMessageClipboardContent = z.infer<typeof contentSchema>;

export const parseWorkMessageClipboardContent = (value: unknown): WorkMessageClipboardContent =>
  parse(contentSchema, value, "IPC_PAYLOAD_INVALID");
