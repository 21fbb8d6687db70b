import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requireService } from "../requestRows.ts";
import { drainForSessionEnd, emitManagedHostChanged } from "./hostBinding.ts";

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
