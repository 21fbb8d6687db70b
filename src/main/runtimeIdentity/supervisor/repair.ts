/*
 * Replaces a damaged registration record or machine key with a fresh registration, and separately
 * rechecks the stored record while the snapshot says READY. A repair first finds out which of the
 * two is unusable, and changes nothing until that is known. It then stops the heartbeat, ends the
 * old registration, removes the record, sets a bad key aside and registers again. The order
 * matters: the record goes only once the old registration has no active lease.
 */
import { isTerminalReadiness } from "@corvane/client-sdk/runtimeIdentity/readiness.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import {
  failureCode,
  isDamagedMachineIdentity,
  isDamagedRegistration,
  isRegistrationNotFound,
} from "../errors.ts";
import { runtimeScopeFromAuthState, sameScope, type RuntimeIdentityScope } from "../scope.ts";
import type { SupervisorCore } from "./core.ts";
import { registerCurrent } from "./registration.ts";

export async function checkStorage(core: SupervisorCore): Promise<void> {
  // The load publishes a missing or damaged record.
  if (core.scope && core.snapshot.state === "READY")
    await core.loadRegistration(core.scope).catch(() => null);
}

/** Ends the registration whose record or key is damaged, unless work still runs under it. */
async function drainKnownRegistration(core: SupervisorCore, scope: RuntimeIdentityScope): Promise<void> {
  const { knownRegistration: known, controlPlane } = core;
  if (!known || !sameScope(known.scope, scope)) return;
  try {
    const read = await controlPlane.registrationSnapshot(scope, known.registrationId);
    // With active leases or a terminal readiness no drain is sent and the view just read is judged
    // below: 2 leases throw, while a terminal registration with 0 passes.
    const view =
      read.activeLeaseCount > 0 || isTerminalReadiness(read.readiness)
        ? read
        : await controlPlane.drain(scope, known.registrationId, read.resourceVersion);
    if (view.activeLeaseCount > 0 || !isTerminalReadiness(view.readiness)) {
      throw new Error("RUNTIME_IDENTITY_REPAIR_ACTIVE_LEASES");
    }
  } catch (error) {
    // A registration that the control plane doesn't know needs no ending. Other failures stop the
    // repair before the record or key is touched.
    if (!isRegistrationNotFound(error)) throw error;
  }
}

async function hasDamagedKey(
  { machineIdentities }: SupervisorCore,
  scope: RuntimeIdentityScope,
): Promise<boolean> {
  try {
    await machineIdentities.loadOrCreate(scope);
    return false;
  } catch (error) {
    if (!isDamagedMachineIdentity(error)) throw error;
    return true;
  }
}

/** Registers anew in place of an unusable record or key. A new key makes this computer a new runtime. */
export async function repair(core: SupervisorCore, state: DesktopAuthState): Promise<void> {
  const scope = runtimeScopeFromAuthState(state);
  if (!scope || !core.holds(scope)) throw new Error("DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED");
  const { registrations } = core;
  if (!registrations.quarantine) throw new Error("IPC_CAPABILITY_UNAVAILABLE");
  // Damage yields undefined here and the repair goes on; another load failure leaves before the
  // heartbeat stops.
  const soundRecord = await core.loadRegistration(scope).catch((error: unknown) => {
    if (!isDamagedRegistration(error)) throw error;
  });
  const needsKey = await hasDamagedKey(core, scope);
  if (soundRecord && !needsKey) throw new Error("RUNTIME_IDENTITY_REPAIR_NOT_REQUIRED");
  core.heartbeat.stop();
  try {
    // Here only the key is bad. Without this note the drain could find no known registration for
    // the scope and would silently skip it.
    if (soundRecord) core.knownRegistration = { scope, registrationId: soundRecord.summary.registrationId };
    await drainKnownRegistration(core, scope);
    await (soundRecord ? registrations.clear(scope) : registrations.quarantine(scope));
    if (needsKey) await core.machineIdentities.quarantine?.(scope);
    core.rotateProcessBootId();
    await registerCurrent(core);
    const { snapshot } = core;
    if (snapshot.state !== "READY")
      throw new Error(snapshot.failureCode ?? "DESKTOP_RUNTIME_IDENTITY_NOT_READY");
  } catch (error) {
    core.fail(failureCode(error, "RUNTIME_IDENTITY_REPAIR_FAILED"));
    throw error;
  }
}
