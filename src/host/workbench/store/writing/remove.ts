/*
 * Deletes a conversation from the index, then its log and its legacy snapshots. The log is renamed
 * inside the transaction and removed after it. A crash in between leaves a name that
 * clearLeftovers settles: it puts the log back if the index still has the row, and removes it
 * otherwise.
 */
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { flushDirectory, moveFile, unlessMissing } from "../../../files/durable.ts";
import { eraseEarlierPages, transaction, type SessionFolder } from "../folder.ts";
import { deleteProjection } from "../index/projection.ts";
import { rememberDeletion } from "../legacy/claims.ts";
import { removeLegacySnapshots } from "../legacy/snapshots.ts";
import { logPath } from "../log/file.ts";

/** The log goes last, under a name that tells a later start what was under way. */
export function deleteSession(folder: SessionFolder, sessionId: string): void {
  const file = logPath(folder.logs, sessionId);
  const doomed = `${file}.${randomUUID()}.deleted`;
  const commonFolder = rememberDeletion(folder.root, sessionId, folder.report);
  transaction(folder, (onFailure) => {
    deleteProjection(folder, sessionId);
    folder.sql.run`DELETE FROM workbench_sessions WHERE id = ${sessionId}`;
    // Registered before the move, so that a failure in any later step of the transaction gives the
    // log its name back.
    onFailure(() => moveFile(doomed, file));
    unlessMissing(() => moveFile(file, doomed));
    flushDirectory(folder.logs);
  });
  folder.readWindow = undefined;
  rmSync(doomed, { force: true });
  removeLegacySnapshots(folder.root, sessionId);
  if (commonFolder !== undefined) removeLegacySnapshots(commonFolder, sessionId);
  eraseEarlierPages(folder, "main");
}
