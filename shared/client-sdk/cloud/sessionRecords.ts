import * as z from "zod/mini";
import { boundedString, count, integer, list, uuid } from "../validation/schemas.ts";
import { workbenchSessionStates } from "../workbench/sessions.ts";

/** Entries travel in batches of about this many characters, so that no request holds up either side. */
export const CLOUD_TRANSCRIPT_BATCH_LENGTH = 192 * 1024;
export const MAX_CLOUD_TRANSCRIPT_BATCH_ENTRIES = 1000;

const origin = z.lazy(() => z.string().check(z.regex(/^[A-Z]{1,32}$/)));

export const transcriptEntrySchema = z.lazy(() =>
  z.object({
    sequence: integer(1),
    at: count,
    role: z.string().check(z.regex(/^[A-Z]{1,32}$/)),
    text: z.string(),
    /** The rest of the history entry, as JSON. */
    details: z.optional(z.string()),
  }),
);
export type CloudTranscriptEntry = Readonly<z.infer<typeof transcriptEntrySchema>>;

export const transcriptEntryLength = ({ text, details = "" }: CloudTranscriptEntry): number =>
  text.length + details.length;

export const transcriptBatchSchema = z.lazy(() =>
  list(transcriptEntrySchema, MAX_CLOUD_TRANSCRIPT_BATCH_ENTRIES),
);

const recordFields = () => ({
  origin,
  title: z.string(),
  prompt: z.string(),
  state: z.enum(workbenchSessionStates),
  createdAt: count,
  updatedAt: integer(1),
  contextUsage: z.optional(z.unknown()),
  /**
   * Names the process whose upload this is; other writes have none. A process whose response got lost
   * recognises its own write by it, and so does the control plane when the upload is repeated.
   */
  uploaderId: z.optional(uuid),
});

/** "origin" of the assistant's conversation as the cloud has written it; a desktop that continues it puts its own. */
export const CLOUD_ASSISTANT_ORIGIN = "ASSISTANT";

export const cloudSessionRecordSchema = z.lazy(() =>
  z.object({
    id: uuid,
    ...recordFields(),
    /** Counts the writes. `updatedAt` doesn't: its writer may amend a version. */
    revision: integer(1),
    /** The title that the holder knows, where another desktop has renamed the session since. */
    holderTitle: z.optional(z.string()),
    context: z.optional(z.unknown()),
    legacyWorkerId: z.nullish(uuid),
    searchMatch: z.optional(
      z.object({
        match: z.enum(["title", "content"]),
        snippet: z.string(),
        sequence: z.optional(z.unknown()),
      }),
    ),
  }),
);
export type CloudSessionRecord = Readonly<z.infer<typeof cloudSessionRecordSchema>>;

export const cloudSessionPageSchema = z.lazy(() =>
  z.object({
    items: z.array(cloudSessionRecordSchema),
    total: count,
    page: count,
    pageSize: count,
    /** The sessions that were deleted last, for the desktops that still have them. */
    deletedIds: z.optional(z.array(uuid)),
  }),
);
export type CloudSessionPage = z.infer<typeof cloudSessionPageSchema>;

export const cloudSessionTitle = z.lazy(() => boundedString(4096, 1));

export const cloudSessionWriteSchema = z.lazy(() =>
  z.object({
    ...recordFields(),
    title: cloudSessionTitle,
    expectedUpdatedAt: z.optional(count),
    handoff: z.optional(z.object({ fromOrigin: origin, fromUpdatedAt: count })),
    transcript: z.object({
      entries: transcriptBatchSchema,
      /** Batches that were sent ahead. They become visible with this write, or never. */
      staged: z.optional(z.object({ uploadId: uuid, entries: integer(1) })),
      /** The entries are changes to this revision. Without it they are the whole transcript. */
      base: z.optional(z.object({ revision: integer(1), removed: z.array(count) })),
    }),
  }),
);
export type CloudSessionWriteRequest = z.infer<typeof cloudSessionWriteSchema>;

export const transcriptPageSchema = z.lazy(() =>
  z.object({ record: cloudSessionRecordSchema, entries: transcriptBatchSchema, hasMore: z.boolean() }),
);
export type CloudTranscriptPage = z.infer<typeof transcriptPageSchema>;

export const cloudHistoryPageSchema = z.lazy(() =>
  z.object({
    entries: z.array(transcriptEntrySchema),
    squadContext: z.optional(z.array(transcriptEntrySchema)),
    total: count,
    hasMoreBefore: z.boolean(),
    hasMoreAfter: z.optional(z.boolean()),
    navigation: z.optional(
      z.object({
        firstSequence: count,
        lastSequence: count,
        turns: z.array(z.object({ sequence: count, at: count, summary: z.string() })),
      }),
    ),
  }),
);
export type CloudHistoryPage = z.infer<typeof cloudHistoryPageSchema>;
