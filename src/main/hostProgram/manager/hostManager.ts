/*
 * Runs the operations on the local host one at a time and answers each with a snapshot. An
 * operation typically inspects the port, compares the binding found with the signed-in one, then
 * stops, registers, binds or starts as needed; a start counts only once an inspection confirms it.
 * The steps share #snapshot, which transitions and inspections overwrite, and the failure handler
 * in #enqueue reads it to decide whether a start may still succeed. Preferences and logs do not
 * pass through this queue.
 */
import { CLI_DEVICE_NOT_CONFIGURED } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import { sleep } from "../../../shared/async/sleep.ts";
import type { DesktopHostPreferences } from "../../../shared/hostProgram/preferences.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { AccessTokenSource } from "../../runtimeIdentity/ports.ts";
import { START_ABANDONED, type DesktopHostPort, type HostEndpoints } from "../hostPort.ts";
import {
  isForeignBinding,
  isStarted,
  mayBeRunning,
  requesterRuntimeIdentity,
  sameBinding,
  sameRequesterRuntime,
  signedInBinding,
  type DesktopHostSnapshot,
  type HostBinding,
  type RequesterRuntimeIdentity,
} from "../snapshot.ts";
import { withDaemonCredentials, type LentRegistrations } from "./credentials.ts";
import { HostPreferences, type DesktopHostPreferencesStore } from "./preferences.ts";

/**
 * Waits between inspections, not times since the start: the inspections fall at about 0, 250, 1000
 * and 2500 ms, plus the time they take themselves.
 */
const START_VERIFICATION_DELAYS_MS = [0, 250, 750, 1500];
/**
 * Counted from the end of a successful registration. Until it has passed, a repair for the same
 * binding does nothing.
 */
const REGISTRATION_SETTLE_MS = 30_000;

/** `reconcile` is automatic and honours `autoStart`; the other two are the user's. */
export type ReconcileAction = "reconcile" | "start" | "restart";

function requireBinding(auth: DesktopAuthState): HostBinding {
  const binding = signedInBinding(auth);
  if (!binding) throw new Error("DESKTOP_HOST_AUTH_REQUIRED");
  return binding;
}

/**
 * Keeps the local host in line with the signed-in account. Queued operations never reject: a failure
 * becomes a `failed` snapshot, and leaves the registration in place.
 */
export class DesktopHostManager {
  readonly #port: DesktopHostPort;
  readonly #accessTokens: AccessTokenSource;
  readonly #endpoints: HostEndpoints;
  readonly #preferences: HostPreferences;
  readonly #now: () => number;
  readonly #operations = createSerialQueue();
  #snapshot: DesktopHostSnapshot = { state: "stopped" };
  /**
   * Limits how often a repair registers. Unlike the confirmed binding, it is not cleared by a
   * sign-out or a disconnect.
   */
  #lastRegistration: { binding: HostBinding; at: number } | undefined;
  /** Registered with the current login during this run of the application. */
  #confirmedBinding: HostBinding | undefined;

  constructor(
    port: DesktopHostPort,
    accessTokens: AccessTokenSource,
    endpoints: HostEndpoints,
    preferences?: DesktopHostPreferencesStore,
    now: () => number = Date.now,
  ) {
    this.#port = port;
    this.#accessTokens = accessTokens;
    this.#endpoints = endpoints;
    this.#preferences = new HostPreferences(preferences);
    this.#now = now;
  }

  /** For whoever is about to stop the host: it waits for no worker that is still starting. */
  abandonStart(): void {
    this.#port.abandonStart?.();
  }

  /** During an operation it shows the step in progress. */
  snapshot(): DesktopHostSnapshot {
    return this.#snapshot;
  }

  inspect(): Promise<DesktopHostSnapshot> {
    return this.#enqueue(() => this.#inspect());
  }

  reconcile(auth: DesktopAuthState): Promise<DesktopHostSnapshot> {
    return this.#enqueue(() => this.#reconcile(auth, false));
  }

  start(auth: DesktopAuthState): Promise<DesktopHostSnapshot> {
    return this.#enqueue(() => this.#reconcile(auth, true));
  }

