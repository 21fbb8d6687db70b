/*
 * Creates and removes workspaces through the identity service and has the desktop host reconciled
 * with the state that results. When a change fails, the state is refreshed, and if it shows that
 * the change took effect, the flow goes on as after a success. Removing the current workspace
 * stops the host first and puts its binding back if the workspace turns out to be still there. The
 * later check of a restored session goes through the caller's queue and tells listeners and the
 * host just when the state differs.
 */
import { isDeepStrictEqual } from "node:util";
import { toWorkspaceSlug } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { isBoundedErrorCode } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import type { SerialQueue } from "../../shared/async/serialQueue.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requireService } from "../requestRows.ts";
import {
  desktopWorkspaceBindingChanged,
  drainForSessionEnd,
  reconcileDesktopHostInBackground,
  restoreDesktopWorkspaceBinding,
} from "./hostBinding.ts";
import type { IdentityPort, WorkspaceInput } from "./ports.ts";

type Dependencies = DesktopShellDependencies;

/**
 * `refreshStatus` is optional on the identity port; without it the plain `status` answers, so
 * callers need not tell the two apart.
 */
export async function refreshDesktopIdentityState(dependencies: Dependencies): Promise<DesktopAuthState> {
  const identity = requireService(dependencies, "identity");
  return identity.refreshStatus ? identity.refreshStatus() : identity.status();
}

/** After a failed change only the control plane knows whether it was made all the same. */
async function signedInStateAfterFailure(dependencies: Dependencies): Promise<SignedInState | undefined> {
  // A refresh that fails too becomes undefined, so that callers rethrow the failure of the change
  // itself and not this second one.
  const state = await refreshDesktopIdentityState(dependencies).catch(() => undefined);
  return state?.authenticated ? state : undefined;
}

const workspaceIds = (state: DesktopAuthState) =>
  state.authenticated ? state.workspaces.map(({ id }) => id) : [];

export async function createDesktopWorkspace(
  dependencies: Dependencies,
  input: WorkspaceInput,
): Promise<DesktopAuthState> {
  const identity = requireService(dependencies, "identity");
  // Taken before the call: afterwards an older workspace with the same slug could not be told from
  // the new one.
  const known = workspaceIds(await identity.status());
  const wanted = toWorkspaceSlug(input.slug);
  const follow = (state: DesktopAuthState) => {
    reconcileDesktopHostInBackground(dependencies, state);
    return state;
  };
  try {
    return follow(await identity.createWorkspace(input));
  } catch (failure) {
    const state = await signedInStateAfterFailure(dependencies);
    // With known ids [a] and a refreshed list [a, b], b counts as created if its slug is the
    // wanted one. If a already had that slug, it is skipped, and the failure stands.
    const created = state?.workspaces.find(({ id, slug }) => slug === wanted && !known.includes(id));
    if (state && created && created.id === state.currentWorkspaceId) return follow(state);
    throw failure;
  }
}

/** Stops the host while the workspace that it works for still lets it sign off. */
async function drainWorkspaceBinding(dependencies: Dependencies, before: DesktopAuthState): Promise<void> {
  try {
    await drainForSessionEnd(dependencies);
    // With a supervisor the drain is all that happens here; otherwise the host is disconnected
    // directly.
    if (dependencies.hostSupervisor) return;
    const host = await dependencies.desktopHost?.disconnect();
    // A disconnect can report failure as a state instead of throwing. Turning it into an error
    // makes the catch below restore the binding, and the removal is then not attempted.
    if (host?.state === "failed") {
      const { message = "" } = host;
      throw new Error(isBoundedErrorCode(message) ? message : "DESKTOP_HOST_DISCONNECT_FAILED");
    }
  } catch (failure) {
    await restoreDesktopWorkspaceBinding(dependencies, before);
    throw failure;
  }
}

/** The state once it has a current workspace again, or has none to choose from. */
async function landed(identity: IdentityPort, state: SignedInState): Promise<SignedInState | undefined> {
  if (state.currentWorkspaceId !== undefined || state.workspaces.length === 0) return state;
  // A landing that fails gives undefined, and the caller then rethrows the failure of the removal.
  const landing = await identity.ensureLandingWorkspace?.().catch(() => undefined);
  return landing?.authenticated && landing.currentWorkspaceId !== undefined ? landing : undefined;
}

/** Leaves or deletes a workspace with `operation`. */
export async function removeDesktopWorkspaceBinding(
  dependencies: Dependencies,
  workspaceId: string,
  operation: () => Promise<DesktopAuthState>,
): Promise<DesktopAuthState> {
  const identity = requireService(dependencies, "identity");
  const before = await identity.status();
  // Worked out before the operation, because the state after it no longer names the removed
  // workspace as current.
  const removesCurrent = before.authenticated && before.currentWorkspaceId === workspaceId;
  if (removesCurrent) await drainWorkspaceBinding(dependencies, before);
  const follow = (after: DesktopAuthState) => {
    // After a drain the host must be reconciled even if the binding looks unchanged, or it would
    // stay stopped.
    if (removesCurrent || desktopWorkspaceBindingChanged(before, after)) {
      reconcileDesktopHostInBackground(dependencies, after);
    }
    return after;
  };
  try {
    return follow(await operation());
  } catch (failure) {
    const state = await signedInStateAfterFailure(dependencies);
    if (!state) throw failure;
    // Still listed means not removed: the drained host gets its binding back and the failure goes
    // on. If a was to go and the refreshed list is just [b], the removal did happen, and the code
    // below looks for a workspace to land in.
    if (workspaceIds(state).includes(workspaceId)) {
      if (removesCurrent) await restoreDesktopWorkspaceBinding(dependencies, state);
      throw failure;
    }
    const after = await landed(identity, state);
    if (!after) throw failure;
    return follow(after);
  }
}

/** Verifies a locally restored session with the control plane, once the page has it. */
export function reconcileDesktopIdentityInBackground(
  dependencies: Dependencies,
  identity: IdentityPort,
  restored: DesktopAuthState,
  serializeWorkspaceLifecycle: SerialQueue,
): void {
  const step = serializeWorkspaceLifecycle(async () => {
    // Read when the step runs, not when it is queued, so the comparison uses the state of that
    // moment.
    const state = await identity.status();
    if (isDeepStrictEqual(state, restored)) return;
    dependencies.identityEvents?.changed(state);
    reconcileDesktopHostInBackground(dependencies, state);
  });
  // While it is unreachable, the restored state is used; every request is authorised again anyway.
  void step.catch(() => undefined);
}
