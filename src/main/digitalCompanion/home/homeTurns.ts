import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { HomePorts } from "./homePorts.ts";

interface RunningTurn {
  readonly workspaceId: string;
  readonly token: string;
  readonly prompt: string;
}

/**
 * Which of the home page's tools belong to which conversation. A turn keeps its tools while it runs: a message that
 * is steered into it goes on with them, and one that waits brings its own along.
 */
export function createHomeTurns(home: HomePorts) {
  const running = new Map<string, RunningTurn>();
  const queued = new Map<string, Set<string>>();

  const clear = (workspaceId: string, token: string) => home.tools?.clearTurn(workspaceId, token);

  return {
    clear,
    isAnyRunning: () => running.size > 0,
    runningSessions: (workspaceId: string) =>
      [...running].flatMap(([sessionId, turn]) => (turn.workspaceId === workspaceId ? [sessionId] : [])),
    runningIn: (sessionId: string, workspaceId: string) => {
      const turn = running.get(sessionId);
      return turn?.workspaceId === workspaceId ? turn : undefined;
    },
    /** The same tools answer the new message. */
    continueWith: (sessionId: string, turn: RunningTurn, prompt: string) =>
      void running.set(sessionId, { ...turn, prompt }),

    accept(sessionId: string, turn: RunningTurn, isQueued: boolean): void {
      if (isQueued) {
        queued.set(sessionId, (queued.get(sessionId) ?? new Set()).add(turn.token));
        return;
      }
      const earlier = running.get(sessionId);
      if (earlier) clear(earlier.workspaceId, earlier.token);
      running.set(sessionId, turn);
    },

    /** After the last turn of a conversation. */
    release({ id, workspaceId }: StoredWorkbenchSession, history: readonly StructuredHistoryEntry[]): void {
      const turn = running.get(id);
      const waiting = queued.get(id);
      const latest = history.findLast((entry) => entry.kind === "user-message");
      if (turn && (waiting || latest?.text === turn.prompt)) {
        clear(turn.workspaceId, turn.token);
        running.delete(id);
      }
      for (const token of waiting ?? []) clear(workspaceId, token);
      queued.delete(id);
    },
    hasTurns: (sessionId: string) => running.has(sessionId) || queued.has(sessionId),
  };
}

export type HomeTurns = ReturnType<typeof createHomeTurns>;
