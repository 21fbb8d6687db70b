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

/** Something is installed, but can't be used: its files are gone or damaged. */
export const hasDamagedEngine = ({ engineVersion, components }: DesensitizationStatus): boolean =>
  engineVersion === undefined &&
  componentKinds.some((kind) => components?.[kind].currentVersion !== undefined);

const RUNNING = new Set<InstallerState["stage"]>([
  "checking",
  "validating",
  "downloading",
  "extracting",
  "verifying",
  "assembling",
  "cancelling",
]);

/** What the installer is doing now, as a whole or for one of its parts. */
export function runningInstallation(status: DesensitizationStatus): InstallerState | undefined {
  const { dependencies, engine } = status.components ?? {};
  const activities = [status, dependencies?.activity, engine?.activity].filter(
    (activity) => activity !== undefined && RUNNING.has(activity.stage),
  );
  // The slowest says how far it is.
  return activities.toSorted((one, other) => (one?.percent ?? 0) - (other?.percent ?? 0))[0];
}
