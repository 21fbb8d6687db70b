/*
 * Keeps the executions of a work item in a store, with their logs apart under the attempt id.
 * Messages arrive in three ways: pushed by the subscription, within the runs of a refresh, and
 * page by page when a log is opened. They all pass through `append`, which drops what is known and
 * refuses a gap. A notice that can't be appended leads to a refresh, which tells the port how long
 * the held logs are.
 */
import { executionMessagesFromRealtimePayload } from "@corvane/client-sdk/executions/messageReaders.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { WorkItemExecution } from "@corvane/client-sdk/workItems/executions.ts";
import { coalesce } from "../../../data/coalesce.ts";
import { createStore } from "../../../data/store.ts";
import type { ConnectionKind, ExecutionNotice, ExecutionPort } from "../ports.ts";
import { FEED_REFRESH_DELAY_MS, keepIfEqual } from "./collaborationFeed.ts";

/**
 * Without its log a run keeps its identity while messages stream in, so views of the run alone see
 * no change.
 */
export type Run = Omit<WorkItemExecution, "logs">;

interface FeedState {
  readonly executions: readonly Run[];
  /** By attempt id, from the first message and without gaps, so that a log's length is its last `seq`. */
  readonly logs: Readonly<Record<string, readonly ExecutionMessage[]>>;
  readonly connection: ConnectionKind;
}

/** An item's executions with their logs, kept current while `follow` runs. */
export function createExecutionFeed(port: ExecutionPort) {
  const store = createStore<FeedState>({ executions: [], logs: {}, connection: "connecting" });
  const logOf = (attemptId: string) => store.get().logs[attemptId] ?? [];

  /** False if messages are missing before these. */
  function append(attemptId: string, messages: readonly ExecutionMessage[]): boolean {
    const log = logOf(attemptId);
    // With two messages held, another 2 is dropped, 3 fits and 4 alone leaves a gap.
    const added = messages.filter(({ seq }) => seq > log.length);
    if (!added[0]) return true;
    // Only the first new message is checked, so a batch itself must be ascending and without gaps.
    if (added[0].seq !== log.length + 1) return false;
    store.set({ logs: { ...store.get().logs, [attemptId]: [...log, ...added] } });
    return true;
  }

  function merge(loaded: readonly WorkItemExecution[]): void {
    const { executions } = store.get();
    const known = new Map(executions.map((run) => [run.id, run]));
    // A run that another one names as its `retryOf` can't be retried again, whichever of the two
    // was loaded first.
    const retried = new Set([...executions, ...loaded].map(({ retryOf }) => retryOf));
    for (const { logs, ...run } of loaded) {
      // Comes before the version check, since even an outdated run may carry messages that are new
      // here.
      append(run.id, logs);
      const old = known.get(run.id);
      const next = { ...run, retryAllowed: run.retryAllowed && !retried.has(run.id) };
      // An equal version still replaces the run, as `retryAllowed` can change without a new
      // version.
      if (!old || old.version <= run.version) known.set(run.id, keepIfEqual(old, next));
    }
    const merged = [...known.values()];
    // The map keeps known runs in their places and puts new ones last, so comparing by index finds
    // replacements and additions alike.
    if (merged.some((run, index) => run !== executions[index])) store.set({ executions: merged });
  }

  const refresh = coalesce(async () => {
    const versions = Object.entries(store.get().logs).map(([id, { length }]) => [id, length] as const);
    merge(await port.refresh(Object.fromEntries(versions)));
  }, FEED_REFRESH_DELAY_MS);

  // False makes `follow` refresh: for another route, an unreadable or empty payload, or a gap.
  function appendFrom({ route, attemptId, payload }: ExecutionNotice): boolean {
    if (route !== "append-messages") return false;
    try {
      const messages = executionMessagesFromRealtimePayload(payload);
      return messages.length > 0 && append(attemptId, messages);
    } catch {
      return false;
    }
  }

  return {
    store,
    merge,
    refresh,
    /** The log of a finished execution is read only when somebody opens it. */
    async loadLog(attemptId: string): Promise<void> {
      for (let hasMore = true; hasMore;) {
        // The length is read anew for each page, because notices may have extended the log
        // meanwhile.
        const page = await port.messages(attemptId, logOf(attemptId).length);
        // An empty page ends the loop even if more is promised, as the same position would be
        // asked for again.
        hasMore = append(attemptId, page.messages) && page.hasMore && page.messages.length > 0;
      }
    },
    follow: () =>
      port.subscribe(
        (notice) => (notice && appendFrom(notice)) || refresh(),
        (connection) => store.set({ connection }),
      ),
  };
}

export type ExecutionFeed = ReturnType<typeof createExecutionFeed>;
