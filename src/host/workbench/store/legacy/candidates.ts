import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";

/**
 * What distinguishes the files of a store with one file per conversation, and which of several
 * copies of a conversation is the newest.
 */

/** Before each further try to read a file that another program has open. */
export const WORKBENCH_SESSION_READ_RETRY_DELAYS_MS = [50, 100, 200] as const;
/** Before each further try to replace one, which only Windows refuses. */
export const WINDOWS_WORKBENCH_SESSION_RENAME_RETRY_DELAYS_MS = [
  50, 100, 200, 400, 800, 1000, 1000, 1000,
] as const;

const PENDING =
  /^.+\.json\.\d+\.[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}\.pending\.json$/i;

/** Whether the file holds a record that could not be put into its place. */
export const isWorkbenchPendingSessionSnapshot = (name: string): boolean => PENDING.test(name);

export const isCanonicalWorkbenchSessionFilename = (name: string): boolean =>
  /\.json$/i.test(name) && !isWorkbenchPendingSessionSnapshot(name);

export interface SessionCandidate {
  readonly session: Pick<StoredWorkbenchSession, "updatedAt" | "history">;
  /** Of the file, in milliseconds since the epoch. */
  readonly modifiedAt: number;
}

/** Positive when the left one is newer. */
export const compareWorkbenchSessionCandidates = (left: SessionCandidate, right: SessionCandidate): number =>
  left.session.updatedAt - right.session.updatedAt ||
  left.modifiedAt - right.modifiedAt ||
  left.session.history.length - right.session.history.length;

/** The newest of them; of equals the first. */
export function latestWorkbenchSession<Candidate extends SessionCandidate>(
  candidates: readonly (Candidate | undefined)[],
): Candidate | undefined {
  return candidates.reduce(
    (latest, candidate) =>
      latest && (!candidate || compareWorkbenchSessionCandidates(candidate, latest) <= 0)
        ? latest
        : candidate,
    undefined,
  );
}
