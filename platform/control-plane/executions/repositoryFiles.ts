import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import {
  DEVELOPMENT_PACKAGE_NAME,
  DEVELOPMENT_PATCH_NAME,
  REPOSITORY_FOLDER,
} from "@corvane/client-sdk/quickCreate/development.ts";
import type { ControlPlane } from "../module.ts";
import { inOrder, isRepository, versionsOf } from "./latestFiles.ts";
import { OUTPUT_OWNER } from "./services.ts";

const isPatch = ({ fileName }: FileRecord): boolean => fileName === DEVELOPMENT_PATCH_NAME;

/** Subtasks, or other tasks that a conversation is about, have repositories of their own. */
const hasWorkedIn = ({ sql }: ControlPlane, repository: FileRecord, attemptId: string): boolean =>
  sql.get`SELECT 1 FROM files WHERE owner_type = ${OUTPUT_OWNER} AND owner_id = ${attemptId}
    AND file_name = ${DEVELOPMENT_PATCH_NAME} AND NOT EXISTS (
      SELECT 1 FROM execution_inputs JOIN files AS given ON given.id = file_id WHERE attempt_id = ${attemptId}
      AND given.file_name = ${DEVELOPMENT_PACKAGE_NAME} AND given.owner_id <> ${repository.ownerId})` !==
  undefined;

/**
 * Sets the repository apart from all other files: as it was attached last, and then what was made of it since, the oldest
 * first. Whoever attaches it anew has taken over, corrected or thrown away what agents had changed there until then, so that
 * is left out. A session that goes on keeps what it began with, before what has come since.
 */
export function splitByRepository(
  plane: ControlPlane,
  files: readonly FileRecord[],
  placeOf: (file: FileRecord) => string | undefined,
  goesOn: boolean,
): { readonly others: readonly FileRecord[]; readonly ofRepository: readonly FileRecord[] } {
  const attached = inOrder(files.filter(isRepository));
  const repository = goesOn ? attached[0] : attached.at(-1);
  if (!repository) return { others: files, ofRepository: [] };
  const isMadeThere = (file: FileRecord) =>
    (isPatch(file) || placeOf(file)?.startsWith(`${REPOSITORY_FOLDER}/`) === true) &&
    hasWorkedIn(plane, repository, file.ownerId);
  const isOfRepository = (file: FileRecord) => isRepository(file) || isMadeThere(file);
  // People may have corrected an agent's patch.
  const since = inOrder(files).filter(
    (file) =>
      file !== repository &&
      file.createdAt >= repository.createdAt &&
      (isPatch(file) || isOfRepository(file)),
  );
  // A patch holds those that its agent has begun with, and wouldn't fit behind them.
  const current = goesOn ? since : versionsOf(plane, since).flatMap((versions) => versions.at(-1) ?? []);
  return {
    others: files.filter((file) => !since.includes(file) && !isOfRepository(file)),
    ofRepository: [repository, ...current],
  };
}
