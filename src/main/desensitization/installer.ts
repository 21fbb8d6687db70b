import type {
  ComponentKind,
  ComponentStatus,
  DiagnosticStatus,
  DiagnosticSummary,
  InstallationOutcome,
  InstallerState,
} from "@corvane/client-sdk/desensitization/installation.ts";

/** Where one installed combination of engine and components lies. */
export interface ComponentInstallation {
  /** Holds `cli.py`. */
  readonly directory: string;
  readonly python: string;
  /** The file that tells the engine where its other components are. */
  readonly resources: string;
  readonly version: string;
  readonly identity: string;
  /** The engine's temporary directory. */
  readonly temporary: string;
  /** Where a failing engine command leaves its summary. */
  readonly diagnostic: string;
}

export interface DiagnosticRecord {
  readonly summary: DiagnosticSummary;
  readonly status: DiagnosticStatus;
  /** Resolves when the change is on disk; never fails. */
  reporting(status: DiagnosticStatus["reportStatus"], traceId?: string): Promise<void>;
}

export interface InstallationChecks {
  /** Fails once the installation may not go on. */
  readonly assertAllowed?: () => Promise<void>;
  /** Comes before the first change of what is active: it stops the engine's work, or fails. */
  readonly beforeApply?: () => Promise<void>;
}

/** Keeps the engine on this computer. Operations fail with a stable code as their message. */
export interface DesensitizationInstallerPort {
  readonly home: string;
  /** Holds profiles and receipts of processed files. */
  readonly stateHome: string;
  readonly state: InstallerState;
  readonly lastDiagnostic: DiagnosticRecord | undefined;
  readonly isInstalling: boolean;
  /** Only downloads are running: file batches that have begun may go on. */
  readonly permitsExistingBatch: boolean;
  readonly componentCheckRetryDue: boolean;
  /** Never fails. */
  current(): Promise<ComponentInstallation | undefined>;
  /** Never fails. */
  checkComponents(force?: boolean): Promise<void>;
  /** Examines the engine's files. A damaged one doesn't count as installed until it is repaired. Never fails. */
  findDamage(): Promise<boolean>;
  componentStatus(): Promise<ComponentStatus>;
  install(mode?: "update" | "repair", checks?: InstallationChecks): Promise<InstallationOutcome>;
  updateComponent(
    component: ComponentKind,
    checks?: InstallationChecks & { readonly canActivate?: () => Promise<boolean> },
  ): Promise<InstallationOutcome>;
  /** Restores the active installation at start-up; never installs. */
  activateBundled(): Promise<void>;
  /** Waits until what it cancelled has ended. */
  cancel(component?: ComponentKind): Promise<void>;
  waitForTasks(isBusy: () => boolean): Promise<void>;
  clearDownloads(): Promise<{ readonly outcome: "cleared" | "empty" }>;
  uninstall(clearDownloads?: boolean): Promise<void>;
}
