import { isIdentifier } from "@corvane/client-sdk/validation/values.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";
import type { TabCommand, WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";
import { reduceTabs } from "../../shared/tabs/reducer.ts";
import { validateSnapshot } from "../../shared/tabs/snapshot.ts";

const HISTORY_TTL_MS = 30 * 24 * 60 * 60 * 1000;

export interface TabSnapshotStore {
  /** Null when there is none. */
  load(workspaceId: string): Promise<unknown>;
  save(snapshot: WorkspaceTabsSnapshot): Promise<void>;
  /** Keeps a damaged snapshot under another name, so that the workspace can start empty. */
  moveAside(workspaceId: string): Promise<void>;
}

/** The tabs of one account. Everything that touches a workspace's snapshot runs in order of arrival. */
export class WorkspaceTabs {
  readonly #store: TabSnapshotStore;
  readonly #now: () => number;
  readonly #historyTtlMs: number;
  readonly #inOrder = createKeyedQueue();

  constructor(store: TabSnapshotStore, now = Date.now, historyTtlMs = HISTORY_TTL_MS) {
    this.#store = store;
    this.#now = now;
    this.#historyTtlMs = historyTtlMs;
  }

  /** Queued as well, because it may rewrite or move the file. */
  load(workspaceId: string): Promise<WorkspaceTabsSnapshot> {
    return this.#enqueue(workspaceId, async () => (await this.#read(workspaceId)).snapshot);
  }

  apply(workspaceId: string, command: TabCommand): Promise<WorkspaceTabsSnapshot> {
    return this.#enqueue(workspaceId, async () => {
      const { snapshot, expiredTabIds } = await this.#read(workspaceId);
      if (command.kind === "restore" && expiredTabIds.has(command.tabId))
        throw new Error("TAB_HISTORY_EXPIRED");
      return this.#save(reduceTabs(snapshot, command, this.#now(), this.#historyTtlMs));
    });
  }

  /** Drops the tabs, open and closed, whose route may no longer be shown. */
  forget(workspaceId: string, routes: ReadonlySet<string>): Promise<WorkspaceTabsSnapshot> {
    return this.#enqueue(workspaceId, async () => {
      const { snapshot } = await this.#read(workspaceId);
      const tabs = snapshot.tabs.filter(({ route }) => !routes.has(route));
      const active = tabs.find(({ id }) => id === snapshot.activeTabId) ?? tabs[0];
      const history = snapshot.history.filter(({ route }) => !routes.has(route));
      return this.#save({ ...snapshot, tabs, history, activeTabId: active?.id ?? null });
    });
  }

  async #save(next: WorkspaceTabsSnapshot): Promise<WorkspaceTabsSnapshot> {
    // Never write what the next load would reject.
    const valid = this.#validate(next, next.workspaceId).snapshot;
    await this.#store.save(valid);
    return valid;
  }

  async #enqueue<Value>(workspaceId: string, step: () => Promise<Value>): Promise<Value> {
    if (!isIdentifier(workspaceId)) throw new Error("WORKSPACE_ID_INVALID");
    return this.#inOrder(workspaceId, step);
  }

  #validate(value: unknown, workspaceId: string) {
    return validateSnapshot(value, workspaceId, this.#now(), this.#historyTtlMs);
  }

  async #read(workspaceId: string) {
    const empty = { workspaceId, activeTabId: null, tabs: [], history: [], savedAt: this.#now() };
    const stored = await this.#store.load(workspaceId);
    let result;
    try {
      result = this.#validate(stored ?? empty, workspaceId);
    } catch {
      await this.#store.moveAside(workspaceId);
      return this.#validate(empty, workspaceId);
    }
    if (result.migrated) await this.#store.save(result.snapshot).catch(() => undefined);
    return result;
  }
}
