import type {
  ExecutionLocationRollout,
  OriginAssertion,
} from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { sha256Hex, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { DesktopRuntimeIdentitySnapshot } from "../../../shared/runtimeIdentity/snapshot.ts";
import type { DirectExecutionRequest } from "../directExecution.ts";
import type { MachineIdentityStore, RegistrationStore } from "../ports.ts";
import { sameScope } from "../scope.ts";
import {
  SupervisorCore,
  type MetadataProvider,
  type RuntimeIdentityControlPlane,
  type SnapshotListener,
} from "./core.ts";
import { forceRevoke, retireIfIdle, stopCurrent } from "./drain.ts";
import { refreshRuntimeMetadata } from "./heartbeat.ts";
import {
  enqueueDirect,
  requireHeldScope,
  withDaemonRegistration,
  withOriginAssertion,
  type EnqueuedDirectExecution,
  type LentRegistration,
} from "./lending.ts";
import { resolveOptions, type SupervisorOptions } from "./options.ts";
import { reconcile } from "./reconcile.ts";
import { registerCurrent } from "./registration.ts";
import { checkStorage, repair } from "./repair.ts";

export type { EnqueuedDirectExecution, LentRegistration };

type Snapshot = DesktopRuntimeIdentitySnapshot;

/**
 * Registers this desktop as a requester runtime for one owner scope at a time and keeps that registration
 * alive. All asynchronous operations share one serial queue, and their callbacks run inside it: a callback
 * that awaits another operation of the same supervisor waits forever.
 */
export class DesktopRuntimeIdentitySupervisor {
  readonly #core: SupervisorCore;

  constructor(
    controlPlane: RuntimeIdentityControlPlane,
    machineIdentities: MachineIdentityStore,
    registrations: RegistrationStore,
    metadata: MetadataProvider,
    options: SupervisorOptions,
  ) {
    const register = () => registerCurrent(this.#core);
    this.#core = new SupervisorCore(
      { controlPlane, machineIdentities, registrations, metadata, register },
      resolveOptions(options),
    );
  }

  snapshot(): Snapshot {
    return this.#core.snapshot;
  }

  subscribe(listener: SnapshotListener): () => void {
    this.#core.listeners.add(listener);
    return () => void this.#core.listeners.delete(listener);
  }

  reconcile(state: DesktopAuthState): Promise<Snapshot> {
    return this.#run((core) => reconcile(core, state));
  }

  /** The snapshot, after making sure that the stored record still backs it. */
  checkStorage(): Promise<Snapshot> {
    return this.#run(checkStorage);
  }

  repair(state: DesktopAuthState): Promise<Snapshot> {
    return this.#run((core) => repair(core, state));
  }

  /** Announces the current capacity without waiting for the next heartbeat. */
  refreshRuntimeMetadata(): Promise<Snapshot> {
    return this.#run(refreshRuntimeMetadata);
  }

  prepareForQuit(): Promise<Snapshot> {
    return this.#run((core) => stopCurrent(core, "APPLICATION_QUIT"));
  }

  /** Must run before the session's credentials are cleared: the drain authenticates with them. */
  prepareForSessionEnd(): Promise<Snapshot> {
    return this.#run((core) => stopCurrent(core, "SESSION_END"));
  }

  /** True when the scope has been released, false while it must stay. */
  retireIfIdle(canRetire: () => boolean = () => true): Promise<boolean> {
    return this.#core.serialize(() => retireIfIdle(this.#core, canRetire));
  }

  forceRevoke(reasonCode: string): Promise<Snapshot> {
    return this.#run((core) => forceRevoke(core, reasonCode));
  }

  /** Lends a single-use proof that the request with this intent digest was made on this desktop. */
  async withOriginAssertion<Result>(
    workspaceId: string,
    requestIntentDigest: string,
    consume: (assertion: OriginAssertion) => Result | Promise<Result>,
  ): Promise<Result> {
    parse(uuid, workspaceId, "DESKTOP_ORIGIN_WORKSPACE_INVALID");
    parse(sha256Hex, requestIntentDigest, "DESKTOP_ORIGIN_INTENT_INVALID");
    return this.#core.serialize(() =>
      withOriginAssertion(this.#core, workspaceId, requestIntentDigest, consume),
    );
  }

  enqueueDirect(input: DirectExecutionRequest): Promise<EnqueuedDirectExecution> {
    return this.#core.serialize(() => enqueueDirect(this.#core, input));
  }

  /** Lends the registration and its credential for the hand-off to the local host program. */
  async withDaemonRegistration<Result>(
    workspaceId: string,
    consume: (registration: LentRegistration) => Result | Promise<Result>,
  ): Promise<Result> {
    parse(uuid, workspaceId, "DESKTOP_RUNTIME_HANDOFF_WORKSPACE_INVALID");
    return this.#core.serialize(() => withDaemonRegistration(this.#core, workspaceId, consume));
  }

  /** The policy of the last reconcile, never a fresh read: a request must not disagree with the local host. */
  executionLocationRollout(workspaceId: string): Promise<ExecutionLocationRollout> {
    return this.#core.serialize(() => {
      const scope = requireHeldScope(this.#core, workspaceId);
      const { policy } = this.#core;
      if (!policy || !sameScope(policy.scope, scope))
        throw new Error("EXECUTION_LOCATION_POLICY_UNAVAILABLE");
      return policy.rollout;
    });
  }

  /** Not queued, so it is safe inside callbacks. */
  currentExecutionLocationRollout(workspaceId: string): ExecutionLocationRollout | undefined {
    const { policy } = this.#core;
    return policy?.scope.workspaceId === workspaceId ? policy.rollout : undefined;
  }

  #run(operation: (core: SupervisorCore) => Promise<void>): Promise<Snapshot> {
    return this.#core.serialize(async () => {
      await operation(this.#core);
      return this.#core.snapshot;
    });
  }
}
