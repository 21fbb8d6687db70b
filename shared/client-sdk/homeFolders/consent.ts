import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { count, list, uniqueBy } from "../validation/schemas.ts";
import { isOneOf } from "../validation/values.ts";

/** The user's own folders; "other" stands for those that the workbench may already use. */
export const HOME_FOLDER_KINDS = ["desktop", "documents", "downloads", "other"] as const;

export type HomeFolderKind = (typeof HOME_FOLDER_KINDS)[number];
export type FixedFolderKind = Exclude<HomeFolderKind, "other">;

export const isHomeFolderKind = (value: unknown): value is HomeFolderKind =>
  isOneOf(value, HOME_FOLDER_KINDS);

/**
 * Fields that this release doesn't know are kept. With a version, a write fails if the consent has changed
 * since: an old page must not bring back what the member has withdrawn on another desktop.
 */
export const folderConsentSchema = z.lazy(() =>
  z.looseObject({
    state: z.enum(["pending", "configured"]),
    kinds: list(z.enum(HOME_FOLDER_KINDS), HOME_FOLDER_KINDS.length).check(uniqueBy()),
    version: z.optional(count),
  }),
);

/** Which kinds of local folders the member lets the home page list, on all their computers. */
export type TodayFolderConsent = z.infer<typeof folderConsentSchema>;

export const parseTodayFolderConsent = (value: unknown): TodayFolderConsent =>
  parse(folderConsentSchema, value, "TODAY_FOLDER_CONSENT_INVALID");
