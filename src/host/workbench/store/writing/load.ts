/*
 * Loads a conversation by replaying its log, not by reading the index. The index is first brought
 * into step with the log in a transaction, then the commits are applied in order to one history
 * list, and the result is parsed as a whole. A replay that succeeds marks the log as verified, and
 * one that fails takes the mark away.
 */
import { existsSync } from "node:fs";
import { parseStoredWorkbenchSession } from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { hasCode } from "../../../files/durable.ts";
import { reportFailure, transaction, type SessionFolder } from "../folder.ts";
import { indexRow } from "../index/summaries.ts";
import { isDiskFull } from "../indexFailures.ts";
import { logPath } from "../log/file.ts";
import { LOG_CORRUPT, type SessionLogCommit } from "../log/format.ts";
import { applyChanges, readCommits } from "../log/replay.ts";
import { settleSession } from "./settle.ts";
import { logVersion } from "./verifiedLogs.ts";

export interface LoadedSession {
  readonly revision: number;
  /** With an empty history: the long list travels by itself. */
  readonly session: StoredWorkbenchSession;
  readonly history: StoredWorkbenchSession["history"];
}

/** The conversation replayed from the start of its log. */
export function readLog(folder: SessionFolder, sessionId: string): LoadedSession {
  const { logs, report, verifiedLogs } = folder;
  const history: StructuredHistoryEntry[] = [];
  let outputs: SessionLogCommit["outputs"];
  let last: SessionLogCommit | undefined;
  try {
    // Taken before the replay, so that a log that changes during the reading isn't marked as
    // verified in its later state.
    const version = logVersion(folder, sessionId);
    for (const { commit } of readCommits(logPath(logs, sessionId), sessionId)) {
      applyChanges(history, commit, ({ entry }) => entry);
      // Commits that leave the outputs alone carry none, so the last ones given stay in force;
      // null clears them.
      if (commit.outputsChanged) outputs = commit.outputs;
      last = commit;
    }
    // A log without a single commit counts as corrupt too: the throw lands in the catch below and
    // is reported there.
    if (!last) throw new Error(LOG_CORRUPT);
    const record = { ...last.metadata, history, ...(outputs ? { outputs } : {}) };
    const session = parseStoredWorkbenchSession(record);
    verifiedLogs.set(sessionId, version);
    return { revision: last.revision, session: { ...session, history: [] }, history: session.history };
  } catch (failure) {
    verifiedLogs.delete(sessionId);
    // A missing log isn't a corrupt one, so this failure goes on as it is and unreported.
    if (hasCode(failure, "ENOENT")) throw failure;
    reportFailure(report, LOG_CORRUPT, sessionId, failure);
    throw new Error(LOG_CORRUPT, { cause: failure });
  }
}

/** Fails when the index knows a conversation whose log is gone. */
export function loadSession(folder: SessionFolder, sessionId: string): LoadedSession | null {
  try {
    transaction(folder, () => settleSession(folder, sessionId), "NORMAL");
  } catch (failure) {
    // A full disk keeps the index from being settled, but the log can still be read.
    if (!isDiskFull(failure)) throw failure;
  }
  const isKnown = existsSync(logPath(folder.logs, sessionId)) || indexRow(folder, sessionId);
  return isKnown ? readLog(folder, sessionId) : null;
}
