import { readLines } from "./file.ts";
import {
  decodeEnvelope,
  LOG_CORRUPT,
  parseCommit,
  parseHeader,
  type HistoryChange,
  type SessionLogCommit,
  type SessionLogHeader,
} from "./format.ts";

export interface LoggedCommit {
  readonly commit: SessionLogCommit;
  /** The commit's line, and where it begins in the log. */
  readonly line: Buffer;
  readonly offset: number;
}

/** From where a log is read on: behind a commit of this revision, of the conversation so named. */
export interface LogPosition {
  readonly offset: number;
  readonly revision: number;
  readonly session: Pick<SessionLogHeader, "id" | "workspaceId" | "createdAt">;
}

/** A log's commits in their order. One that is out of place fails, as does a log without any. */
export function* readCommits(file: string, sessionId: string, from?: LogPosition): Generator<LoggedCommit> {
  let session = from?.session;
  let revision = from?.revision ?? 0;
  for (const { bytes, offset } of readLines(file, from?.offset)) {
    const payload = decodeEnvelope(bytes);
    if (!session) {
      session = parseHeader(payload, sessionId);
      continue;
    }
    const commit = parseCommit(payload, revision + 1);
    const { id, workspaceId, createdAt } = commit.metadata;
    if (id !== session.id || workspaceId !== session.workspaceId || createdAt !== session.createdAt) {
      throw new Error(LOG_CORRUPT);
    }
    revision += 1;
    yield { commit, line: bytes, offset };
  }
  if (revision === 0) throw new Error(LOG_CORRUPT);
}

/**
 * Puts a commit's changes into the history, of which a reader may keep whatever it likes of an entry.
 * Afterwards every place up to the commit's length must be taken.
 */
export function applyChanges<Kept>(
  history: Kept[],
  { historyLength, historyChanges }: SessionLogCommit,
  keep: (change: HistoryChange) => Kept,
): void {
  const before = Math.min(history.length, historyLength);
  history.length = before;
  let added = 0;
  for (const change of historyChanges) {
    const { index } = change;
    if (!Number.isInteger(index) || index < 0 || index >= historyLength) throw new Error(LOG_CORRUPT);
    if (index >= before && !(index in history)) added += 1;
    history[index] = keep(change);
  }
  if (before + added !== historyLength) throw new Error(LOG_CORRUPT);
}
