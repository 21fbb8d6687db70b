import { useEffect, useState } from "react";
import type { NoteSession } from "./noteSession.ts";
import type { NoteSessions } from "./useNoteSessions.ts";

/** Placeholders show only then, too. */
const NOTICEABLE_MS = 120;

/**
 * The note in view: while the next one is being read, the one before it stays. An empty pane between the two
 * would flicker, and have the page laid out twice.
 */
export function useShownSession(
  session: NoteSession | undefined,
  isReading: boolean,
  find: NoteSessions["find"],
): NoteSession | undefined {
  const [last, setLast] = useState(session);
  if (session && session !== last) setLast(session);
  useEffect(() => {
    if (session) return undefined;
    const timer = setTimeout(() => setLast(undefined), isReading ? NOTICEABLE_MS : 0);
    return () => clearTimeout(timer);
  }, [session, isReading]);
  if (session || !last || !isReading) return session;
  const { repositoryId, path } = last.document;
  // Its tab may have been closed, or its file deleted.
  return find(repositoryId, path) === last ? last : undefined;
}
