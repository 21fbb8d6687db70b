/** The redaction engine's installation, as its installer reports it and pages show it. */

export const componentKinds = ["dependencies", "engine"] as const;
export type ComponentKind = (typeof componentKinds)[number];

export type InstallerStage =
  | "missing"
  | "checking"
  | "validating"
  | "downloading"
  | "extracting"
  | "verifying"
  | "assembling"
  | "cancelling"
  | "ready"
  | "failed";

export interface InstallationOutcome {
  readonly outcome:
    | "installed"
    | "updated"
    | "repaired"
    | "unchanged"
    | "downloaded"
    | "cancelled"
    | "failed";
  /** Only of a failed one. */
  readonly errorCode?: string;
}

export interface InstallerState {
  readonly stage: InstallerStage;
  readonly percent: number;
  readonly component?: string;
  readonly downloadedBytes?: number;
  readonly totalBytes?: number;
  /** Of the active installation. */
  readonly engineVersion?: string;
  readonly errorCode?: string;
  /** How the last finished operation ended. */
  readonly operation?: InstallationOutcome;
  readonly assembling?: boolean;
  /** Files are still being redacted with the engine that is to be replaced. */
  readonly waitingForTasks?: boolean;
}

export interface ComponentStatusEntry {
  readonly state: "checking" | "failed" | "unconfigured" | "missing" | "update" | "current" | "downloaded";
  readonly currentVersion?: string;
  /** The installed dependencies have no version of their own. */
  readonly legacyVersion?: boolean;
  readonly latestVersion?: string;
  /** Of the engine that came with the application. */
  readonly bundledVersion?: string;
  /** Of what is downloaded but not active yet. */
  readonly preparedVersion?: string;
  readonly packageBytes?: number;
  readonly installedBytes?: number;
  readonly downloadBytes?: number;
  readonly errorCode?: string;
  readonly activity?: InstallerState;
}

export type ComponentStatus = Readonly<Record<ComponentKind, ComponentStatusEntry>>;

/** A failure without its message, which may name files or quote their content. */
export interface DiagnosticFailure {
  readonly type: string;
  readonly code?: string;
  readonly errno?: number;
  readonly winerror?: number;
  /** Base names of source files with their line. */
  readonly stack: readonly string[];
}

export interface DiagnosticStage {
  readonly name: string;
  readonly outcome: "started" | "succeeded" | "failed";
  readonly durationMs: number;
}

export interface RuntimeCheck {
  readonly name: string;
  readonly expected: string;
  readonly actual: string;
}

/** What one installation did, in a form that may leave this computer. */
export interface DiagnosticSummary {
  readonly operationId: string;
  readonly occurredAt: string;
  readonly operation: "install" | "activate";
  stage: string;
  durationMs: number;
  readonly clientVersion: string;
  readonly channel: string;
  readonly platform: string;
  readonly architecture: string;
  readonly osVersion: string;
  readonly hostRuntimeVersion: string;
  readonly shellVersion?: string;
  readonly buildId?: string;
  components: readonly { readonly name: string; readonly id: string }[];
  runtimeChecks: readonly RuntimeCheck[];
  stages: readonly DiagnosticStage[];
  failures: readonly DiagnosticFailure[];
  exitCode?: number;
  signal?: string;
  activeIdentity?: string;
  candidateIdentity?: string;
  engineVersion?: string;
  engineId?: string;
}

export interface DiagnosticStatus {
  readonly operationId: string;
  readonly occurredAt: string;
  readonly localStatus: "saved" | "failed";
  readonly reportStatus: "local" | "sending" | "reported" | "failed";
  readonly traceId?: string;
}
