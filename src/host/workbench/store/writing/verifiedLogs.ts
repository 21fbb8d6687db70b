import { statSync } from "node:fs";
import { reportFailure, type SessionFolder } from "../folder.ts";
import { logPath } from "../log/file.ts";
import { LOG_CORRUPT } from "../log/format.ts";
import { readCommits } from "../log/replay.ts";

export function logVersion({ logs }: SessionFolder, sessionId: string): string {
  const { ino, size, mtimeNs, ctimeNs } = statSync(logPath(logs, sessionId), { bigint: true });
  return `${ino} ${size} ${mtimeNs} ${ctimeNs}`;
}

/**
 * A commit behind a damaged line could never be read back. The log is read once, and again only after
 * somebody else has touched it.
 */
export function assertReadableLog(folder: SessionFolder, sessionId: string): void {
  const version = logVersion(folder, sessionId);
  if (folder.verifiedLogs.get(sessionId) === version) return;
  try {
    const commits = readCommits(logPath(folder.logs, sessionId), sessionId);
    while (!commits.next().done);
  } catch (failure) {
    reportFailure(folder.report, LOG_CORRUPT, sessionId, failure);
    throw new Error(LOG_CORRUPT, { cause: failure });
  }
  folder.verifiedLogs.set(sessionId, version);
}
