/*
 * Turns unknown responses into typed memory data by passing each through a zod schema together
 * with the error code for that kind of answer. The page parser combines the others' work: it
 * checks the outer shape, decodes the counts from a JSON string and sends each item through the
 * single-item parser, so one bad item fails the whole page. Schemas sit in z.lazy and are
 * therefore built at first use, not on import.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { compact, count, filled, integer, list, mapped, timestamp, uniqueBy } from "../validation/schemas.ts";
import { isRecord } from "../validation/values.ts";

/** The companion memory's answers, checked before a screen relies on them. */

export const memoryCategories = [
  "basic",
  "work",
  "relationship",
  "preference",
  "interest",
  "project",
] as const;
/**
 * An item's own category can't be "unclassified"; only browseCategory and the keys of the counts
 * accept it.
 */
export const memoryBrowseCategories = [...memoryCategories, "unclassified"] as const;

const RESPONSE_INVALID = "COMPANION_MEMORY_RESPONSE_INVALID";

/**
 * Unknown fields pass through. Each conflict id must be 36 characters of lower-case hex digits and
 * hyphens; where the hyphens stand isn't checked, and upper case is refused.
 */
const stateSchema = z.lazy(() =>
  z.looseObject({
    learningEnabled: z.boolean(),
    /** Of the learning policy, which a change of it must quote. */
    version: z.int(),
    /** Of what is remembered. */
    memoryVersion: z.int(),
    profile: z.string(),
    dreamingProfile: z.nullish(z.string()),
    offlineEditConflicts: z.optional(z.array(z.string().check(z.regex(/^[0-9a-f-]{36}$/)))),
  }),
);

export type CompanionMemoryState = z.infer<typeof stateSchema>;

export const parseCompanionMemoryState = (response: unknown): CompanionMemoryState =>
  parse(stateSchema, response, RESPONSE_INVALID);

/**
 * Processed and pending are each held against the total, not their sum: with a total of 10, 7
 * processed and 5 pending pass, while 11 processed fail.
 */
const sourceSyncSchema = z.lazy(() =>
  z
    .looseObject({
      version: filled(Infinity),
      memoryVersion: count,
      learningEnabled: z.boolean(),
      phase: z.enum(["scanning", "learning", "blocked", "complete", "disabled"]),
      processedSourceCount: count,
      totalSourceCount: count,
      pendingSourceCount: count,
      learnedFactCount: count,
      failedSourceCount: count,
      unsupportedSourceCount: count,
      errorCode: z.string(),
    })
    .check(
      z.refine(
        ({ processedSourceCount, pendingSourceCount, totalSourceCount }) =>
          Math.max(processedSourceCount, pendingSourceCount) <= totalSourceCount,
      ),
    ),
);

export type MemorySourceSyncState = z.infer<typeof sourceSyncSchema>;

export const parseMemorySourceSyncState = (response: unknown): MemorySourceSyncState =>
  parse(sourceSyncSchema, response, "COMPANION_MEMORY_SYNC_STATE_INVALID");

/**
 * Strict, unlike the other objects here: an extra field in a quote fails the answer instead of
 * passing through.
 */
const evidenceSchema = z.lazy(() =>
  list(
    z.strictObject({
      origin: z.enum(["user_message", "historical_user_message"]),
      quote: filled(180),
      sourceSequence: integer(1),
      sourceSessionId: filled(500),
    }),
  ),
);

export type MemoryEvidenceQuote = z.infer<typeof evidenceSchema>[number];

export const parseMemoryEvidenceQuotes = (response: unknown): MemoryEvidenceQuote[] =>
  parse(evidenceSchema, response, RESPONSE_INVALID);

/**
 * A null folderId becomes undefined, so readers have one form of "no folder" to test for;
 * browseCategory may still be null.
 */
const itemSchema = z.lazy(() =>
  compact(
    z.looseObject({
      id: filled(500),
      category: z.enum(memoryCategories),
      title: filled(500),
      body: z.string(),
      updatedAt: timestamp,
      factCount: count,
      sourceFactIds: list(filled(500)).check(uniqueBy()),
      stale: z.boolean(),
      browseCategory: z.nullish(z.enum(memoryBrowseCategories)),
      folderId: mapped(z.nullish(filled(500)), (id) => id ?? undefined),
    }),
  ),
);

export type MemoryLibraryItem = z.infer<typeof itemSchema>;

export const parseMemoryLibraryItem = (response: unknown): MemoryLibraryItem =>
  parse(itemSchema, response, "COMPANION_MEMORY_LIBRARY_ITEM_INVALID");

/**
 * Items stay unknown here because each may be an object or a JSON string; readItem settles that
 * later.
 */
const pageSchema = z.lazy(() =>
  z.looseObject({
    items: z.array(z.unknown()),
    counts: z.string(),
    total: z.int(),
    page: z.int(),
    version: z.int(),
    memoryVersion: z.optional(z.int()),
    pageSize: z.literal([10, 20, 50, 100]),
    folders: z.optional(z.array(z.looseObject({ id: filled(500), name: filled(200) }))),
  }),
);

const countsSchema = z.lazy(() => z.looseRecord(z.enum(memoryBrowseCategories), count));

export interface MemoryLibraryPage {
  readonly items: readonly MemoryLibraryItem[];
  readonly counts: Readonly<Record<string, number>>;
  readonly total: number;
  readonly page: number;
  readonly pageSize: 10 | 20 | 50 | 100;
  readonly version: number;
  readonly memoryVersion?: number | undefined;
  /** The categories that the user has made. */
  readonly folders?: readonly { readonly id: string; readonly name: string }[] | undefined;
}

const readItem = (item: unknown) =>
  parseMemoryLibraryItem(typeof item === "string" ? JSON.parse(item) : item);

export function parseMemoryLibraryPage(response: unknown): MemoryLibraryPage {
  const page = parse(pageSchema, response, RESPONSE_INVALID);
  const counts: unknown = JSON.parse(page.counts);
  // The text "null" is valid JSON, and spreading null adds nothing, so without the record check it
  // would go on as two zero counts. A page may hold fewer items than its size, but not more.
  if (!isRecord(counts) || page.items.length > page.pageSize) throw new Error(RESPONSE_INVALID);
  // The zeros stand before the spread, so a received count wins: {"project":2} keeps its 2 and
  // gains unclassified 0 before the schema sees it.
  return {
    ...page,
    items: page.items.map(readItem),
    counts: parse(countsSchema, { project: 0, unclassified: 0, ...counts }, RESPONSE_INVALID),
  };
}
