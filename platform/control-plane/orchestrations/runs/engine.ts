import { setImmediate } from "node:timers/promises";
import type { OrchestrationWorkspacePolicy } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { isTextList } from "@corvane/client-sdk/validation/values.ts";
import type { RunFailureCode } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { subscribeToEvents } from "../../events/eventLog.ts";
import { downtime } from "../../executions/services.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import { fragment } from "../../storage/fragments.ts";
import { orchestrationRunFollowers, orchestrationRunObservers } from "../services.ts";
import { keepLongResult } from "./results.ts";
import { callWithinLimits } from "./callLimits.ts";
import { NodeFailure, WAITS_FOR_MODEL, type NodeResult } from "./component.ts";
import { LiveRun, type PendingCall } from "./liveRun.ts";
import type { RunScheduler } from "./scheduling.ts";
import { nextToBegin, takesRoom } from "./turnTaking.ts";
import { findRun, selectRuns, type StoredRun } from "./store.ts";
import { announceCall } from "./toolCalls.ts";

/** Timers take no longer delay. */
const MAX_DELAY_MS = 2 ** 31 - 1;
/** Whatever goes wrong with a due time must not keep the processor busy. */
const MIN_DELAY_MS = 50;
const SLICE_MS = 5;
const RETRY_MS = 2000;
const MAX_FAILURES = 5;

/**
 * Moves runs on. Whatever happens to a run is stored before anything follows from it, so a run goes on after a kill
 * where its stored state ends. Runs that only wait take no memory.
 */
