import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { AttachmentVersion } from "@corvane/client-sdk/workItems/attachments.ts";
import { OUTPUT_OWNER } from "../../executions/services.ts";
import { deleteFile, findFile, updateFile } from "../../files/fileStore.ts";
import { isFileInUse, type FileReferences } from "../../files/owners.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { listItemFiles } from "../collaboration/commentStore.ts";
import { COMMENT_FILE_OWNER, WORK_ITEM_FILE_OWNER, type WorkItem } from "../services.ts";
import { visibleItems } from "../store.ts";

/** A replaced file goes to the owner that the item doesn't list, and stays readable as a version. */

export const versionsTable = `
  CREATE TABLE work_file_versions (
    file_id TEXT PRIMARY KEY REFERENCES files ON DELETE CASCADE,
    current_id TEXT NOT NULL,
    work_item_id TEXT NOT NULL
  ) STRICT;
  CREATE INDEX work_file_versions_of_file ON work_file_versions (current_id)`;

const earlierVersions = (plane: ControlPlane, { id }: FileRecord): FileRecord[] =>
  plane.sql.all`SELECT file_id FROM work_file_versions WHERE current_id = ${id}`.flatMap(
    (row) => findFile(plane, row["file_id"] as string) ?? [],
  );

export const versionReferences = (plane: ControlPlane): FileReferences => ({
  isInUse: ({ id }) => plane.sql.get`SELECT 1 FROM work_file_versions WHERE file_id = ${id}` !== undefined,
  canRead: (caller, { id }) =>
    visibleItems(
      plane,
      caller,
      fragment`id IN (SELECT work_item_id FROM work_file_versions WHERE file_id = ${id})`,
    ).length > 0,
});

export function replaceFile(
  plane: ControlPlane,
  item: WorkItem,
  file: FileRecord,
  replacement: FileRecord,
): void {
  if (
    file.ownerType !== WORK_ITEM_FILE_OWNER ||
    replacement.id === file.id ||
    versionReferences(plane).isInUse(replacement)
  ) {
    throw new ApiError(422, "FILE_REPLACEMENT_INVALID");
  }
  updateFile(plane, file, { owner: { type: COMMENT_FILE_OWNER, id: item.id } });
  updateFile(plane, replacement, { owner: { type: WORK_ITEM_FILE_OWNER, id: item.id } });
  plane.sql.run`UPDATE work_file_versions SET current_id = ${replacement.id} WHERE current_id = ${file.id}`;
  plane.sql.run`INSERT INTO work_file_versions VALUES (${file.id}, ${replacement.id}, ${item.id})`;
}

/** Those that a comment or a running execution refers to stay. */
export function deleteEarlierVersions(plane: ControlPlane, file: FileRecord): void {
  const versions = earlierVersions(plane, file);
  plane.sql.run`DELETE FROM work_file_versions WHERE current_id = ${file.id}`;
  for (const version of versions) if (!isFileInUse(plane, version)) deleteFile(plane, version);
}

/** What the file has replaced, and what agents have delivered under its name. */
export function listVersions(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  file: FileRecord,
): AttachmentVersion[] {
  const isResult = ({ ownerType }: FileRecord) => ownerType === OUTPUT_OWNER;
  const related = listItemFiles(plane, caller, item).filter(
    (each) => each.id === file.id || (each.fileName === file.fileName && (isResult(each) || isResult(file))),
  );
  const all = related.flatMap((each) => [...earlierVersions(plane, each), each]);
  return [...new Map(all.map((each) => [each.id, each])).values()]
    .toSorted((one, other) => one.createdAt.localeCompare(other.createdAt))
    .map((each, index) => ({
      version: index + 1,
      fileId: each.id,
      fileName: each.fileName,
      length: each.length,
      createdAt: each.createdAt,
      attemptId: isResult(each) ? each.ownerId : undefined,
    }));
}
