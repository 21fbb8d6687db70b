/** How the supervisor names and classifies failures. */
import { isBoundedErrorCode } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopHostSupervisorState } from "../../../shared/hostProgram/doctor.ts";
import type { DesktopRuntimeIdentitySnapshot } from "../../../shared/runtimeIdentity/snapshot.ts";
import type { DesktopHostSnapshot } from "../snapshot.ts";

const OPERATION_FAILED = "DESKTOP_HOST_SUPERVISOR_OPERATION_FAILED";

/**
 * The fragments match anywhere in a code, so PLATFORM_UNSUPPORTED counts through UNSUPPORTED. A
 * new code that contains one of them is no longer retried.
 */
const PERMANENT =
  /AUTH_REQUIRED|TOKEN_INVALID|UNAUTHORIZED|HTTP_401|SCOPE_INVALID|SCOPE_DENIED|OWNERSHIP|BINDING_MISMATCH|CONTROL_DENIED|DRAIN_FAILED|V2_DISABLED|UNSUPPORTED|INCOMPATIBLE/;
/**
 * EXECUTION_LOCATION_POLICY_UNAVAILABLE and RUNTIME_NETWORK_FAILED both match here. A reconcile
 * pass also uses this test to decide whether a running worker may stay.
 */
const AVAILABILITY =
  /POLICY_UNAVAILABLE|NETWORK_FAILED|HTTP_REQUEST_FAILED|SERVICE_UNAVAILABLE|CONNECTION|TIMEOUT|PREVIOUS_BOOT_ACTIVE_LEASES/;

const TERMINAL_IDENTITY_STATES = new Set(["REAUTH_REQUIRED", "OWNERSHIP_CONFLICT", "VERSION_INCOMPATIBLE"]);
const UNUSABLE_CLI_STATES = new Set<unknown>(["missing", "unverified", "version-mismatch"]);

/** Free text may hold paths or secrets; only codes are stored, logged or shown. */
export const safeFailureCode = (value: unknown): string =>
  isBoundedErrorCode(value) ? value : OPERATION_FAILED;

export const safeEvent = (value: unknown): string =>
  isBoundedErrorCode(value) ? value : "SUPERVISOR_EVENT_INVALID";

export function supervisorFailureCode(
  failure: unknown,
  identity: DesktopRuntimeIdentitySnapshot,
  daemon: DesktopHostSnapshot,
): string {
  // Order is precedence: the thrown error first, then the identity's code, then the worker's
  // message. A thrown value that is not an Error puts false in the first place, and the search
  // moves on.
  const candidates = [failure instanceof Error && failure.message, identity.failureCode, daemon.message];
  return candidates.find(isBoundedErrorCode) ?? OPERATION_FAILED;
}

/**
 * Identity and CLI states are tested before the code, so a missing CLI blocks a retry even when
 * the code looks temporary. The fallback code matches no permanent fragment, so an unclassified
 * failure is retried.
 */
export const retryableSupervisorFailure = (
  failure: unknown,
  identity: DesktopRuntimeIdentitySnapshot,
  daemon: DesktopHostSnapshot,
): boolean =>
  !TERMINAL_IDENTITY_STATES.has(identity.state) &&
  !UNUSABLE_CLI_STATES.has(daemon.cliState) &&
  !PERMANENT.test(supervisorFailureCode(failure, identity, daemon));

/** The control plane is out of reach, which tends to pass soon. */
export const availabilityFailure = (code: string): boolean => AVAILABILITY.test(code);

/**
 * The first match wins: a needed sign-in hides an ownership conflict, and that hides a version
 * mismatch. A missing CLI has no state of its own and ends as FAILED.
 */
export function terminalSupervisorState(
  { state }: DesktopRuntimeIdentitySnapshot,
  { cliState, message = "" }: DesktopHostSnapshot,
): DesktopHostSupervisorState {
  if (state === "REAUTH_REQUIRED" || message.includes("AUTH_REQUIRED")) return "REAUTH_REQUIRED";
  if (state === "OWNERSHIP_CONFLICT") return state;
  const isIncompatible =
    state === "VERSION_INCOMPATIBLE" || cliState === "version-mismatch" || message.includes("INCOMPATIBLE");
  return isIncompatible ? "VERSION_INCOMPATIBLE" : "FAILED";
}

/** The manager reports failures in its snapshot; the supervisor needs them thrown. */
export function requireHealthyDaemon(snapshot: DesktopHostSnapshot): DesktopHostSnapshot {
  // Any state but "failed" passes, a running worker included, so a caller that needs a stopped one
  // must test for that too.
  if (snapshot.state !== "failed") return snapshot;
  throw new Error(
    isBoundedErrorCode(snapshot.message) ? snapshot.message : "DESKTOP_HOST_SUPERVISOR_DAEMON_FAILED",
  );
}
