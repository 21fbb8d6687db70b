/*
 * Describes a diagnosis of the local host at one moment: its supervisor, identity, runner and
 * capabilities. Platform, identity and runner state borrow their types from the two snapshots, so
 * a change there changes the report too.
 */
import type { DesktopRuntimeIdentitySnapshot } from "../runtimeIdentity/snapshot.ts";
import type { DesktopManagedHostSnapshot } from "./managedHost.ts";

export type DesktopHostSupervisorState =
  | "STOPPED"
  | "DRAINING"
  | "REGISTERING_IDENTITY"
  | "REBINDING"
  | "STARTING_DAEMON"
  | "READY"
  | "DEGRADED"
  | "CIRCUIT_OPEN"
  | "FAILED"
  | "REAUTH_REQUIRED"
  | "OWNERSHIP_CONFLICT"
  | "VERSION_INCOMPATIBLE";

/**
 * These lists exist at run time and are also the source of the types below, so a value added here
 * widens those types.
 */
export const SANDBOX_MODES = ["MACOS_SEATBELT", "WINDOWS_APPCONTAINER", "UNSUPPORTED"] as const;
export const MODEL_EGRESS_MODES = ["WORKSPACE_GATEWAY", "UNAVAILABLE"] as const;
export const CAPABILITY_STATUSES = ["AVAILABLE", "UNAVAILABLE", "UNKNOWN"] as const;

interface Capability<Mode> {
  readonly mode: Mode;
  readonly status: (typeof CAPABILITY_STATUSES)[number];
}

export interface DesktopHostCapabilities {
  readonly sandbox: Capability<(typeof SANDBOX_MODES)[number]>;
  readonly modelEgress: Capability<(typeof MODEL_EGRESS_MODES)[number]>;
}

/** The diagnosis of the local host that the runtimes page shows. It names no actor and no credential. */
export interface DesktopHostDoctorReport {
  readonly schemaVersion: 1;
  readonly capturedAt: string;
  readonly platform: DesktopRuntimeIdentitySnapshot["platform"];
  readonly supervisorState: DesktopHostSupervisorState;
  readonly workspaceId?: string;
  /**
   * `Pick` limits only the type. Whoever fills this in must copy the four fields one by one, since
   * a whole snapshot assigned here would keep its other fields at run time.
   */
  readonly identity: Pick<
    DesktopRuntimeIdentitySnapshot,
    "state" | "registrationId" | "logicalRuntimeId" | "readiness"
  >;
  readonly runner: {
    readonly state: DesktopManagedHostSnapshot["state"];
    readonly runtimeId?: string;
    readonly version?: string;
    readonly desiredVersion?: string;
  };
  readonly versions: { readonly runner: string; readonly agenticRuntime: string };
  readonly capabilities: DesktopHostCapabilities;
  readonly lastFailureCode?: string;
}
