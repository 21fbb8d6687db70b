import type { DesensitizationClientDiagnostic } from "@corvane/client-sdk/desensitization/diagnostics.ts";
import type {
  ComponentStatus,
  InstallationDiagnosticStatus,
  InstallationMode,
  InstallationOutcome,
  InstalledComponent,
  InstallerState,
} from "@corvane/client-sdk/desensitization/status.ts";

/** The resolved paths of one installed combination of components. */
export interface ComponentInstallation {
  /** Holds `cli.py`. */
  readonly directory: string;
  readonly python: string;
  /** A JSON file that names the resources' directories; older installations have none. */
  readonly resources?: string;
  /** The engine's version. */
  readonly version: string;
  readonly identity: string;
  readonly temporary: string;
  readonly diagnostic: string;
}

/** The record of an installation that failed. */
export interface InstallationDiagnostic {
  readonly summary: unknown;
  readonly status: InstallationDiagnosticStatus;
  reporting(status: "sending" | "reported" | "failed", traceId?: string): unknown;
}

export type InstallationErrorReport = {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly diagnostic: DesensitizationClientDiagnostic;
  readonly errorCode: string;
};

/** `src/host/desensitization/installer` implements it. */
export interface DesensitizationInstallerPort {
  /** Also holds `jobs/`, the working copies of files. */
  readonly home: string;
  /** Holds `profiles/` and `artifacts/`. */
  readonly stateHome: string;
  readonly state: InstallerState;
  readonly lastDiagnostic: InstallationDiagnostic | undefined;
  readonly isInstalling: boolean;
  /** Components are only being downloaded, so that batches which have begun may go on. */
  readonly permitsExistingBatch: boolean;
  readonly componentCheckRetryDue: boolean;
  /** The active installation; never fails. */
  current(): Promise<ComponentInstallation | undefined>;
  checkComponents(force?: boolean): Promise<void>;
  componentStatus(): Promise<Readonly<Record<InstalledComponent, ComponentStatus>>>;
  /** `beforeApply` runs right before the first component changes, `assertAllowed` at each checkpoint. */
  install(
    mode: InstallationMode,
    beforeApply: () => Promise<void>,
    assertAllowed: () => Promise<void>,
  ): Promise<InstallationOutcome>;
  updateComponent(
    component: InstalledComponent,
    beforeApply: () => Promise<void>,
    assertAllowed: () => Promise<void>,
    canActivate: () => Promise<boolean>,
  ): Promise<InstallationOutcome>;
  /** Restores what was active before; installs nothing. */
  activateBundled(): Promise<void>;
  cancel(component?: InstalledComponent): Promise<void>;
  waitForTasks(busy: () => boolean): Promise<void>;
  clearDownloads(): Promise<{ readonly outcome: "cleared" | "empty" }>;
  uninstall(clearDownloads?: boolean): Promise<void>;
}
