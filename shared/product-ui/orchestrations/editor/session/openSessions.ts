import type { GraphSession } from "./session.ts";

export interface OpenSession {
  readonly session: Promise<GraphSession>;
  /** Pages that show it. */
  users: number;
}

/** Those on screen, and those that are still sending. A light module: every workspace ends them when it is left. */
export const openSessions = new Map<string, OpenSession>();

/** Those of hidden pages: whoever shows their orchestration next goes on with them. */
export const restingSessions = new Map<string, WeakRef<GraphSession>>();

/** Edits go out only for the account that has made them, and while their workspace is the current one. */
export function endSessions(): void {
  for (const { session } of openSessions.values())
    void session.then(({ queue }) => queue.pause()).catch(() => undefined);
  openSessions.clear();
  restingSessions.clear();
}
