/** What an installation consists of on each platform, and how its script is run. */
import { constants } from "node:fs";
import path from "node:path";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { LAUNCH_VARIABLES } from "../../processes/childEnvironment.ts";
import type { Environment } from "../../processes/searchPath.ts";
import { requireCleanPath, type TerminalCliProvisioningOptions } from "./options.ts";

const { R_OK, X_OK } = constants;

interface Copy {
  readonly source: string;
  readonly installed: string;
}

export interface InstallationPlan {
  /** Files that must be accessible beforehand, each with its access mode. */
  readonly sources: readonly (readonly [file: string, mode: number])[];
  readonly program: Copy;
  readonly runtimeManifest: Copy;
  /** Windows installs a script runtime and a runtime library of its own. */
  readonly node?: Copy;
  readonly library?: Copy;
  /** Must exist afterwards; their content is the script's business. */
  readonly otherFiles: readonly string[];
  /**
   * On Windows this is the installed copy, which does not exist before the first installation.
   */
  readonly nodePath: string;
  commandLine(): readonly [executable: string, ...values: string[]];
}

/**
 * Keeps the order of the entries: --prefix with /a and --variant with production become four
 * values in a row. The script in the provisioning test reads its values by position, so the order
 * counts.
 */
const flags = (values: Record<string, string>) => Object.entries(values).flat();

/**
 * The naming rules that both platforms share. The extension is added to command names only; a
 * program's file name already carries its own.
 */
function layout(
  { resourcesRoot, variant }: TerminalCliProvisioningOptions,
  prefix: string,
  extension: string,
) {
  const isDevelopment = variant === "development";
  const source = (file: string) => path.join(resourcesRoot, file);
  // Development files go into a folder of their own below the prefix: bin/corvane becomes
  // runtime/bin/corvane, while production leaves that segment out.
  const installed = (file: string) => path.join(prefix, isDevelopment ? "runtime" : "", file);
  // These extra commands sit in the bin folder of the prefix itself, outside the runtime folder.
  const developmentCommands = isDevelopment ? ["corvane-dev", "cv-agent-dev"] : [];
  return {
    source,
    installed,
    copy: (file: string): Copy => ({ source: source(file), installed: installed(file) }),
    runtimeManifest: {
      source: source("agentic-cli/manifest.json"),
      installed: installed("lib/corvane/agentic-cli/manifest.json"),
    },
    commands: [
      installed(`bin/cv-agent${extension}`),
      ...developmentCommands.map((name) => path.join(prefix, "bin", name + extension)),
    ],
  };
}

export function macPlan(options: TerminalCliProvisioningOptions): InstallationPlan {
  const { home, executablePath, variant = "production" } = options;
  const prefix = path.join(home, variant === "development" ? ".local/corvane-dev" : ".local");
  // A missing variant may be passed on as it is, because layout only compares it with development.
  const { source, copy, runtimeManifest, commands } = layout(options, prefix, "");
  const script = source("cli-install/install.sh");
  const program = copy("bin/corvane");
  // Building the plan reads and runs nothing. The script, the program and the desktop executable
  // need execute access as well; the manifest is only read.
  return {
    sources: [
      [runtimeManifest.source, R_OK],
      ...[script, program.source, executablePath].map((file) => [file, R_OK | X_OK] as const),
    ],
    program,
    runtimeManifest,
    otherFiles: commands,
    nodePath: executablePath,
    // Executable and arguments stay separate values, so a space in the home directory needs no
    // quoting here.
    commandLine: () => [
      "/bin/bash",
      script,
      ...flags({
        "--prefix": prefix,
        "--node-path": executablePath,
        "--cli-source": program.source,
        "--runtime-source": source("agentic-cli"),
        "--variant": variant,
      }),
    ],
  };
}

/**
 * One prefix yields two codes: _MISSING for an absent or empty value, _INVALID for one that is not
 * a clean absolute path.
 */
function requireDirectory(value: string | undefined, codePrefix: string): string {
  if (!value) throw new Error(`${codePrefix}_MISSING`);
  return requireCleanPath(value, `${codePrefix}_INVALID`);
}

