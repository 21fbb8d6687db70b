import type { DesktopHostSnapshot } from "../hostProgram/snapshot.ts";
import { withUpdateDeadline } from "./deadline.ts";

const FAILURE_CODE = "UPDATE_HOST_DRAIN_FAILED";

/** The host's own drain waits half a minute for running executions. */
const TIMEOUT_MS = 45_000;

interface HostDrainOptions {
  /** On Windows the helper ends every process of the installation, so a host that hangs blocks nothing. */
  readonly allowInstallerProcessCleanupFallback: boolean;
  readonly signal: AbortSignal;
  readonly timeoutMs?: number;
}

/** Stops the local host program before an installation. False when that is left to the installer. */
export async function prepareDesktopHostForUpdate(
  stop: () => Promise<Pick<DesktopHostSnapshot, "state">>,
  { allowInstallerProcessCleanupFallback, signal, timeoutMs = TIMEOUT_MS }: HostDrainOptions,
): Promise<boolean> {
  try {
    const { state } = await withUpdateDeadline(stop, timeoutMs, FAILURE_CODE, signal);
    if (state === "stopped" || state === "externally-managed") return true;
  } catch {
    // Preparations that were called off are no failure of the host.
    signal.throwIfAborted();
  }
  if (allowInstallerProcessCleanupFallback) return false;
  throw new Error(FAILURE_CODE);
}
