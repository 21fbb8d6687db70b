import type { DesensitizationConfiguration, DesensitizationPreference } from "./governance.ts";

/** Interpreter and models; engine program; rules. Each is updated on its own. */
export const desensitizationComponents = ["dependencies", "engine", "rules"] as const;
export type DesensitizationComponent = (typeof desensitizationComponents)[number];
export type InstalledComponent = Exclude<DesensitizationComponent, "rules">;

export const installationModes = ["update", "repair"] as const;
export type InstallationMode = (typeof installationModes)[number];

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
  readonly errorCode?: string;
}

export interface InstallerState {
  readonly stage: InstallerStage;
  readonly percent: number;
  readonly component?: string;
  readonly downloadedBytes?: number;
  readonly totalBytes?: number;
  readonly engineVersion?: string;
  readonly errorCode?: string;
  /** How the last operation ended. */
  readonly operation?: InstallationOutcome;
  readonly assembling?: boolean;
  readonly waitingForTasks?: boolean;
}

/** As one row of the settings page shows it. Sizes are in bytes. */
export interface ComponentStatus {
  readonly state: "checking" | "failed" | "unconfigured" | "missing" | "update" | "current" | "downloaded";
  readonly currentVersion?: string;
  readonly latestVersion?: string;
  /** The dependencies were installed before they had versions. */
  readonly legacyVersion?: boolean;
  readonly bundledVersion?: string;
  /** Downloaded, but not active yet. */
  readonly preparedVersion?: string;
  readonly packageBytes?: number;
  readonly installedBytes?: number;
  readonly downloadBytes?: number;
  readonly errorCode?: string;
  readonly activity?: InstallerState;
}

/** As `ComponentStatus`; rules also expire. */
export interface RulesStatus {
  readonly state: "checking" | "unconfigured" | "missing" | "update" | "expired" | "current" | "failed";
  readonly currentVersion?: string;
  readonly latestVersion?: string;
  readonly errorCode?: string;
  readonly activity?: InstallerState;
}

export interface DesensitizationStatus extends InstallerState {
  readonly preference: DesensitizationPreference;
  readonly configuration: DesensitizationConfiguration;
  readonly components?: Readonly<Record<InstalledComponent, ComponentStatus>> & {
    readonly rules: RulesStatus;
  };
  /** Files are being processed, so that nothing can be installed or removed. */
  readonly maintenanceBlocked: boolean;
  readonly rulesErrorCode?: string;
  readonly diagnostic?: InstallationDiagnosticStatus;
  readonly localRuleCount: number;
  readonly activeRuleCount: number;
  readonly platformVersion?: number;
  readonly tenantVersion?: number;
}

export interface InstallationDiagnosticStatus {
  readonly operationId: string;
  readonly occurredAt: string;
  readonly localStatus: "saved" | "failed";
  readonly reportStatus: "local" | "sending" | "reported" | "failed";
  readonly traceId?: string;
}
