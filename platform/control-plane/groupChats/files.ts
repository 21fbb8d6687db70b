/*
 * Ties files to the rooms they were sent to: it checks files before they are sent, and tells the
 * file store which are in use and who may read them.
 */
import { requireReadableFile } from "../files/fileStore.ts";
import type { FileReferences } from "../files/owners.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { openRoom } from "./access.ts";

export function requireFiles(plane: ControlPlane, caller: WorkspaceCaller, fileIds: readonly string[]): void {
  for (const id of fileIds) requireReadableFile(plane, caller, id);
}

/** Whoever may read a room may read its files, for as long as the message stands. */
export const chatFileReferences = (plane: ControlPlane): FileReferences => {
  // A file can hang on several messages of one room, and DISTINCT has that room checked once.
  const roomIdsWith = (fileId: string) =>
    plane.sql.all`SELECT DISTINCT room_id FROM chat_files WHERE file_id = ${fileId}`.map(
      (row) => row["room_id"] as string,
    );
  return {
    isInUse: ({ id }) => roomIdsWith(id).length > 0,
    // One open room is enough, even if others with the same file are closed to the caller.
    canRead: (caller, { id }) =>
      roomIdsWith(id).some((roomId) => openRoom(plane, caller, roomId) !== undefined),
  };
};
