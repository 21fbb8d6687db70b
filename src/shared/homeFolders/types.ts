import { isOneOf } from "@corvane/client-sdk/validation/values.ts";

/** The user's own folders; "other" is any further one that they let in. */
export const HOME_FOLDER_KINDS = ["desktop", "documents", "downloads", "other"] as const;

export type HomeFolderKind = (typeof HOME_FOLDER_KINDS)[number];

export const isHomeFolderKind = (value: unknown): value is HomeFolderKind =>
  isOneOf(value, HOME_FOLDER_KINDS);
