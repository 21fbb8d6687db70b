import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { ControlPlane } from "../module.ts";

/** Whether the file was there when the execution was asked for, or has been given to it. */
export const knewFile = (
  { sql }: ControlPlane,
  attemptId: string,
  { id, createdAt }: Pick<FileRecord, "id" | "createdAt">,
): boolean =>
  !sql.get`SELECT 1 FROM executions WHERE id = ${attemptId} AND record ->> 'createdAt' < ${createdAt}
    AND NOT EXISTS (SELECT 1 FROM execution_inputs WHERE attempt_id = ${attemptId} AND file_id = ${id})`;

/** Of the files that several executions have made, in their order: where a later one has gone on with it, theirs. */
export function latestVersion(
  plane: ControlPlane,
  file: FileRecord,
  files: readonly FileRecord[],
): FileRecord {
  const next = files
    .slice(files.indexOf(file) + 1)
    .find(({ fileName, ownerId }) => fileName === file.fileName && knewFile(plane, ownerId, file));
  return next ? latestVersion(plane, next, files) : file;
}
