import { waitForSettlement } from "../../shared/async/waitFor.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requireService, type RequestContext } from "../requestRows.ts";
import {
  drainForSessionEnd,
  emitManagedHostChanged,
  reconcileDesktopHostInBackground,
} from "./hostBinding.ts";

/** Enough to close the registration to new work. Running executions or an outage must not keep a login alive. */
export const SIGN_OUT_DRAIN_WAIT_MS = 3000;

/**
 * Drains the local host while the login can still authenticate that, then ends the login whatever came of it.
 * A drain that is still waiting then fails at its next request, and stops the worker.
 */
export function signOutDesktop({
  dependencies,
  serializeWorkspaceLifecycle,
}: RequestContext): Promise<DesktopAuthState> {
  async function signOut(): Promise<DesktopAuthState> {
    const identity = requireService(dependencies, "identity");
    await Promise.all([
      waitForSettlement(drainForSessionEnd(dependencies), SIGN_OUT_DRAIN_WAIT_MS),
      dependencies.endConversations?.(),
    ]);
    const state = await identity.logout();
    reconcileDesktopHostInBackground(dependencies, state);
    return state;
  }
  const signedOut = signOut();
  // Waits for no earlier step, but holds up later ones: a status poll would start the drained host again.
  serializeWorkspaceLifecycle(() => signedOut).catch(() => undefined);
  return signedOut;
}

/** Ends the account's session with `operation`; a refusal leaves the host working as before. */
export async function endDesktopIdentitySession(
  dependencies: DesktopShellDependencies,
  operation: () => Promise<DesktopAuthState>,
): Promise<DesktopAuthState> {
  const identity = requireService(dependencies, "identity");
  await drainForSessionEnd(dependencies);
  try {
    return await operation();
  } catch (refusal) {
    const { hostSupervisor, runtimeIdentity } = dependencies;
    try {
      await (hostSupervisor ?? runtimeIdentity)?.reconcile(await identity.status());
    } catch {
      // The rejection is the error that the user must see.
    }
    throw refusal;
  }
}

export async function finishDesktopIdentitySession(
  dependencies: DesktopShellDependencies,
  state: DesktopAuthState,
): Promise<void> {
  const { hostSupervisor, desktopHost, runtimeIdentity } = dependencies;
  if (hostSupervisor) emitManagedHostChanged(dependencies, { state: "stopped" });
  else await Promise.all([desktopHost?.disconnect(), runtimeIdentity?.reconcile(state)]);
}
