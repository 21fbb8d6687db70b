/*
 * Loads the snapshot of other agents' conversations and keeps it for five minutes per owner. A
 * call to load first checks the purpose, then the cache, and on a miss has the worker thread
 * collect, which keeps file and database reads off the host's event loop.
 */
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { TodayAgentSourceSnapshot } from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import { HostThread } from "../../threads/hostThread.ts";
import type { AgentSourceOperations } from "./agentSources.thread.ts";

const KEPT_MS = 5 * 60_000;

/** Other coding agents' conversations on this computer. Ask for the member's consent before. */
export class DesktopTodayAgentSources {
  readonly #home: string;
  readonly #now: () => number;
  readonly #thread = new HostThread<AgentSourceOperations>("agentSources", import.meta.url);
  readonly #cache = new Map<
    string,
    { readonly until: number; readonly snapshot: TodayAgentSourceSnapshot }
  >();

  constructor(home: string, now: () => number = Date.now) {
    this.#home = home;
    this.#now = now;
  }

  async load(owner: WorkbenchOwnerScope, purpose: string): Promise<TodayAgentSourceSnapshot> {
    if (purpose !== "brief") throw new Error("TODAY_SOURCE_PURPOSE_INVALID");
    const key = workbenchOwnerKey(owner);
    const cached = this.#cache.get(key);
    if (cached && cached.until > this.#now()) return cached.snapshot;
    const snapshot = await this.#thread.call("collect", this.#home, this.#now());
    // The time is taken again, so the five minutes count from the end of the collection. A failed
    // call throws before this line and caches nothing.
    this.#cache.set(key, { until: this.#now() + KEPT_MS, snapshot });
    return snapshot;
  }
}
