/*
 * Carries a reconcile request through its attempts and waits until it succeeds, fails for good or
 * is refused by an open circuit. Each step is written to the core's status record, where the
 * caller finds the outcome, because the returned snapshot shows the daemon alone. Only an
 * interruption or an unexpected error leaves as a throw.
 */
import { isRunning, type DesktopHostSnapshot } from "../snapshot.ts";
import { bindingFromAuth, circuitKeyFromAuth, type SupervisorCore } from "./core.ts";
import { stopForSessionEnd } from "./drains.ts";
import { availabilityFailure, terminalSupervisorState } from "./failures.ts";
import { reconcileOnce, type ReconcileRequest } from "./reconcilePass.ts";

/**
 * Spreads the delay between 75% and 125%, with the random value clamped to 0 to 1: 1000 ms with
 * 0.2 becomes 1000 * 0.85 = 850 ms.
 */
const jitteredDelay = (delay: number, random: number): number =>
  Math.round(delay * (0.75 + 0.5 * Math.min(1, Math.max(0, random))));

function giveUp({ daemon, identity, settings, status, circuit }: SupervisorCore, failure: unknown): void {
  const failureCode = status.codeOf(failure);
  const attempt = settings.retryDelaysMs.length + 1;
  if (!status.isRetryable(failure)) {
    const state = terminalSupervisorState(identity.snapshot(), daemon.snapshot());
    status.transition(state, "RECONCILE_FAILED", { attempt, failureCode });
    return;
  }
  const openMs = availabilityFailure(failureCode)
    ? settings.availabilityCircuitOpenMs
    : settings.circuitOpenMs;
  // Automatic recovery derives its next timer from this time, so it is set before the transition
  // that announces it.
  circuit.openUntil = settings.now() + openMs;
  status.transition("CIRCUIT_OPEN", "CIRCUIT_OPENED", { attempt, failureCode, retryAt: circuit.openUntil });
}

/** A failed reconcile resolves too: its outcome is in the health record. */
export async function reconcileWithRetry(
  core: SupervisorCore,
  request: ReconcileRequest,
): Promise<DesktopHostSnapshot> {
  const { daemon, identity, settings, status, circuit } = core;
  const { state, check } = request;
  const desired = bindingFromAuth(state);
  if (!circuit.admits(circuitKeyFromAuth(state), settings.now())) {
    const details = { attempt: 0, failureCode: status.lastFailureCode, retryAt: circuit.openUntil };
    status.transition("CIRCUIT_OPEN", "CIRCUIT_REJECTED", details);
    return daemon.snapshot();
  }

  for (let attempt = 1; ; attempt += 1) {
    check();
    status.transition(desired ? "REGISTERING_IDENTITY" : "DRAINING", "RECONCILE_STARTED", { attempt });
    try {
      const snapshot = desired
        ? await reconcileOnce(core, request, desired)
        : await stopForSessionEnd(core, "AUTHENTICATION_ENDED");
      check();
      // Cleared before the transition below, because a health record without a code of its own
      // takes over this one.
      status.lastFailureCode = undefined;
      status.activeBinding = desired;
      if (!desired) return snapshot;
      const settled = isRunning(snapshot) ? "READY" : "STOPPED";
      const isDraining = identity.snapshot().readiness === "DRAINING";
      status.transition(isDraining ? "DRAINING" : settled, "RECONCILE_SUCCEEDED", { attempt });
      return snapshot;
    } catch (failure) {
      // Comes first so that an interruption leaves the loop instead of being recorded as a failure
      // and retried.
      check();
      const failureCode = (status.lastFailureCode = status.codeOf(failure));
      // With delays [1000, 5000], attempts 1 and 2 are followed by a wait; attempt 3 finds no
      // delay and gives up.
      const nominal = settings.retryDelaysMs[attempt - 1];
      if (nominal === undefined || !status.isRetryable(failure)) {
        giveUp(core, failure);
        return daemon.snapshot();
      }
      const delay = jitteredDelay(nominal, settings.random());
      const retryAt = settings.now() + delay;
      status.transition("DEGRADED", "RECONCILE_RETRY_SCHEDULED", { attempt, failureCode, retryAt });
      // An interruption ends the wait at once, not after the full delay.
      await Promise.race([settings.wait(delay), core.interruption.promise]);
    }
  }
}