export function windowsPlan(options: TerminalCliProvisioningOptions): InstallationPlan {
  const { executablePath, variant = "production", environment = process.env } = options;
  // Everything is installed below this directory, so a missing or blank value already throws while
  // the plan is built.
  const localAppData = requireDirectory(environment["LOCALAPPDATA"]?.trim(), "DESKTOP_CLI_LOCAL_APP_DATA");
  const prefix = path.join(localAppData, variant === "development" ? "Corvane Dev CLI" : "Corvane");
  const { source, installed, copy, runtimeManifest, commands } = layout(options, prefix, ".cmd");
  const [script, license] = [source("cli-install/install.ps1"), source("node/LICENSE")];
  const [program, node, library] = [copy("bin/corvane.exe"), copy("bin/node.exe"), copy("bin/libunwind.dll")];
  // Only the sources are listed: the installed files need not exist before the script has run.
  const copied = [program, node, library, runtimeManifest].map((each) => each.source);
  // Read access is all that is asked for, also for the programs, since Node's execute check has no
  // effect on Windows.
  return {
    sources: [script, license, executablePath, ...copied].map((file) => [file, R_OK] as const),
    program,
    runtimeManifest,
    node,
    library,
    otherFiles: [...commands, installed("lib/corvane/node/LICENSE")],
    nodePath: node.installed,
    // The system directory is looked up only when this is called, so a plan can be built and its
    // files compared without it.
    commandLine() {
      // Either variable will do, and a blank one is passed over.
      const systemRoot = environment["SystemRoot"]?.trim() || environment["WINDIR"]?.trim();
      // The full path to PowerShell starts from this directory, so PATH has no say in which
      // program runs.
      const windows = requireDirectory(systemRoot, "DESKTOP_CLI_POWERSHELL");
      return [
        path.join(windows, "System32/WindowsPowerShell/v1.0/powershell.exe"),
        "-NoLogo",
        "-NoProfile",
        "-NonInteractive",
        ...flags({
          "-ExecutionPolicy": "Bypass",
          "-File": script,
          "-Prefix": prefix,
          "-NodeSourcePath": node.source,
          "-NodeLicenseSourcePath": license,
          "-CliSourcePath": program.source,
          "-RuntimeLibrarySourcePath": library.source,
          "-RuntimeSourcePath": source("agentic-cli"),
          "-AppVariant": variant,
        }),
      ];
    },
  };
}

const WINDOWS_VARIABLES = [
  "LOCALAPPDATA",
  "APPDATA",
  "SystemRoot",
  "WINDIR",
  "USERPROFILE",
  "TEMP",
  "TMP",
  "ComSpec",
];

/** An allow-list: nothing else of the desktop's environment reaches the scripts. */
export function installerEnvironment(options: TerminalCliProvisioningOptions, nodePath: string): Environment {
  const { home, platform, variant, environment = process.env } = options;
  const isWindows = platform === "win32";
  const copied = ["TMPDIR", "LANG", ...(isWindows ? WINDOWS_VARIABLES : [])];
  // Used for development only. The last segments match the development entry of CONFIG_ROOTS and
  // have to change together with it; otherwise the installer and the host program would look in
  // different places. With the home /Users/a on macOS and no XDG_CONFIG_HOME, this is
  // /Users/a/.config/corvane-dev.
  const configDirectory = isWindows
    ? path.join(environment["APPDATA"] || path.join(home, "AppData/Roaming"), "Corvane Dev")
    : path.join(environment["XDG_CONFIG_HOME"] || path.join(home, ".config"), "corvane-dev");
  // Later entries win, so the fixed values replace copied ones of the same name, and the
  // development values come last. In other variants that last spread adds nothing.
  return present({
    HOME: home,
    PATH: environment["PATH"] ?? "/usr/bin:/bin:/usr/sbin:/sbin",
    ...Object.fromEntries(copied.map((key) => [key, environment[key]])),
    CORVANE_AGENTIC_NODE_PATH: nodePath,
    ...LAUNCH_VARIABLES,
    ...(variant === "development" && {
      CORVANE_APP_VARIANT: variant,
      CORVANE_AGENTIC_HOME: path.join(home, ".corvane-agentic-dev"),
      CORVANE_CONFIG_DIR: configDirectory,
    }),
  });
}
