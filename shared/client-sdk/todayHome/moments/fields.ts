/*
 * Holds the error codes, field schemas and page shape that the readers of moments build on. The
 * text rules refuse a wrong value instead of repairing it. Null is turned into undefined before
 * the inner schema runs, so that schema doesn't have to know about null.
 */
import { isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import type { Schema } from "../../validation/parse.ts";
import { filled, integer, matching } from "../../validation/schemas.ts";
import { isPlainText, isUuidV7 } from "../../validation/values.ts";

/** The field rules that all records of moments share. */

export const INVALID_RESPONSE = "TODAY_MOMENTS_RESPONSE_INVALID";
export const INVALID_REQUEST = "TODAY_MOMENTS_REQUEST_INVALID";

export const MOMENT_PAGE_SIZES = [10, 20, 50, 100] as const;

export const momentId = /* @__PURE__ */ matching(isUuidV7);
export const supportedLocale = /* @__PURE__ */ matching((value): value is Locale => isSupportedLocale(value));

/** Unchanged; not blank, and without control characters except tabs and line breaks. */
export const momentText = (max: number): Schema<string> => filled(max).check(z.refine(isPlainText));

/**
 * Both kinds of slash are refused, so the name can't contain a path.
 */
export const pictureName = (max: number): Schema<string> =>
  filled(max).check(z.refine((name) => isPlainText(name) && !/[/\\]/.test(name)));

/** `null` counts as absent. */
export const nullAsAbsent = <Value>(schema: Schema<Value>) =>
  z.optional(
    z.pipe(
      z.transform((value: unknown): unknown => value ?? undefined),
      z.optional(schema),
    ),
  );

/**
 * Returns new fields at each call, to be spread into a query's schema. A query that names neither
 * gets page 1 with 20 items.
 */
export const pageFields = () => ({
  page: z._default(integer(1, 1_000_000), 1),
  pageSize: z._default(z.literal(MOMENT_PAGE_SIZES), 20),
});

export interface MomentsPage<Item> {
  readonly items: readonly Item[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}
