/*
 * Removes what a stored companion keeps for one workspace and returns a new record, leaving the
 * given one unchanged. Sessions are found by workspace first, and the entries kept for their
 * messages are then found by those sessions.
 */
import type { StoredDigitalCompanion } from "./record.ts";

const withoutKeys = <Value>(
  entries: Readonly<Record<string, Value>>,
  isLeftOut: (key: string) => boolean,
): Readonly<Record<string, Value>> =>
  Object.fromEntries(Object.entries(entries).filter(([key]) => !isLeftOut(key)));

/** What is left of a companion when one of its workspaces has been deleted. */
export function withoutWorkspace(
  record: StoredDigitalCompanion,
  workspaceId: string,
): StoredDigitalCompanion {
  // Keys are the workspace id alone or begin with it: "w1" and "w1:x" both belong to "w1", but
  // "w10" doesn't.
  const isOfWorkspace = (key: string) => key.split(":")[0] === workspaceId;
  // `factCursor` and the receipts are taken out of `rest`, so they are really absent unless they
  // are put back below.
  const { sessions, homeSessions, todoSessions, factCursor, memoryImportReceipts, ...rest } = record;
  // Collected from the unfiltered maps, since the message maps below are keyed by session and
  // don't name the workspace.
  const ended = new Set(
    [sessions, homeSessions, todoSessions].flatMap((each) =>
      Object.entries(each).flatMap(([key, sessionId]) => (isOfWorkspace(key) ? [sessionId] : [])),
    ),
  );
  const isOfEnded = (key: string) => ended.has(key.split(":")[0] ?? "");
  // Memories of account scope stay, even when they carry the deleted workspace's id. Spreading a
  // false or undefined value adds no key.
  return {
    ...rest,
    memories: record.memories.filter(
      (memory) => memory.scope === "account" || memory.workspaceId !== workspaceId,
    ),
    ...(factCursor && factCursor.workspaceId !== workspaceId && { factCursor }),
    ...(memoryImportReceipts && {
      memoryImportReceipts: memoryImportReceipts.filter((receipt) => receipt.workspaceId !== workspaceId),
    }),
    sessions: withoutKeys(sessions, isOfWorkspace),
    homeSessions: withoutKeys(homeSessions, isOfWorkspace),
    todoSessions: withoutKeys(todoSessions, isOfWorkspace),
    messageReferences: withoutKeys(record.messageReferences, isOfEnded),
    messageReferenceGroups: withoutKeys(record.messageReferenceGroups, isOfEnded),
    momentWorkLogins: withoutKeys(record.momentWorkLogins, isOfEnded),
    messagePageActions: withoutKeys(record.messagePageActions, isOfEnded),
  };
}
