import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";

export interface AgentRuntimeLifecyclePort {
  prepareWorkbench(): Promise<unknown>;
  prepareMessages(): Promise<unknown>;
  stopHost(): Promise<unknown>;
  startHost(): Promise<unknown>;
  resumeWorkbench(): void;
  resumeMessages(): void;
}

/**
 * Runs the shared agent runtime for one signed-in actor at a time, whichever workspace they look at. One
 * queue keeps the steps of an account change and of an update apart.
 */
export class DesktopAgentRuntimeLifecycle {
  readonly serialize = createSerialQueue();
  readonly #port: AgentRuntimeLifecyclePort;
  /** The actor for whom a reconcile last started the runtime. */
  #ownerKey: string | undefined;
  /** The actor of the latest reconcile, whether or not its step has run. */
  #signedInActor: string | undefined;
  /** The actor for whom a session may have started the runtime on demand. */
  #admittedActor: string | undefined;
  #paused = false;
  #generation = 0;

  constructor(port: AgentRuntimeLifecyclePort) {
    this.#port = port;
  }

  async reconcile(state: DesktopAuthState, signal?: AbortSignal): Promise<void> {
    const next = state.authenticated ? state.actorId : undefined;
    this.#signedInActor = next;
    const generation = this.#generation;
    const isInterrupted = () => this.#paused || generation !== this.#generation || signal?.aborted === true;
    if (isInterrupted()) return;
    await this.serialize(async () => {
      signal?.throwIfAborted();
      if (isInterrupted()) return;
      const previous = this.#ownerKey ?? this.#admittedActor;
      if (previous !== undefined && previous !== next && !(await this.#windDown(isInterrupted))) return;
      if (next !== undefined && next !== this.#ownerKey) {
        this.#port.resumeWorkbench();
        this.#port.resumeMessages();
      }
      this.#ownerKey = next;
      if (next === undefined) return;
      await this.#start(isInterrupted);
      signal?.throwIfAborted();
    });
  }

  /** Call before any start on demand: an open page must not bring the runtime back after a sign-out. */
  admitStart(): void {
    if (this.#paused || this.#signedInActor === undefined) {
      throw new Error("WORKBENCH_RUNTIME_HOST_UNAVAILABLE");
    }
    this.#admittedActor ??= this.#signedInActor;
  }

  suspend(signal: AbortSignal): Promise<void> {
    return this.serialize(async () => {
      signal.throwIfAborted();
      this.#ownerKey = undefined;
      await this.#windDown(() => signal.aborted);
      signal.throwIfAborted();
    });
  }

  waitForIdle(signal: AbortSignal): Promise<void> {
    return this.serialize(async () => signal.throwIfAborted());
  }

  /** Voids every reconcile that is queued or running, and all later ones. */
  pauseForUpdate(): void {
    this.#paused = true;
    this.#generation += 1;
  }

  resumeAfterUpdateFailure(): void {
    this.#generation += 1;
    this.#paused = false;
  }

  /** False when it was interrupted. The runtime stops even if a workbench fails to save its sessions. */
  async #windDown(isInterrupted: () => boolean): Promise<boolean> {
    const port = this.#port;
    const errors: unknown[] = [];
    for (const step of [() => port.prepareWorkbench(), () => port.prepareMessages(), () => this.#stop()]) {
      await step().catch((error: unknown) => errors.push(error));
      if (isInterrupted()) break;
    }
    if (errors.length === 0) return !isInterrupted();
    // The same actor's next reconcile must resume the workbenches, and another's must wind down again.
    this.#admittedActor ??= this.#ownerKey;
    this.#ownerKey = undefined;
    throw errors[0];
  }

  async #stop(): Promise<void> {
    await this.#port.stopHost();
    this.#admittedActor = undefined;
  }

  async #start(isInterrupted: () => boolean): Promise<void> {
    try {
      await this.#port.startHost();
    } catch (error) {
      this.#ownerKey = undefined;
      throw error;
    } finally {
      // A start cannot be cancelled, and a late runtime must not run into a new installation.
      if (isInterrupted()) {
        this.#ownerKey = undefined;
        await this.#stop();
      }
    }
  }
}
