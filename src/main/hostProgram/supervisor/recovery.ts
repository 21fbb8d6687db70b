import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import { isForeignBinding, isRunning, type HostBinding } from "../snapshot.ts";
import {
  bindingFromAuth,
  circuitKeyFromAuth,
  Interrupted,
  type Checkpoint,
  type SupervisorCore,
} from "./core.ts";

const DAEMON_UNAVAILABLE = "DESKTOP_HOST_DAEMON_UNAVAILABLE";

interface RecoveryOwner {
  /** Queues a step of the supervisor; its checkpoint throws once an update has begun. */
  enqueue(step: (check: Checkpoint) => Promise<void>): Promise<unknown>;
  reconcile(state: DesktopAuthState, check: Checkpoint): Promise<unknown>;
}

/** The supervisor's one timer: the health check while it is ready, a reconcile when the circuit has run out. */
export class AutomaticRecovery {
  readonly #core: SupervisorCore;
  readonly #owner: RecoveryOwner;
  #desired: DesktopAuthState | undefined;
  #timer: { readonly handle: unknown } | undefined;
  /** Invalidates passes that were scheduled before it changed. */
  #generation = 0;
  #claimRetrying = false;

  constructor(core: SupervisorCore, owner: RecoveryOwner) {
    this.#core = core;
    this.#owner = owner;
  }

  /** The state to recover to; none while recovery is stopped. */
  get desired(): DesktopAuthState | undefined {
    return this.#desired;
  }

  remember(state: DesktopAuthState): void {
    if (!bindingFromAuth(state)) return this.stop();
    if (!this.#desired || circuitKeyFromAuth(this.#desired) !== circuitKeyFromAuth(state)) this.stop();
    this.#desired = structuredClone(state);
  }

  stop(): void {
    this.#desired = undefined;
    this.#generation += 1;
    if (this.#timer) this.#core.settings.cancelScheduled(this.#timer.handle);
    this.#timer = undefined;
  }

  schedule(): void {
    const delay = this.#delay();
    if (!this.#desired || this.#timer || delay === undefined) return;
    const generation = this.#generation;
    const handle = this.#core.settings.schedule(() => {
      this.#timer = undefined;
      this.#owner
        .enqueue((check) => this.#recover(generation, check))
        .catch(() => generation === this.#generation && this.schedule());
    }, delay);
    this.#timer = { handle };
  }

  /** None in every other state: recovery ends at a terminal failure, until someone reconciles again. */
  #delay(): number | undefined {
    const { status, circuit, settings } = this.#core;
    const { state } = status.health;
    if (state === "CIRCUIT_OPEN") return Math.max(1, circuit.openUntil - settings.now());
    return state === "READY" || state === "DRAINING" ? settings.healthCheckMs : undefined;
  }

  async #recover(generation: number, checkUpdate: Checkpoint): Promise<void> {
    const requireDesired = () => {
      checkUpdate();
      if (generation !== this.#generation || !this.#desired) throw new Interrupted();
      return this.#desired;
    };
    const binding = bindingFromAuth(requireDesired());
    // A reconcile that ran while the timer was pending may have ended in a state that needs no recovery.
    if (!binding || this.#delay() === undefined) return;
    if (this.#core.status.health.state === "READY" && (await this.#checkHealth(binding, requireDesired))) {
      return this.schedule();
    }
    await this.#owner.reconcile(requireDesired(), checkUpdate);
  }

  async #checkHealth(binding: HostBinding, check: Checkpoint): Promise<boolean> {
    const { daemon, identity, status } = this.#core;
    const observed = await daemon.inspect().catch(() => undefined);
    check();
    if (!observed || !isRunning(observed) || isForeignBinding(observed.binding, binding)) {
      status.lastFailureCode = DAEMON_UNAVAILABLE;
      status.transition("DEGRADED", "DAEMON_HEALTH_CHECK_FAILED", { failureCode: DAEMON_UNAVAILABLE });
      status.publish(observed ?? daemon.snapshot());
      // The health is no longer READY, so this announces zero slots.
      await identity.refreshRuntimeMetadata().catch(() => undefined);
      return false;
    }
    const isRetrying = observed.executionClaimRetrying === true;
    if (isRetrying !== this.#claimRetrying) await identity.refreshRuntimeMetadata();
    check();
    this.#claimRetrying = isRetrying;
    status.publish(observed);
    return true;
  }
}
