/*
 * Collects the folders that hold the attachments of a history's user messages, and deletes such
 * folders. The same test of the path applies to both, so the removal doesn't rely on its caller
 * having filtered.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { HIDDEN_AREA } from "../workbench/files/places.ts";

const AREA = path.join(path.sep, HIDDEN_AREA, "attachments", path.sep);

/**
 * An absolute, normalized path within the area, ending in a UUID: one with `..` in it differs from
 * its resolved form and fails.
 */
const isCopyFolder = (folder: string) =>
  path.resolve(folder) === folder && folder.includes(AREA) && isUuid(path.basename(folder));

/** Where the timeline and the pictures lie that an analysis was given: each in a folder of its own. */
export const analysisCopies = (directory: string, history: readonly StructuredHistoryEntry[]): string[] =>
  history
    .flatMap((entry) => (entry.kind === "user-message" ? (entry.attachments ?? []) : []))
    .map((attachment) => path.dirname(path.resolve(directory, attachment.path ?? "")))
    .filter(isCopyFolder);

export async function removeAnalysisCopies(folders: readonly string[]): Promise<void> {
  for (const folder of folders.filter(isCopyFolder))
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
}
