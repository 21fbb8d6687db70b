import type { DesktopAuthState } from "../../shared/identity/authState.ts";

interface MemoryRefreshOptions {
  readonly status: () => Promise<DesktopAuthState>;
  readonly refresh: (workspaceId: string, actorId: string) => Promise<void>;
  readonly reportFailure: (failure: unknown) => void;
}

/** Refreshes the memory of whoever works in the current workspace: one run at a time, and one more if asked meanwhile. */
export function createMemoryRefresh({ status, refresh, reportFailure }: MemoryRefreshOptions) {
  const runs = new Map<string, { again: boolean }>();

  function start(state: DesktopAuthState): void {
    if (!state.authenticated || state.currentWorkspaceId === undefined) return;
    const { actorId, currentWorkspaceId: workspaceId } = state;
    const key = `${actorId} ${workspaceId}`;
    const running = runs.get(key);
    if (running) {
      running.again = true;
      return;
    }
    const run = { again: false };
    runs.set(key, run);
    void refresh(workspaceId, actorId)
      .catch(reportFailure)
      .then(() => {
        runs.delete(key);
        if (run.again) startFor(workspaceId, actorId);
      });
  }

  /** Does nothing unless this member works in this workspace now. */
  function startFor(workspaceId: string, actorId?: string): void {
    void status().then((state) => {
      const isCurrent =
        state.authenticated &&
        state.currentWorkspaceId === workspaceId &&
        (actorId === undefined || state.actorId === actorId);
      if (isCurrent) start(state);
    }, reportFailure);
  }

  return { start, startFor };
}
