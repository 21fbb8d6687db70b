import { failureChain } from "@corvane/client-sdk/failures.ts";
import type { DesktopAuthState } from "../../shared/authState.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requireService } from "../requestRows.ts";
import { refusesToken } from "./auth/failures.ts";
import {
  drainForSessionEnd,
  emitManagedHostChanged,
  reconcileDesktopHostInBackground,
} from "./hostBinding.ts";
import { refreshDesktopIdentityState } from "./workspaceLifecycle.ts";

/**
 * The session may have been ended elsewhere, and any request may be the first to hear of it. Its page then
 * learns that nobody is signed in. Whoever still is has a new token by then and can try again.
 */
export async function noticeEndedSession<Result>(
  dependencies: DesktopShellDependencies,
  request: () => Promise<Result>,
): Promise<Result> {
  try {
    return await request();
  } catch (failure) {
    if (!failureChain(failure).some(refusesToken)) throw failure;
    const state = await refreshDesktopIdentityState(dependencies).catch(() => undefined);
    if (state?.authenticated !== false) throw failure;
    reconcileDesktopHostInBackground(dependencies, state);
    throw new Error("DESKTOP_AUTH_EXPIRED", { cause: failure });
  }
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
      // The refusal is what the user must hear of.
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
