/*
 * Describes what the installation of the terminal commands is given and what one run of its
 * installer consists of, and adds a path check that throws the caller's code.
 */
import type { DesktopApplicationIdentity } from "../../../main/shell/applicationIdentity.ts";
import { isCleanAbsolutePath, type Environment } from "../../processes/searchPath.ts";

export type Variant = DesktopApplicationIdentity["variant"];

export interface InstallerRun {
  readonly executable: string;
  readonly arguments: readonly string[];
  readonly cwd: string;
  readonly env: Environment;
}

export interface TerminalCliProvisioningOptions {
  readonly packaged: boolean;
  readonly platform: NodeJS.Platform;
  readonly home: string;
  readonly resourcesRoot: string;
  /** The desktop's own; on macOS it is the script runtime of the installed agent command. */
  readonly executablePath: string;
  readonly statePath: string;
  /**
   * Counts as production when left out.
   */
  readonly variant?: Variant;
  readonly desktopVersion: string;
  /**
   * The plans read process.env when this is left out.
   */
  readonly environment?: Environment;
  readonly runInstaller?: (run: InstallerRun) => Promise<unknown>;
  readonly probeInstallation?: (executable: string, environment: Environment) => Promise<boolean>;
}

/**
 * Judged by the running system and not by the platform option, so a test can build a Windows plan
 * elsewhere.
 */
export function requireCleanPath(value: string, failureCode: string): string {
  if (!isCleanAbsolutePath(value, process.platform)) throw new Error(failureCode);
  return value;
}
