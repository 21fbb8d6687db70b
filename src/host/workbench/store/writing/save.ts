/*
 * Saves a conversation by adding one commit to its log and showing that commit in the index.
 * Everything runs in one transaction: settleSession first brings the index in step with the log,
 * then the revision, the owner and the log are checked, and only then is anything appended. Steps
 * that touch files register an undo, because the database cannot roll those back. The log is
 * written before the index, which can be made again from it.
 */
import { fdatasyncSync, fstatSync, fsyncSync, ftruncateSync, rmSync } from "node:fs";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { parseStoredWorkbenchSession } from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import {
  createFile,
  flushDirectory,
  moveFile,
  temporaryName,
  withFile,
  writeWhole,
} from "../../../files/durable.ts";
import { transaction, type SessionFolder } from "../folder.ts";
import { applyProjectionCommit, deleteProjection } from "../index/projection.ts";
import { indexRow, indexTime, readIndexRow, upsertIndex } from "../index/summaries.ts";
import { logPath } from "../log/file.ts";
import { encodeEnvelope, STORE_VERSION, type SessionLogCommit } from "../log/format.ts";
import { keepClarifications } from "./clarifications.ts";
import { createCommit } from "./commits.ts";
import { settleSession } from "./settle.ts";
import type { SessionUpdate } from "./updates.ts";
import { assertReadableLog, logVersion } from "./verifiedLogs.ts";

const SCOPE_VIOLATION = "WORKBENCH_STORE_SCOPE_VIOLATION";

type OnFailure = (undo: () => void) => void;

/**
 * When neither side has an owner, the workspace alone decides.
 */
const isSameScope = (one: StoredWorkbenchSession, other: StoredWorkbenchSession) =>
  one.workspaceId === other.workspaceId &&
  (one.ownerScope || other.ownerScope ? sameWorkbenchOwner(one.ownerScope, other.ownerScope) : true);

/**
 * A usual time such as 1700000000000 returns the same entry; 0.5 or 2 ** 60 gives a copy whose
 * time has gone through indexTime.
 */
function inWholeMilliseconds<Timed extends { readonly at: number }>(entry: Timed): Timed {
  return Number.isSafeInteger(entry.at) ? entry : { ...entry, at: indexTime(entry.at) };
}

/**
 * Returns where the new line begins, which is the file's old size. The undo is registered before
 * the write, so that half a line is cut off as well: with 1000 bytes before and 50 of 200 written,
 * the file goes back to 1000. It opens the file itself, since a later step may fail after this
 * function has returned.
 */
function appendToLog(file: string, line: Buffer, onFailure: OnFailure): number {
  return withFile(file, "a", (descriptor) => {
    const { size } = fstatSync(descriptor);
    onFailure(() =>
      withFile(file, "r+", (log) => {
        ftruncateSync(log, size);
        fsyncSync(log);
      }),
    );
    writeWhole(descriptor, line);
    fdatasyncSync(descriptor);
    return size;
  });
}

/**
 * Header and first commit are written under a temporary name, so the log never appears with only a
 * part of them. The undo that removes the log itself comes after the move: if the move fails, a
 * file that already has that name is not touched.
 */
function createLog(file: string, header: Buffer, line: Buffer, onFailure: OnFailure): void {
  const temporary = temporaryName(file);
  createFile(temporary, header, line);
  onFailure(() => rmSync(temporary, { force: true }));
  moveFile(temporary, file);
  onFailure(() => rmSync(file, { force: true }));
}

/** Writes the commit to the log, for good, and shows it in the index. */
function appendCommit(folder: SessionFolder, commit: SessionLogCommit, onFailure: OnFailure): void {
  const { id, workspaceId, createdAt } = commit.metadata;
  const file = logPath(folder.logs, id);
  const line = encodeEnvelope(commit);
  let offset: number;
  if (commit.revision === 1) {
    const header = encodeEnvelope({ type: "session", version: STORE_VERSION, id, workspaceId, createdAt });
    createLog(file, header, line, onFailure);
    flushDirectory(folder.logs);
    // The first commit stands right behind the header: after a header of 120 bytes it begins at
    // 120.
    offset = header.length;
  } else offset = appendToLog(file, line, onFailure);
  upsertIndex(folder, commit.metadata, commit.revision);
  // The index gets the line without its last byte, the line end, and the offset by which it points
  // into the log.
  applyProjectionCommit(folder, id, commit, line.subarray(0, -1), offset);
}

/** Without its log, what the index still points to is gone; it only identifies the conversation's owner. */
function forgetLost(folder: SessionFolder, sessionId: string): StoredWorkbenchSession | undefined {
  const row = indexRow(folder, sessionId);
  if (row) deleteProjection(folder, sessionId);
  return row && readIndexRow(row);
}

/** The new revision; nothing when the store needs the whole record, for the rest is not as it was. */
export function saveSession(folder: SessionFolder, update: SessionUpdate): number | undefined {
  const { changes, since } = update;
  const parsed = parseStoredWorkbenchSession({
    ...update.session,
    history: changes.map(({ entry }) => entry),
  });
  const { history, outputs, ...metadata } = parsed;
  const { id } = metadata;
  const save = (onFailure: OnFailure) => {
    const stored = settleSession(folder, id);
    // An update made on revision 4 does not fit a log that is at 5, nor one that is gone. Nothing
    // has been written for it at this point.
    if (since !== undefined && since !== stored?.state.revision) return undefined;
    const previous = stored?.summary ?? forgetLost(folder, id);
    if (previous && !isSameScope(previous, parsed)) throw new Error(SCOPE_VIOLATION);
    // settleSession may have compared no more than the size, which damage in place does not
    // change. A commit behind an unreadable line could not be replayed.
    if (stored) assertReadableLog(folder, id);
    // Parsing took the entries without their places, so each gets its index back by its position
    // among the changes.
    const entries = history.map((entry, at) => ({
      index: changes[at]?.index ?? at,
      entry: inWholeMilliseconds(entry),
    }));
    // Outputs are null when the update has them but they are empty, and undefined when it says
    // nothing of them.
    const commit = createCommit(
      folder,
      {
        ...metadata,
        // The log's first line has it, and every further one must agree.
        createdAt: stored?.summary.createdAt ?? indexTime(metadata.createdAt),
        updatedAt: indexTime(metadata.updatedAt),
      },
      {
        ...update,
        changes: keepClarifications(folder, id, entries),
        outputs: update.hasOutputs ? (outputs ?? null) : undefined,
      },
      stored?.state,
    );
    appendCommit(folder, commit, onFailure);
    // Taken after the append, which has just changed the file.
    folder.verifiedLogs.set(id, logVersion(folder, id));
    return commit.revision;
  };
  // If a crash costs the index this commit, the line is already in the log, and the next
  // settleSession catches up from there.
  return transaction(folder, save, "NORMAL");
}
