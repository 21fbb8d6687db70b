/*
 * Reads daily entries back from stored JSON, checking them one by one so that a bad entry doesn't
 * cost the others.
 */
import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { tryParse } from "../validation/parse.ts";
import { line, list, multiline } from "../validation/schemas.ts";
import { isDateString, parseJson } from "../validation/values.ts";

const MAX_STORED_LENGTH = 240_000;
const MAX_ENTRIES = 60;

const dailyEntry = z.lazy(() =>
  z.object({
    localDate: z.iso.date(),
    generatedAt: line(40).check(z.refine(isDateString)),
    locale: z.enum(supportedLocales),
    title: line(120),
    body: multiline(2400, 1),
    sourceIds: list(line(100), Infinity, 1),
  }),
);

export type GeneratedDailyEntry = z.infer<typeof dailyEntry>;

/**
 * Missing or overlong text gives an empty list, as does JSON that isn't an array. The limit
 * applies before the check: with 70 entries and 2 bad ones among the first 60, 58 come back.
 */
export function parseGeneratedDailyEntries(stored: string | null | undefined): GeneratedDailyEntry[] {
  const entries = stored && stored.length <= MAX_STORED_LENGTH ? parseJson(stored) : undefined;
  return Array.isArray(entries)
    ? entries.slice(0, MAX_ENTRIES).flatMap((entry) => tryParse(dailyEntry, entry) ?? [])
    : [];
}