export class RunEngine implements RunScheduler {
  readonly #plane: ControlPlane;
  readonly #live = new Map<string, LiveRun>();
  /** The runs being moved on; true when they have to be looked at again. */
  readonly #moving = new Map<string, boolean>();
  readonly #timers = new Map<string, NodeJS.Timeout>();
  readonly #failures = new Map<string, number>();
  /** Which run waits for a work item. */
  readonly #workItems = new Map<string, string>();
  #isRunning = false;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  start(): () => void {
    this.#isRunning = true;
    const unsubscribe = subscribeToEvents(this.#plane, ({ envelope }) => {
      // A freeze stops the clocks of the workspace's runs, and after it they go on.
      if (envelope.aggregateType === "governance_incident") void this.#wakeAll(envelope.aggregateId);
      const runId = envelope.aggregateType === "work_item" && this.#workItems.get(envelope.aggregateId);
      if (runId) this.wake(runId);
    });
    void this.#wakeAll();
    return () => {
      this.#isRunning = false;
      unsubscribe();
      for (const timer of this.#timers.values()) clearTimeout(timer);
      for (const { calls } of this.#live.values())
        for (const { controller } of calls.values()) controller.abort();
    };
  }

  async #wakeAll(workspaceId?: string): Promise<void> {
    const isMeant = workspaceId ? fragment`workspace_id = ${workspaceId}` : fragment`1`;
    for (const run of selectRuns(this.#plane, fragment`is_live = 1 AND ${isMeant} ORDER BY position`)) {
      if (!this.#isRunning) return;
      this.wake(run.id);
      // Desktops were told of no calls meanwhile.
      if (workspaceId && run.status === "WAITING") announceCall(this.#plane, run);
      await setImmediate();
    }
  }

  /** Call it, after the commit, when something may let the run go on. */
  wake(runId: string): void {
    if (!this.#isRunning) return;
    const isMoving = this.#moving.has(runId);
    this.#moving.set(runId, true);
    if (!isMoving) void this.#move(runId);
  }

  /** The run in memory; undefined once it has ended. */
  #load(runId: string): LiveRun | undefined {
    const known = this.#live.get(runId);
    if (known) return known;
    const stored = findRun(this.#plane, runId);
    if (!stored || isFinishedRunStatus(stored.status)) return undefined;
    const live = new LiveRun(this.#plane, stored, (call) => void this.#call(runId, call, live.policy));
    this.#live.set(runId, live);
    if (stored.status !== "PAUSED") this.#write(live, () => live.recover());
    return live;
  }

  /** Changes the run in one transaction. After a failure its stored state is read again. */
  #write<Result>(live: LiveRun, change: () => Result): Result {
    const { run } = live;
    try {
      return this.#plane.transaction(() => {
        const result = change();
        if (live.run !== run) live.flush();
        if (!takesRoom(live.run) && (takesRoom(run) || live.run.status !== run.status)) this.#makeRoom(run);
        if (live.isFinished && !isFinishedRunStatus(run.status)) this.#conclude(live.run);
        // An agent that a run waits for may begin to ask.
        else if (
          live.run.status !== run.status ||
          live.run.waitsForModel !== run.waitsForModel ||
          (live.run !== run && run.status === "WAITING")
        )
          this.#tell(orchestrationRunFollowers, live.run);
        return { result };
      }).result;
    } catch (failure) {
      // A refusal comes before any change.
      if (failure instanceof ApiError && live.run === run) throw failure;
      for (const { controller } of live.calls.values()) controller.abort();
      this.#live.delete(run.id);
      throw failure;
    }
  }

  /** Nodes that are done at once share a transaction, as long as other work needn't wait for them. */
  #advance(live: LiveRun): boolean {
    const end = performance.now() + SLICE_MS;
    return this.#write(live, () => {
      let isMoving = live.advance();
      while (isMoving && performance.now() < end) isMoving = live.advance();
      return isMoving;
    });
  }

  /** The next run that waits for its turn gets it. */
  #makeRoom(run: StoredRun): void {
    const next = nextToBegin(this.#plane, run);
    if (next) this.#plane.afterCommit(() => this.wake(next.id));
  }

  #attempt(observe: () => void): void {
    try {
      this.#plane.transaction(observe);
    } catch (failure) {
      console.error("[control-plane] An observer of orchestration runs failed.", failure);
    }
  }

  #tell(observers: typeof orchestrationRunObservers, run: StoredRun): void {
    for (const observe of this.#plane.services(observers)) this.#attempt(() => observe(run));
  }

  #conclude(run: StoredRun): void {
    this.#attempt(() => keepLongResult(this.#plane, run));
    this.#tell(orchestrationRunObservers, run);
    const { parentRunId } = run;
    if (parentRunId) this.#plane.afterCommit(() => this.wake(parentRunId));
  }

  async #move(runId: string): Promise<void> {
    try {
      while (this.#moving.get(runId) && this.#isRunning) {
        this.#moving.set(runId, false);
        await setImmediate();
        if (!this.#isRunning) break;
        const live = this.#load(runId);
        if (!live || live.isFinished) break;
        const downtimeMs = this.#plane.service(downtime)();
        this.#write(live, () => live.poll(downtimeMs));
        while (this.#isRunning && this.#advance(live)) await setImmediate();
        this.#failures.delete(runId);
      }
    } catch (failure) {
      this.#retry(runId, failure);
    }
    const again = this.#moving.get(runId) && this.#isRunning;
    this.#moving.delete(runId);
    if (again) this.wake(runId);
    else this.#rest(runId);
  }

  /** The disk may be full, say. What keeps failing is left to the next start of the server. */
  #retry(runId: string, failure: unknown): void {
    const failures = (this.#failures.get(runId) ?? 0) + 1;
    this.#failures.set(runId, failures);
    console.error("[control-plane] An orchestration's run could not go on.", failure);
    if (failures <= MAX_FAILURES && this.#isRunning) this.#schedule(runId, RETRY_MS * failures);
  }

  #schedule(runId: string, delay: number): void {
    clearTimeout(this.#timers.get(runId));
    const wake = () => {
      this.#timers.delete(runId);
      this.wake(runId);
    };
    this.#timers.set(runId, setTimeout(wake, Math.max(MIN_DELAY_MS, Math.min(delay, MAX_DELAY_MS))).unref());
  }

  #rest(runId: string): void {
    const live = this.#live.get(runId);
    if (!live || !this.#isRunning) return;
    if (live.isFinished) {
      clearTimeout(this.#timers.get(runId));
      this.#timers.delete(runId);
    }
    for (const [item, waiting] of this.#workItems) if (waiting === runId) this.#workItems.delete(item);
    if (!live.isFinished) {
      for (const { state } of live.waiting) {
        const ids = state.wait?.["workItemIds"];
        for (const id of isTextList(ids) ? ids : []) this.#workItems.set(id, runId);
      }
      this.#schedule(runId, live.nextDueAt - this.#plane.now());
    }
    if (live.calls.size === 0) this.#live.delete(runId);
  }

  async #call(
    runId: string,
    { frame, state, context, controller }: PendingCall,
    policy: OrchestrationWorkspacePolicy,
  ): Promise<void> {
    const { component } = context;
    const key = `${state.nodeId}:${state.attempt}`;
    const noteModelWait = (waits: boolean) => {
      const live = this.#live.get(runId);
      if (!this.#isRunning || live?.calls.get(key)?.controller !== controller) return;
      this.#write(live, () => live.save(frame, { ...state, outputs: waits ? WAITS_FOR_MODEL : {} }));
      // It may stand still now, or no longer.
      this.wake(runId);
    };
    let settled: { readonly result: NodeResult } | { readonly failure: unknown };
    try {
      if (component?.kind !== "call") throw new NodeFailure("ORCHESTRATION_NODE_UNSUPPORTED");
      const { signal } = controller;
      settled = { result: await callWithinLimits(context, component, signal, policy, noteModelWait) };
    } catch (failure) {
      settled = { failure };
    }
    const live = this.#live.get(runId);
    // Cancelled meanwhile, or cut off by the end of the server.
    if (!this.#isRunning || live?.calls.get(key)?.controller !== controller) return;
    live.calls.delete(key);
    try {
      this.#write(live, () => {
        try {
          if ("failure" in settled) throw settled.failure;
          live.complete(frame, state, settled.result);
        } catch (failure) {
          live.fail(frame, context.node, state, failure);
        }
      });
    } catch (failure) {
      console.error("[control-plane] The result of a node was not stored.", failure);
    }
    this.wake(runId);
  }

  /** Steers an unfinished run, and returns it as it is then. */
  change(runId: string, change: (live: LiveRun) => void): StoredRun {
    const live = this.#load(runId);
    if (!live || live.isFinished) throw new ApiError(409, "ORCHESTRATION_RUN_FINISHED");
    this.#write(live, () => change(live));
    this.wake(runId);
    return live.run;
  }

  cancel(runId: string, reason: string, code?: RunFailureCode): void {
    const run = findRun(this.#plane, runId);
    if (!run || isFinishedRunStatus(run.status)) return;
    this.change(runId, (live) => {
      live.run = { ...live.run, cancelReason: reason };
      live.finish("CANCELLED", code);
    });
  }
}

export const runEngine = serviceKey<RunEngine>("orchestration run engine");
