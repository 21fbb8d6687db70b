/**
 * Older releases kept a conversation as one file, named after it, and beside it what they could not put
 * into its place: whole records that were still pending, and temporary files.
 */

/** A younger temporary file may still be written, by a release of that time that runs beside this one. */
export const WORKBENCH_SESSION_TEMPORARY_STALE_MS = 24 * 60 * 60 * 1000;

const PENDING = /^(?<name>.+)\.json\.\d+\.[0-9a-f-]{36}\.pending\.json$/i;
const TEMPORARY = /^.+\.json\.[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}\.tmp$/i;
const SUFFIX = /\.json$/i;

export const legacySnapshotName = (sessionId: string): string => `${encodeURIComponent(sessionId)}.json`;

export const isWorkbenchSessionTemporaryFile = (name: string): boolean => TEMPORARY.test(name);

export const isLegacySnapshotFilename = (name: string): boolean =>
  SUFFIX.test(name) && (!/\.pending\.json/i.test(name) || PENDING.test(name));

/** Nothing for a name that no conversation can have. */
export function legacySessionIdFromFilename(name: string): string | undefined {
  try {
    return decodeURIComponent(PENDING.exec(name)?.groups?.name ?? name.replace(SUFFIX, ""));
  } catch {
    return undefined;
  }
}
