/*
 * Runs the operations on a host one at a time and decides which of them may still go on. A
 * reconcile, start, restart or wake notes the current generation, waits its turn in the queue, and
 * then goes through the retry loop with a check that throws once the generation has moved. After a
 * success the capacity is announced, the snapshot published and automatic recovery armed. Drains
 * disarm recovery before and after their wait. The core object is shared with the retry loop, the
 * recovery and the drains, so a change to its circuit, status or interruption is seen by all of
 * them.
 */
import type { ExecutionLocationRollout } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { DesktopHostDoctorReport } from "../../../shared/hostProgram/doctor.ts";
import type { DesktopHostPreferences } from "../../../shared/hostProgram/preferences.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { DirectExecutionRequest } from "../../runtimeIdentity/directExecution.ts";
import { desktopRequesterV2Enabled } from "../../runtimeIdentity/policy.ts";
import type { EnqueuedDirectExecution } from "../../runtimeIdentity/supervisor/supervisor.ts";
import type { OriginAssertionConsumer } from "../executionOrigin.ts";
import type { HostIdentityPort } from "../identityPort.ts";
import type { DesktopHostManager, ReconcileAction } from "../manager/hostManager.ts";
import { isRunning, type DesktopHostSnapshot } from "../snapshot.ts";
import { Circuit } from "./circuit.ts";
import {
  bindingFromAuth,
  circuitKeyFromAuth,
  Interrupted,
  type Checkpoint,
  type SupervisorCore,
} from "./core.ts";
import { stopForQuit, stopForSessionEnd } from "./drains.ts";
import { resolveSupervisorSettings, type DesktopHostSupervisorOptions } from "./options.ts";
import { gateOriginAssertion } from "./originGate.ts";
import type { ReconcileRequest } from "./reconcilePass.ts";
import { AutomaticRecovery } from "./recovery.ts";
import { reconcileWithRetry } from "./retries.ts";
import { SupervisorStatus, type DesktopHostSupervisorHealth } from "./status.ts";

/**
 * The state machine of one host context. Everything that changes its worker or its runtime identity passes
 * one serial queue, so a callback that runs inside it must not call the supervisor again.
 */
export class DesktopHostSupervisor {
  readonly #core: SupervisorCore;
  readonly #recovery: AutomaticRecovery;
  readonly #serialize = createSerialQueue();
  /**
   * Turns interruptible operations away at the door. Drains, preferences, logs and origin
   * assertions do not look at it and work during an update.
   */
  #updatePaused = false;
  /** Invalidates operations that began before it changed. */
  #generation = 0;

