import type { DesensitizationConfiguration, DesensitizationPreference } from "./governance.ts";
import {
  componentKinds,
  type ComponentStatus,
  type DiagnosticStatus,
  type InstallerState,
} from "./installation.ts";

/** Interpreter and models; engine program; rules. Each is updated on its own. */
export const desensitizationComponents = [...componentKinds, "rules"] as const;
export type DesensitizationComponent = (typeof desensitizationComponents)[number];

export const installationModes = ["update", "repair"] as const;
export type InstallationMode = (typeof installationModes)[number];

export interface RulesStatus {
  readonly state: "checking" | "unconfigured" | "missing" | "update" | "expired" | "current" | "failed";
  readonly currentVersion?: string;
  readonly latestVersion?: string;
  readonly errorCode?: string;
  readonly activity?: Pick<InstallerState, "stage" | "percent">;
}

/** What the settings pages show. Its `stage` is "missing" until an engine is installed. */
export interface DesensitizationStatus extends InstallerState {
  readonly preference: DesensitizationPreference;
  readonly configuration: DesensitizationConfiguration;
  readonly components?: ComponentStatus & { readonly rules: RulesStatus };
  /** Files are being processed, so that nothing can be installed or removed. */
  readonly maintenanceBlocked: boolean;
  readonly rulesErrorCode?: string;
  /** Of the last installation, if it failed. */
  readonly diagnostic?: DiagnosticStatus;
  readonly localRuleCount: number;
  readonly activeRuleCount: number;
  readonly platformVersion?: number;
  readonly tenantVersion?: number;
}
