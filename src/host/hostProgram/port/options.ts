import path from "node:path";
import type { CliDetection } from "../../../main/hostProgram/hostPort.ts";
import type { WebSearchCredentialResolver } from "../../modelGateway/webSearchEnvironment.ts";
import { executeFile } from "../../processes/programs.ts";
import type { Environment } from "../../processes/searchPath.ts";
import { spawnDesktopHostForegroundProcess, type SpawnForeground } from "./foregroundProcess.ts";
import { executeWindowsDesktopHostLifecycleCommand, type Execute } from "./lifecycleRunner.ts";

export interface HostPortSettings {
  readonly cli: { detect(): Promise<CliDetection> };
  /** The host context's directory. */
  readonly root: string;
  /** The host program's configuration directory. */
  readonly configRoot: string;
  /** The one that the host program shares with the terminal, where older versions ran their daemon. */
  readonly legacyConfigRoot?: string;
  /** The host program runs only as a foreground worker, never as a daemon. */
  readonly embeddedOnly: boolean;
  readonly platform: NodeJS.Platform;
  /** Re-read for every child. */
  readonly environment: Environment;
  readonly executionSigningKeyFile?: string;
  readonly agenticRuntimePath?: string;
  readonly agenticNode: string | { readonly path: string; readonly version?: string };
  readonly requesterRuntimeBridge?: { readonly serverUrl: string; readonly token: string };
  readonly workspaceWebSearchCredential?: WebSearchCredentialResolver;
  readonly resolveProxyEnvironment: (serverUrl: string) => Promise<Environment>;
  /** Resolves with the empty string, or with an error text. */
  readonly openPath: (file: string) => Promise<string>;
  readonly execute: Execute;
  readonly executeLifecycle: Execute;
  readonly spawnForeground?: SpawnForeground;
}

export type HostPortOptions = Partial<HostPortSettings> & Pick<HostPortSettings, "cli" | "root">;

/** A port with a command runner of its own starts no real process by default. */
export const resolveHostPortSettings = ({ execute, ...options }: HostPortOptions): HostPortSettings => ({
  configRoot: path.join(options.root, "profile"),
  embeddedOnly: false,
  platform: process.platform,
  environment: process.env,
  agenticNode: process.execPath,
  resolveProxyEnvironment: async () => ({}),
  openPath: async () => "DESKTOP_HOST_LOG_FILE_OPEN_UNAVAILABLE",
  execute: execute ?? executeFile,
  executeLifecycle: execute ?? executeWindowsDesktopHostLifecycleCommand,
  spawnForeground: execute ? undefined : spawnDesktopHostForegroundProcess,
  ...options,
});
