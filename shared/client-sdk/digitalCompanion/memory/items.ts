import * as z from "zod/mini";
import { parse, tryParse, type Schema } from "../../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  filled,
  integer,
  line,
  mapped,
  sha256Hex,
  timestamp,
  type Compact,
} from "../../validation/schemas.ts";
import { isPlainText } from "../../validation/values.ts";
import { memoryCategories, parseMemoryEvidenceQuotes } from "../memoryResponses.ts";
import { normalizeMemoryKey } from "./keys.ts";
import {
  companionMemoryKinds,
  companionMemoryReasonCodes,
  companionMemoryScopes,
  companionMemorySources,
  companionMemoryStatuses,
  type CompanionMatter,
  type CompanionMatterLifecycle,
} from "./vocabulary.ts";

/** One fact that the companion remembers, as desktops and the control plane exchange and store it. */

export const MEMORY_SUMMARY_LENGTH = 100;
export const MEMORY_CONTENT_LENGTH = 1200;

const MEMORY_INVALID = "DIGITAL_COMPANION_STORE_INVALID";

/** Text with line breaks, unchanged. */
const plainText = (max: number) => boundedString(max).check(z.refine(isPlainText));

/** Metadata of other versions must not make a fact unreadable: what isn't valid counts as absent. */
const lenient = <Value>(schema: Schema<Value>) =>
  z.optional(z.transform((value: unknown) => tryParse(schema, value)));

const mark = () => lenient(z.literal(true));

const lifecycleSchema = z.lazy(() =>
  compact(
    z.object({
      state: mapped(z.unknown(), (state) => (state === "open" ? "open" : "closed")),
      updatedAt: lenient(timestamp),
      userControlled: mark(),
      forgotten: mark(),
    }),
  ),
) as Schema<CompanionMatterLifecycle>;

export const matterFields = () => ({ matterRef: lenient(line(200)), lifecycle: lenient(lifecycleSchema) });

const matterSchema = z.lazy(() => compact(z.object(matterFields())));

/** The valid matter fields of any record, possibly none. */
export const parseCompanionMatter = (value: unknown): CompanionMatter =>
  matterSchema.safeParse(value).data ?? {};

/** Where a fact of the member's profile comes from. */
const profileOriginSchema = z.lazy(() =>
  compact(z.object({ key: lenient(line(500)), origin: lenient(line(80)), forgotten: mark() })),
);

export const parseTodayBriefCompanionMemoryOrigin = (value: unknown) =>
  parse(profileOriginSchema, value, MEMORY_INVALID);

/** What the topics and the profile say about a fact. */
const canonicalFields = () => ({
  category: lenient(z.enum(memoryCategories)),
  topicKey: lenient(line(200)),
  topicTitle: lenient(line(200)),
  topicPart: lenient(line(200)),
  folderId: lenient(filled(500)),
  profileEligible: lenient(z.boolean()),
  profileEvidence: lenient(mapped(z.unknown(), parseMemoryEvidenceQuotes)),
  sourceOccurredAt: lenient(timestamp),
});

const canonicalSchema = z.lazy(() => compact(z.object(canonicalFields())));

export const parseCompanionMemoryItem = (value: unknown): Compact<z.infer<typeof canonicalSchema>> =>
  canonicalSchema.safeParse(value).data ?? {};

export const memoryImportOriginSchema = z.lazy(() =>
  z.object({ fileName: line(300), sha256: sha256Hex, source: z.enum(["settings", "workbench"]) }),
);

export type MemoryImportOrigin = z.infer<typeof memoryImportOriginSchema>;

/** The user's message on which a fact rests, or for which it was forgotten. */
const sourceSchema = z.lazy(() => z.object({ sessionId: line(500), sequence: integer(1) }));

export type MemorySource = Readonly<z.infer<typeof sourceSchema>>;

export const memoryKeySchema = z.lazy(() =>
  mapped(z.string(), normalizeMemoryKey).check(z.refine((key) => key !== "")),
);

const memorySchema = z.lazy(() =>
  compact(
    z.object({
      id: line(128),
      kind: z.enum(companionMemoryKinds),
      status: z.enum(companionMemoryStatuses),
      scope: z.enum(companionMemoryScopes),
      workspaceId: z.optional(line(128)),
      summary: line(MEMORY_SUMMARY_LENGTH),
      content: plainText(MEMORY_CONTENT_LENGTH),
      memoryKey: memoryKeySchema,
      confidence: z.number().check(z.gte(0), z.lte(1)),
      reasonCode: z.enum(companionMemoryReasonCodes),
      source: z.enum(companionMemorySources),
      pinned: z.boolean(),
      learnedAt: timestamp,
      updatedAt: timestamp,
      lastConfirmedAt: timestamp,
      lastRecalledAt: z.optional(timestamp),
      recallCount: count,
      expiresAt: z.optional(timestamp),
      supersededById: z.optional(line(128)),
      /** It says otherwise than others did, also when those are no longer in the list. */
      replaces: mark(),
      sourceSessionId: line(500),
      sourceSequence: integer(1),
      importOrigin: z.optional(memoryImportOriginSchema),
      forgotten: mark(),
      forgottenFor: lenient(sourceSchema),
      profileOrigin: lenient(profileOriginSchema),
      ...canonicalFields(),
      ...matterFields(),
    }),
  ).check(z.refine(({ scope, workspaceId }) => scope === "account" || workspaceId !== undefined)),
);

export type DigitalCompanionMemory = Readonly<Compact<z.infer<typeof memorySchema>>>;

export const parseDigitalCompanionMemory = (value: unknown): DigitalCompanionMemory =>
  parse(memorySchema, value, MEMORY_INVALID);
