import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { findFile } from "../files/fileStore.ts";
import type { ControlPlane } from "../module.ts";
import { MAX_INPUT_FILES, OUTPUT_OWNER } from "./services.ts";

const MAX_EARLIER_BYTES = 64 * 1024 * 1024;

/** Asked what it has changed, an agent would take its own version for the one that it was given. */
export const ONLY_LATEST_VERSIONS =
  "(You have only the latest version of each file, with all that was changed here. Where an answer depends on an earlier one, as when you are asked what has changed, look for it among the files of other names. If it isn't there, say that you don't have it, and ask for it to be attached under another name.)";

/** Asked what "this" says, an agent would take any of its files for the one that came with the question. */
export function sentNowNote(
  plane: ControlPlane,
  inputFileIds: readonly string[],
  sentIds: readonly string[],
): string[] {
  const given = [...new Set(inputFileIds)].flatMap((id) => findFile(plane, id) ?? []);
  const sent = given.filter(({ id }) => sentIds.includes(id));
  if (sent.length === 0 || sent.length === given.length) return [];
  // Pasted pictures all have one name.
  const names = sent.map((file) => {
    const namesakes = given.filter(({ fileName }) => fileName === file.fileName);
    const place = `number ${namesakes.indexOf(file) + 1} of ${namesakes.length} with that name`;
    return namesakes.length > 1 ? `${file.fileName} (${place})` : file.fileName;
  });
  return [`Of the attached files, only these came with this request: ${JSON.stringify(names)}`];
}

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

/** Of files, the latest first, those that somebody is given without having asked for each. */
export function filesWithRoom<File extends Pick<FileRecord, "length">>(files: readonly File[]): File[] {
  let spare = MAX_EARLIER_BYTES;
  return files.filter(({ length }) => length <= spare && (spare -= length) >= 0).slice(0, MAX_INPUT_FILES);
}

/**
 * Of a conversation's files, the latest first, those that whoever answers next is given, so that they can go on with what
 * was made. Under a known name an agent has delivered that file's new version, unless the member has sent several of that
 * name, as pasted pictures are.
 */
export function filesToGoOnWith(
  plane: ControlPlane,
  files: readonly FileRecord[],
): {
  readonly all: readonly FileRecord[];
  readonly fitting: readonly FileRecord[];
  readonly versionsNote: readonly string[];
} {
  const isMade = ({ ownerType }: FileRecord) => ownerType === OUTPUT_OWNER;
  const isReplaced = (file: FileRecord, index: number) => {
    const namesakes = files.filter(({ fileName }) => fileName === file.fileName);
    const later = namesakes.filter((each) => files.indexOf(each) < index);
    return isMade(file)
      ? later.length > 0
      : later.some((each) => isMade(each) && knewFile(plane, each.ownerId, file)) &&
          namesakes.filter((each) => !isMade(each)).length === 1;
  };
  const all = files.filter((file, index) => !isReplaced(file, index));
  return {
    all,
    fitting: filesWithRoom(all).toReversed(),
    versionsNote: all.length < files.length ? [ONLY_LATEST_VERSIONS] : [],
  };
}