  constructor(daemon: DesktopHostManager, identity: HostIdentityPort, options: DesktopHostSupervisorOptions) {
    const settings = resolveSupervisorSettings(options);
    const status = new SupervisorStatus({ daemon, identity }, settings);
    // One object for all helpers, and not a copy for each: interrupt() replaces its interruption
    // promise, and a helper must find the new one there.
    this.#core = {
      daemon,
      identity,
      settings,
      status,
      circuit: new Circuit(),
      interruption: Promise.withResolvers(),
    };
    this.#recovery = new AutomaticRecovery(this.#core, {
      enqueue: (step) => this.#interruptible(step),
      // Calls the private method because recovery steps already hold the queue. Through
      // reconcile() the step would queue behind itself and never end.
      reconcile: (state, check) => this.#runReconcile({ state, action: "reconcile", check }),
    });
  }

  /** Respects an open circuit, unlike `start`, `restart` and `wake`. */
  reconcile(state: DesktopAuthState): Promise<DesktopHostSnapshot> {
    return this.#interruptible((check) => this.#runReconcile({ state, action: "reconcile", check }));
  }

  /** The repair has removed what opened the circuit, so the worker need not wait for that to run out. */
  reconcileAfterRepair(state: DesktopAuthState): Promise<DesktopHostSnapshot> {
    return this.#interruptible((check) => this.#forceReconcile(state, "reconcile", check));
  }

  /**
   * Clears the circuit for this account state first, so a user's request gets a real attempt even
   * while automatic ones are held back.
   */
  start(state: DesktopAuthState): Promise<DesktopHostSnapshot> {
    return this.#interruptible((check) => this.#forceReconcile(state, "start", check));
  }

  restart(state: DesktopAuthState): Promise<DesktopHostSnapshot> {
    return this.#interruptible((check) => this.#forceReconcile(state, "restart", check));
  }

  /** After sleep. Does not start a host that the user has stopped. */
  wake(): Promise<DesktopHostSnapshot> {
    return this.#interruptible(async (check) => {
      // Read when the turn comes, not when wake() is called, so a stop that was ahead in the queue
      // is taken into account. Without a remembered state the step returns nothing and the caller
      // gets the current snapshot.
      const state = this.#recovery.desired;
      return state ? this.#forceReconcile(state, "reconcile", check) : undefined;
    });
  }

  disconnect(): Promise<DesktopHostSnapshot> {
    return this.#drain(() => stopForSessionEnd(this.#core, "DISCONNECT"));
  }

  prepareForSessionEnd(): Promise<DesktopHostSnapshot> {
    return this.#drain(() => stopForSessionEnd(this.#core, "SESSION_END"));
  }

  shutdown(): Promise<DesktopHostSnapshot> {
    return this.#drain(() => stopForQuit(this.#core, "MANUAL_STOP"));
  }

  /**
   * Differs from shutdown() in the reason it passes on, although both take the same path. Under
   * the legacy policy a worker may still be running afterwards.
   */
  prepareForQuit(): Promise<DesktopHostSnapshot> {
    return this.#drain(() => stopForQuit(this.#core, "APPLICATION_QUIT"));
  }

  /**
   * Call it before the host is stopped, which waits its turn. Reconciles that are queued or under way end at their
   * next checkpoint, and with them the wait for a worker that is still starting.
   */
  interrupt(): void {
    // Must change before the waits are released, so that an operation that wakes up fails its next
    // check.
    this.#generation += 1;
    this.#recovery.stop();
    // Releases whoever waits on the old promise, then puts a fresh one in place. If the resolved
    // one stayed, each later wait would end at once.
    this.#core.interruption.resolve();
    this.#core.interruption = Promise.withResolvers();
    this.#core.daemon.abandonStart();
  }

  pauseForUpdate(): void {
    // Set before the interruption, so nothing new can enter between the two.
    this.#updatePaused = true;
    this.interrupt();
  }

  /**
   * Does not arm recovery, which the pause has stopped. The host stays as it is until someone asks
   * for a reconcile or a start.
   */
  resumeAfterUpdateFailure(): void {
    this.#generation += 1;
    this.#updatePaused = false;
  }

  withOriginAssertion<Result>(
    workspaceId: string,
    requestIntentDigest: string,
    consume: OriginAssertionConsumer<Result>,
  ): Promise<Result> {
    // The gate and the callback run in one turn of the queue, so no reconcile can replace the
    // identity between the check and the use of the assertion.
    return this.#serialize(() => gateOriginAssertion(this.#core, workspaceId, requestIntentDigest, consume));
  }

  executionLocationRollout(workspaceId: string): Promise<ExecutionLocationRollout> {
    return this.#serialize(() => this.#core.identity.executionLocationRollout(workspaceId));
  }

  enqueueDirect(input: DirectExecutionRequest): Promise<EnqueuedDirectExecution> {
    return this.#serialize(() => this.#core.identity.enqueueDirect(input));
  }

  getPreferences(): Promise<DesktopHostPreferences> {
    return this.#serialize(() => this.#core.daemon.getPreferences());
  }

  setPreferences(preferences: DesktopHostPreferences): Promise<DesktopHostPreferences> {
    return this.#serialize(() => this.#core.daemon.setPreferences(preferences));
  }

  logs(): Promise<string> {
    return this.#serialize(() => this.#core.daemon.logs());
  }

  openLogFile(): Promise<void> {
    return this.#serialize(() => this.#core.daemon.openLogFile());
  }

  /**
   * Skips the queue and can therefore show a state in the middle of a reconcile. The status object
   * gets to adjust the worker's snapshot before it is returned.
   */
  snapshot(): DesktopHostSnapshot {
    return this.#core.status.observable(this.#core.daemon.snapshot());
  }

  healthSnapshot(): DesktopHostSupervisorHealth {
    return this.#core.status.health;
  }

  subscribe(listener: (snapshot: DesktopHostSnapshot) => void): () => void {
    return this.#core.status.listeners.add(listener);
  }

  structuredLogs(): Promise<string> {
    return Promise.resolve(this.#core.status.structuredLogs());
  }

  doctor(): DesktopHostDoctorReport {
    return this.#core.status.doctor();
  }

  /**
   * An interruption is not an error for the caller: the promise resolves with the worker's
   * snapshot as it stands. Other failures pass through unchanged.
   */
  async #interruptible(
    step: (check: Checkpoint) => Promise<DesktopHostSnapshot | void>,
  ): Promise<DesktopHostSnapshot> {
    const { daemon } = this.#core;
    if (this.#updatePaused) return daemon.snapshot();
    // Taken at the call, not when the turn comes. An operation queued at generation 3 finds 4
    // after an interrupt and ends at the first check, before its step has begun.
    const generation = this.#generation;
    const check = () => {
      if (generation !== this.#generation) throw new Interrupted();
    };
    return this.#serialize(async () => {
      try {
        check();
        return (await step(check)) ?? daemon.snapshot();
      } catch (failure) {
        if (failure instanceof Interrupted) return daemon.snapshot();
        throw failure;
      }
    });
  }

  #forceReconcile(state: DesktopAuthState, action: ReconcileAction, check: Checkpoint) {
    // Runs inside the turn, so it also clears a circuit that an operation ahead in the queue has
    // just opened.
    this.#core.circuit.reset(circuitKeyFromAuth(state));
    return this.#runReconcile({ state, action, check });
  }

  async #runReconcile(request: ReconcileRequest): Promise<DesktopHostSnapshot> {
    const { identity, status } = this.#core;
    const snapshot = await reconcileWithRetry(this.#core, request);
    request.check();
    const binding = bindingFromAuth(request.state);
    // Stays undefined when the auth state yields no binding, as after a sign-out. The policy check
    // below is then made without a rollout.
    const rollout = binding && identity.currentExecutionLocationRollout(binding.workspaceId);
    try {
      // Until now the registration has announced zero slots.
      if (isRunning(snapshot) && desktopRequesterV2Enabled(rollout, identity.snapshot().platform)) {
        // A failure here still rejects the reconcile, although the worker has started.
        await identity.refreshRuntimeMetadata();
      }
    } finally {
      // Also when the refresh fails: the worker runs, and must not go without health checks.
      request.check();
      // Reached only when the check above passes. If an interrupt came during the refresh,
      // Interrupted leaves the finally block in place of any refresh error, and recovery stays
      // off.
      this.#recovery.remember(request.state);
      status.publish(snapshot);
      this.#recovery.schedule();
    }
    return snapshot;
  }

  #drain(drain: () => Promise<DesktopHostSnapshot>): Promise<DesktopHostSnapshot> {
    // Cancels pending recovery at once, while the drain may still have to wait. A reconcile under
    // way is not cut short by this; for that the caller uses interrupt() first.
    this.#recovery.stop();
    return this.#serialize(() => {
      // A reconcile that was ahead in the queue has armed recovery again, which would undo this drain.
      this.#recovery.stop();
      return drain();
    });
  }
}
