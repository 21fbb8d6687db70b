import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopManagedHostSnapshot } from "../../shared/hostProgram/managedHost.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import type { DesktopHostSnapshot } from "../hostProgram/snapshot.ts";

/**
 * Keeps the local host bound to whoever is signed in, where they work now. The host supervisor sees to
 * host and runtime identity; without one each is notified separately.
 */

type Dependencies = DesktopShellDependencies;

/** What pages may know of the host: neither whose it is nor how it runs. */
export function managedHostSnapshot(
  { state, cliState, pid, runtimeId, binding }: DesktopHostSnapshot,
  fallbackWorkspaceId?: string,
): DesktopManagedHostSnapshot {
  const workspaceId = binding?.workspaceId ?? fallbackWorkspaceId;
  return {
    state,
    ...(cliState !== undefined && { cliState }),
    ...(pid !== undefined && { pid }),
    ...(runtimeId !== undefined && { runtimeId }),
    ...(workspaceId !== undefined && { workspaceId }),
  };
}

/** Only a hint to pages: the change has happened whether or not they receive it. */
export function emitManagedHostChanged(
  { desktopHostEvents }: Dependencies,
  snapshot: DesktopManagedHostSnapshot,
): void {
  try {
    desktopHostEvents?.changed(snapshot);
  } catch {
    // The window is going away.
  }
}

export function desktopWorkspaceBindingChanged(before: DesktopAuthState, after: DesktopAuthState): boolean {
  if (!before.authenticated || !after.authenticated) return before.authenticated !== after.authenticated;
  return before.actorId !== after.actorId || before.currentWorkspaceId !== after.currentWorkspaceId;
}

function bindHost(
  { hostSupervisor, desktopHost, runtimeIdentity }: Dependencies,
  state: DesktopAuthState,
): Promise<unknown> {
  if (hostSupervisor) return hostSupervisor.reconcile(state);
  return Promise.all([desktopHost?.reconcile(state), runtimeIdentity?.reconcile(state)]);
}

/** For changes that are done only once the host follows them. */
export async function reconcileDesktopHost(
  dependencies: Dependencies,
  statePromise: Promise<DesktopAuthState>,
): Promise<DesktopAuthState> {
  const state = await statePromise;
  await bindHost(dependencies, state);
  return state;
}

/** Binds the host again to what it was drained from, as far as that still works. */
export async function restoreDesktopWorkspaceBinding(
  dependencies: Dependencies,
  state: DesktopAuthState,
): Promise<void> {
  await bindHost(dependencies, state).catch(() => undefined);
}

function isServing(host: DesktopHostSnapshot | undefined, state: DesktopAuthState): boolean {
  if (!state.authenticated || state.currentWorkspaceId === undefined) return host?.state === "stopped";
  const { binding } = host ?? {};
  return (
    (host?.state === "running" || host?.state === "externally-managed") &&
    binding?.actorId === state.actorId &&
    binding.workspaceId === state.currentWorkspaceId
  );
}

/**
 * For changes that a page must not wait for: binding the host can take half a minute. Pages are notified of how it
 * goes; nothing is announced for a host that serves this state already, as pages poll it constantly.
 */
export function reconcileDesktopHostInBackground(dependencies: Dependencies, state: DesktopAuthState): void {
  const { hostSupervisor, desktopHost, runtimeIdentity } = dependencies;
  const host = hostSupervisor ?? desktopHost;
  if (host?.isSettled?.(state)) return;
  const workspaceId = state.authenticated ? state.currentWorkspaceId : undefined;
  const target = workspaceId === undefined ? {} : { workspaceId };
  const emit = (snapshot: DesktopManagedHostSnapshot) => emitManagedHostChanged(dependencies, snapshot);
  if (host) {
    if (!isServing(host.snapshot?.(), state)) {
      emit({ state: workspaceId === undefined ? "stopping" : "starting", ...target });
    }
    const follow = async () => {
      try {
        emit(managedHostSnapshot(await host.reconcile(state), workspaceId));
      } catch {
        emit({ state: "failed", ...target });
      }
    };
    setImmediate(() => void follow());
  }
  if (!hostSupervisor) void runtimeIdentity?.reconcile(state).catch(() => undefined);
}

/** Stops all that runs in the session's name. Must come before its credentials end. */
export async function drainForSessionEnd({ hostSupervisor, runtimeIdentity }: Dependencies): Promise<void> {
  if (hostSupervisor) {
    await hostSupervisor.prepareForSessionEnd();
    return;
  }
  const drained = await runtimeIdentity?.prepareForSessionEnd?.();
  if (drained && drained.state !== "STOPPED") {
    throw new Error(drained.failureCode ?? "DESKTOP_RUNTIME_IDENTITY_DRAIN_FAILED");
  }
}
