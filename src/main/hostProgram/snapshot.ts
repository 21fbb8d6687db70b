import { present } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopManagedHostSnapshot } from "../../shared/hostProgram/managedHost.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";

/** Whose host this is. Always taken from the signed-in state, never from a request. */
export interface HostBinding {
  readonly actorId: string;
  readonly workspaceId: string;
}

/** The registration that a worker was started with. */
export interface RequesterRuntimeIdentity {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly logicalRuntimeId: string;
  readonly registrationId: string;
  readonly processBootId: string;
  readonly credentialGeneration: number;
  readonly totalSlots: number;
}

export interface DesktopHostSnapshot {
  readonly state: DesktopManagedHostSnapshot["state"];
  readonly cliState?: DesktopManagedHostSnapshot["cliState"];
  readonly binding?: HostBinding;
  readonly runtimeId?: string;
  readonly pid?: number;
  /** The failure code of a `failed` snapshot. */
  readonly message?: string;
  readonly version?: string;
  readonly desiredVersion?: string;
  readonly executionClaimRetrying?: boolean;
  readonly requesterRuntime?: RequesterRuntimeIdentity;
}

export function signedInBinding(state: DesktopAuthState): HostBinding | undefined {
  if (!state.authenticated || !state.currentWorkspaceId) return undefined;
  return { actorId: state.actorId, workspaceId: state.currentWorkspaceId };
}

/** A missing binding never matches. */
export const sameBinding = (one: HostBinding | undefined, other: HostBinding | undefined): boolean =>
  !!one && !!other && one.actorId === other.actorId && one.workspaceId === other.workspaceId;

/** Whether there is a binding, and it is not the expected one. */
export const isForeignBinding = (binding: HostBinding | undefined, expected: HostBinding): boolean =>
  binding !== undefined && !sameBinding(binding, expected);

export const requesterRuntimeIdentity = (source: RequesterRuntimeIdentity): RequesterRuntimeIdentity => ({
  tenantId: source.tenantId,
  workspaceId: source.workspaceId,
  logicalRuntimeId: source.logicalRuntimeId,
  registrationId: source.registrationId,
  processBootId: source.processBootId,
  credentialGeneration: source.credentialGeneration,
  totalSlots: source.totalSlots,
});

export const sameRequesterRuntime = (
  one: RequesterRuntimeIdentity | undefined,
  other: RequesterRuntimeIdentity,
): boolean =>
  !!one && JSON.stringify(requesterRuntimeIdentity(one)) === JSON.stringify(requesterRuntimeIdentity(other));

export const isRunning = ({ state }: DesktopHostSnapshot): boolean =>
  state === "running" || state === "externally-managed";

export const isStarted = ({ state }: DesktopHostSnapshot): boolean =>
  state === "running" || state === "starting";

/** A bound host that failed may still have a process. */
export const mayBeRunning = (snapshot: DesktopHostSnapshot): boolean =>
  isStarted(snapshot) || (snapshot.state === "failed" && snapshot.binding !== undefined);

/** The fixed key order lets equal snapshots be recognised by their JSON. */
export const cloneDaemonSnapshot = (snapshot: DesktopHostSnapshot): DesktopHostSnapshot =>
  present({
    state: snapshot.state,
    cliState: snapshot.cliState,
    binding: snapshot.binding && { ...snapshot.binding },
    runtimeId: snapshot.runtimeId,
    pid: snapshot.pid,
    message: snapshot.message,
    version: snapshot.version,
    desiredVersion: snapshot.desiredVersion,
    executionClaimRetrying: snapshot.executionClaimRetrying,
    requesterRuntime: snapshot.requesterRuntime && { ...snapshot.requesterRuntime },
  });
