import { waitForSettlement } from "../../../shared/async/waitFor.ts";
import { desktopRequesterV2Enabled } from "../../runtimeIdentity/policy.ts";
import { isRunning, type DesktopHostSnapshot } from "../snapshot.ts";
import { ANONYMOUS_CIRCUIT_KEY, type SupervisorCore } from "./core.ts";

/** A failing step of a drain is noted, and the drain goes on from the adapter's current snapshot. */
async function attempt<Snapshot>(
  { status }: SupervisorCore,
  adapter: { snapshot(): Snapshot },
  step: Promise<Snapshot>,
): Promise<{ snapshot: Snapshot; threw: boolean }> {
  try {
    return { snapshot: await step, threw: false };
  } catch (failure) {
    status.lastFailureCode = status.codeOf(failure);
    return { snapshot: adapter.snapshot(), threw: true };
  }
}

/** Drains the registration and unbinds the host. Publishes nothing: the sign-out reports the final state. */
export async function stopForSessionEnd(
  core: SupervisorCore,
  reason: "AUTHENTICATION_ENDED" | "DISCONNECT" | "SESSION_END",
): Promise<DesktopHostSnapshot> {
  const { daemon, identity, status, circuit } = core;
  const fallbackCode = "DESKTOP_HOST_SUPERVISOR_DRAIN_FAILED";
  status.transition("DRAINING", "SESSION_DRAIN_STARTED");
  const drained = await attempt(core, identity, identity.prepareForSessionEnd());
  const { snapshot, threw } = await attempt(core, daemon, daemon.disconnect());
  const failureCode = snapshot.state === "failed" ? (status.lastFailureCode ?? fallbackCode) : undefined;
  status.transition(failureCode ? "DEGRADED" : "STOPPED", `SESSION_DRAIN_${reason}`, { failureCode });
  if (threw || failureCode)
    throw new Error(status.lastFailureCode ?? drained.snapshot.failureCode ?? fallbackCode);
  status.activeBinding = undefined;
  circuit.reset(ANONYMOUS_CIRCUIT_KEY);
  return snapshot;
}

/** Only a legacy host may outlive the application; a requester worker is always stopped. */
async function preserveBackgroundHost({
  daemon,
  identity,
  status,
}: SupervisorCore): Promise<DesktopHostSnapshot | undefined> {
  const preferences = await daemon.getPreferences().catch(() => undefined);
  const { requesterRuntime, binding } = daemon.snapshot();
  const workspaceId = (status.activeBinding ?? binding)?.workspaceId;
  const rollout =
    workspaceId === undefined ? undefined : identity.currentExecutionLocationRollout(workspaceId);
  const isRequesterV2 = requesterRuntime || desktopRequesterV2Enabled(rollout, identity.snapshot().platform);
  if (!preferences || preferences.autoStop || isRequesterV2) return undefined;
  const background = await daemon.prepareForQuit();
  if (!isRunning(background)) return undefined;
  status.transition("READY", "QUIT_BACKGROUND_RUNTIME_PRESERVED");
  await status.flushLog();
  status.publish(background);
  return background;
}

/** For work that is nearly done. The rest must be handed back while the worker can still reach the platform. */
const QUIT_DRAIN_WAIT_MS = 4000;

/** Drains the registration and stops the host, which keeps its binding. */
export async function stopForQuit(
  core: SupervisorCore,
  reason: "APPLICATION_QUIT" | "MANUAL_STOP",
): Promise<DesktopHostSnapshot> {
  const { daemon, identity, status } = core;
  const fallbackCode = "DESKTOP_HOST_SUPERVISOR_SHUTDOWN_FAILED";
  const background = reason === "APPLICATION_QUIT" && (await preserveBackgroundHost(core));
  if (background) return background;
  status.transition("DRAINING", "QUIT_DRAIN_STARTED");
  const draining = attempt(core, identity, identity.prepareForQuit());
  await (reason === "APPLICATION_QUIT" ? waitForSettlement(draining, QUIT_DRAIN_WAIT_MS) : draining);
  const { snapshot, threw } = await attempt(core, daemon, daemon.shutdown());
  const drained = await draining;
  const failureCode = snapshot.state === "failed" ? (status.lastFailureCode ?? fallbackCode) : undefined;
  const settled = isRunning(snapshot) ? "READY" : "STOPPED";
  status.transition(failureCode ? "DEGRADED" : settled, `QUIT_DRAIN_${reason}`, { failureCode });
  await status.flushLog();
  if (threw || failureCode)
    throw new Error(status.lastFailureCode ?? drained.snapshot.failureCode ?? fallbackCode);
  status.activeBinding = undefined;
  status.publish(snapshot);
  return snapshot;
}
