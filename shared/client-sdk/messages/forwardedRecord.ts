import * as z from "zod/mini";
import { TEXT_KINDS } from "../text/textKind.ts";
import { tryParse } from "../validation/parse.ts";
import { boundedString, list, timestamp } from "../validation/schemas.ts";
import { parseJson } from "../validation/values.ts";
import { FORWARDED_RECORD_PREFIX } from "./markers.ts";

/** Several forwarded messages as one. Their files are the forwarding message's own. */

const recordSchema = z.lazy(() =>
  z.object({
    /** Where it was said; empty for a conversation with a worker. */
    roomTitle: boundedString(200),
    messages: list(
      z.object({
        senderName: boundedString(200),
        content: boundedString(32_000),
        attachmentNames: list(boundedString(255), 100),
        createdAt: timestamp,
        /** What it replies to among them, with its sender. */
        inReplyTo: z.optional(boundedString(1000)),
        /** Absent in older ones. */
        textKind: z.optional(z.enum(TEXT_KINDS)),
      }),
      100,
      1,
    ),
  }),
);

export type ForwardedRecord = z.infer<typeof recordSchema>;

export const forwardedRecordText = (record: ForwardedRecord): string =>
  `${FORWARDED_RECORD_PREFIX}${JSON.stringify(record)}`;

export const parseForwardedRecord = (text: string): ForwardedRecord | undefined =>
  text.startsWith(FORWARDED_RECORD_PREFIX)
    ? tryParse(recordSchema, parseJson(text.slice(FORWARDED_RECORD_PREFIX.length)))
    : undefined;
