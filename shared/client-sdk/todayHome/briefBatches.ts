import * as z from "zod/mini";
import { parse, tryParse } from "../validation/parse.ts";
import { boundedString, list, timestamp } from "../validation/schemas.ts";
import { parseJson } from "../validation/values.ts";

export const BRIEF_EDITIONS = ["morning", "evening", "welcome"] as const;
export type TodayBriefEditionKind = (typeof BRIEF_EDITIONS)[number];

export const MAX_BRIEF_BATCH_LENGTH = 300_000;
/** How many editions of one language are kept. */
export const MAX_BRIEF_BATCHES = 30;

/** What every reader relies on. The content belongs to the composer, so all other fields are kept as they are. */
const batchSchema = z.lazy(() =>
  z
    .looseObject({ id: boundedString(80, 1), kind: z.enum(BRIEF_EDITIONS), generatedAt: timestamp })
    .check(z.refine(({ id, kind }) => (kind === "welcome" ? id === kind : id.startsWith(`${kind}:`)))),
);

/** One edition of the daily brief, as it was composed. */
export type TodayBriefBatch = z.infer<typeof batchSchema>;

const readBatch = (batch: unknown) => tryParse(batchSchema, batch) ?? [];

/** The valid batches of a stored list; a damaged one doesn't cost the member the others. */
export function readTodayBriefBatches(text: string): TodayBriefBatch[] {
  const batches = parseJson(text);
  return Array.isArray(batches) ? batches.flatMap(readBatch) : [];
}

const sharedBatches = z.lazy(() => list(boundedString(MAX_BRIEF_BATCH_LENGTH), MAX_BRIEF_BATCHES));

/** The batches that the member's computers share, newest first, each sent as JSON text. */
export const parseSharedTodayBriefBatches = (value: unknown): TodayBriefBatch[] =>
  parse(sharedBatches, value, "TODAY_BRIEF_BATCHES_INVALID").flatMap((text) => readBatch(parseJson(text)));