  restart(auth: DesktopAuthState): Promise<DesktopHostSnapshot> {
    return this.#enqueue(async () => {
      // Checked inside the queued operation, so that a signed-out account gives a failed snapshot
      // and not a rejected promise.
      const desired = requireBinding(auth);
      const { state, binding } = await this.#inspect();
      if (state === "externally-managed") throw new Error("DESKTOP_HOST_EXTERNAL_CONTROL_DENIED");
      // A restart never registers or rebinds, so a host that is unbound or bound elsewhere is
      // refused before anything is stopped.
      if (!sameBinding(binding, desired)) throw new Error("DESKTOP_HOST_BINDING_MISMATCH");
      await this.#stop();
      await this.#start(desired, "DESKTOP_HOST_RESTART_VERIFICATION_FAILED");
    });
  }

  reconcileRequesterRuntime(
    auth: DesktopAuthState,
    registration: LentRegistrations,
    action: ReconcileAction,
  ): Promise<DesktopHostSnapshot> {
    // Taken outside the operation because the failure handler needs it too: a late start counts
    // only if the running worker has this very identity.
    const expected = requesterRuntimeIdentity(registration);
    return this.#enqueue(async () => {
      const desired = { actorId: registration.actorId, workspaceId: registration.workspaceId };
      if (!sameBinding(signedInBinding(auth), desired)) {
        throw new Error("DESKTOP_RUNTIME_HANDOFF_BINDING_MISMATCH");
      }
      const verify = () => this.#verifyRunning(desired, "DESKTOP_RUNTIME_HANDOFF_START_FAILED", expected);
      const observed = await this.#inspect();
      if (observed.state === "externally-managed") {
        throw new Error("DESKTOP_RUNTIME_HANDOFF_EXTERNAL_CONTROL_DENIED");
      }
      // A worker is kept only if all four hold. An unknown desired version counts as a match;
      // version 1.0.0 with 1.1.0 desired does not, and the worker is replaced.
      const matches =
        isStarted(observed) &&
        sameBinding(observed.binding, desired) &&
        sameRequesterRuntime(observed.requesterRuntime, expected) &&
        (observed.desiredVersion === undefined || observed.version === observed.desiredVersion);
      if (matches && action !== "restart") {
        // A matching worker that is still starting is waited for, not started a second time.
        if (observed.state === "starting") await verify();
        return;
      }
      if (mayBeRunning(observed)) {
        this.#snapshot = { ...observed, state: "stopping" };
        await this.#port.stop();
        // The binding check below reads #snapshot, so it has to show what the port reports after
        // the stop.
        await this.#inspect();
      }
      if (!sameBinding(this.#snapshot.binding, desired)) {
        await this.#port.bindRequesterRuntime(desired);
        await this.#inspect();
      }
      // With autoStart off, an automatic reconcile has by now stopped a worker that no longer
      // matches and bound the host, but it starts nothing in its place.
      if (action === "reconcile" && !(await this.#preferences.load()).autoStart) return;
      // Has to come before the port call: if that call rejects, this state and binding are what
      // allow #enqueue to wait for a late start.
      this.#enter("starting", desired, expected);
      // The port's promise is returned into the loans, so they last until the port has finished.
      // The verification needs no credential and runs after them.
      await withDaemonCredentials(registration, this.#endpoints.serverUrl, (primary, additional) =>
        this.#port.startRequesterRuntime(
          additional.length > 0 ? { ...primary, additionalRegistrations: additional } : primary,
        ),
      );
      await verify();
    }, expected);
  }

  /** Registers the same machine again and restarts the host with the new credential. */
  repairRegistration(auth: DesktopAuthState): Promise<DesktopHostSnapshot> {
    return this.#enqueue(async () => {
      const desired = requireBinding(auth);
      const observed = await this.#inspect();
      if (observed.state === "externally-managed") return;
      // A missing or different binding needs the full path. The private method is called because
      // the public one would queue behind this operation, and awaiting it here would never end.
      if (!sameBinding(observed.binding, desired)) return this.#reconcile(auth, true);
      const last = this.#lastRegistration;
      if (last && sameBinding(last.binding, desired) && this.#now() - last.at < REGISTRATION_SETTLE_MS)
        return;
      if (mayBeRunning(observed)) await this.#stop();
      await this.#register(desired);
      await this.#start(desired, "DESKTOP_HOST_REPAIR_VERIFICATION_FAILED");
    });
  }

  disconnect(): Promise<DesktopHostSnapshot> {
    return this.#enqueue(async () => {
      const { state, binding } = await this.#inspect();
      if (state === "externally-managed") return;
      // Without a binding there is nothing to remove, and the port is not asked to disconnect.
      if (!binding) {
        this.#snapshot = { state: "stopped" };
        return;
      }
      await this.#disconnect();
      // Skipped when the disconnect throws, so the login then still counts as confirmed.
      this.#confirmedBinding = undefined;
    });
  }

  shutdown(): Promise<DesktopHostSnapshot> {
    return this.#enqueue(async () => this.#stopPreservingRegistration(await this.#inspect()));
  }

  prepareForQuit(): Promise<DesktopHostSnapshot> {
    return this.#enqueue(async () => {
      // With autoStop off nothing is inspected or stopped, and the caller gets the last known
      // snapshot.
      if ((await this.#preferences.load()).autoStop)
        await this.#stopPreservingRegistration(await this.#inspect());
    });
  }

  getPreferences(): Promise<DesktopHostPreferences> {
    return this.#preferences.loadAfterSaves();
  }

  setPreferences(preferences: DesktopHostPreferences): Promise<DesktopHostPreferences> {
    return this.#preferences.save(preferences);
  }

  logs(): Promise<string> {
    return this.#port.logs();
  }

  async openLogFile(): Promise<void> {
    if (!this.#port.openLogFile) throw new Error("DESKTOP_HOST_LOG_FILE_UNAVAILABLE");
    await this.#port.openLogFile();
  }

  #enqueue(
    operation: () => Promise<unknown>,
    expected?: RequesterRuntimeIdentity,
  ): Promise<DesktopHostSnapshot> {
    return this.#operations(async () => {
      try {
        await operation();
      } catch (failure) {
        // A start can fail or time out while the host still comes up.
        const isAbandoned = failure instanceof Error && failure.message === START_ABANDONED;
        // If the port's start rejects, #snapshot still says "starting", and one round of
        // inspections follows. After a failed verification a second round follows only if
        // #snapshot still says "starting"; a host last seen stopped fails at once.
        const mayComeUp = this.#snapshot.state === "starting" && !isAbandoned;
        const starting = mayComeUp ? this.#snapshot.binding : undefined;
        if (starting && (await this.#recoverRunning(starting, expected))) return this.#snapshot;
        // Read after the recovery, whose inspections replace #snapshot, so the failed snapshot
        // carries the latest cliState and binding.
        const { cliState, binding } = this.#snapshot;
        const message = (failure instanceof Error && failure.message) || "DESKTOP_HOST_OPERATION_FAILED";
        this.#snapshot = present({ state: "failed", cliState, binding, message });
      }
      return this.#snapshot;
    });
  }

  async #reconcile(auth: DesktopAuthState, forceStart: boolean): Promise<void> {
    const observed = await this.#inspect();
    if (observed.state === "externally-managed") return;
    const desired = signedInBinding(auth);
    if (!desired) {
      // Makes the next login register again, even for the same account and workspace.
      this.#confirmedBinding = undefined;
      return this.#stopPreservingRegistration(observed);
    }
    // A requester worker gives way to an ordinary registration here. Registering confirms the
    // binding, so the check further down does not normally register a second time.
    if (observed.requesterRuntime) {
      if (isStarted(observed)) await this.#port.stop();
      await this.#register(desired);
      await this.#inspect();
    }
    // Disconnecting leaves #snapshot without a binding, so the next check is certain to ask for a
    // registration. A move from w1 to w2 thus gives a disconnect, then a register.
    if (isForeignBinding(this.#snapshot.binding, desired)) await this.#disconnect();
    if (await this.#needsRegistration(desired)) {
      if (mayBeRunning(this.#snapshot)) await this.#stop();
      await this.#register(desired);
    }
    // Registering does not tell whether the host runs, so the port is asked again before anything
    // is started.
    const { state } = await this.#inspect();
    if (state === "externally-managed" || state === "running") return;
    if (forceStart || (await this.#preferences.load()).autoStart) {
      await this.#start(desired, "DESKTOP_HOST_START_VERIFICATION_FAILED");
    }
  }

  /**
   * Judges by the latest #snapshot, so it must follow an inspection or a transition.
   */
  async #needsRegistration(desired: HostBinding): Promise<boolean> {
    const configured = (await this.#port.deviceConfigured?.()) ?? true;
    const { state, binding, message } = this.#snapshot;
    if (!binding || !configured) return true;
    // Other failures are left to a new start, since registering again is meant only for a device
    // that is not configured.
    if (state === "failed") return message === CLI_DEVICE_NOT_CONFIGURED;
    // A running host keeps its registration even if this run of the application did not make it. A
    // stopped one is registered again unless the current login is already confirmed.
    return state !== "running" && !sameBinding(this.#confirmedBinding, desired);
  }

  async #inspect(): Promise<DesktopHostSnapshot> {
    // If the inspection rejects, the previous snapshot stays.
    this.#snapshot = await this.#port.inspect();
    return this.#snapshot;
  }

  #enter(
    state: DesktopHostSnapshot["state"],
    binding?: HostBinding,
    requesterRuntime?: RequesterRuntimeIdentity,
  ) {
    // Built anew, not merged: pid, version and message are dropped, and a binding that is not
    // passed is gone.
    this.#snapshot = present({ state, cliState: this.#snapshot.cliState, binding, requesterRuntime });
  }

  async #register(binding: HostBinding): Promise<void> {
    this.#enter("registering", binding);
    await this.#port.register({
      ...binding,
      accessToken: await this.#accessTokens.load(),
      ...this.#endpoints,
    });
    // Reached only after both the token load and the port call succeed, so a failed registration
    // neither confirms the binding nor begins the 30-second pause.
    this.#confirmedBinding = binding;
    this.#lastRegistration = { binding, at: this.#now() };
  }

  async #start(binding: HostBinding, failureCode: string): Promise<void> {
    this.#enter("starting", binding);
    await this.#port.start();
    await this.#verifyRunning(binding, failureCode);
  }

  async #stop(): Promise<void> {
    this.#enter("stopping", this.#snapshot.binding);
    await this.#port.stop();
  }

  async #disconnect(): Promise<void> {
    this.#enter("stopping", this.#snapshot.binding);
    await this.#port.disconnect();
    this.#enter("stopped");
  }

  async #stopPreservingRegistration(observed: DesktopHostSnapshot): Promise<void> {
    if (observed.state === "externally-managed") return;
    if (mayBeRunning(observed)) await this.#stop();
    // Also entered when nothing had to be stopped. The observed binding is carried over because
    // the registration remains.
    this.#enter("stopped", observed.binding);
  }

  async #verifyRunning(binding: HostBinding, failureCode: string, expected?: RequesterRuntimeIdentity) {
    if (!(await this.#recoverRunning(binding, expected))) throw new Error(failureCode);
  }

  async #recoverRunning(
    binding: HostBinding,
    expected: RequesterRuntimeIdentity | undefined,
  ): Promise<boolean> {
    for (const delay of START_VERIFICATION_DELAYS_MS) {
      if (delay > 0) await sleep(delay);
      // A failing inspection counts as "not running yet", and the remaining delays are still
      // tried.
      const observed = await this.#inspect().catch(() => undefined);
      // A host running for another binding does not count, nor does an externally managed one.
      if (observed?.state !== "running" || !sameBinding(observed.binding, binding)) continue;
      // The worker's identity matters only to callers that expect one; for an ordinary host the
      // binding is enough.
      if (!expected || sameRequesterRuntime(observed.requesterRuntime, expected)) return true;
    }
    return false;
  }
}
