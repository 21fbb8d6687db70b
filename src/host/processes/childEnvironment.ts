/*
 * Builds the search path and environment for the application and the programs it starts. At
 * start-up, `repairDesktopProcessPath` changes the given environment in place, on Unix with the
 * help of a login shell. For a child, `createAgenticChildEnvironment` copies allowed variables
 * into a new object, then completes its path with `ensureAgenticToolPath`. Merging keeps the first
 * of equal entries, so the order of the lists decides which copy of a tool is run.
 */
import {
  AGENTIC_ENVIRONMENT_KEYS,
  TOOL_PLACE_KEYS,
} from "@corvane/client-sdk/agentRuntime/agenticEnvironment.ts";
import { readLoginShellEnvironment } from "./loginShell.ts";
import {
  commonUnixToolDirectories,
  commonWindowsToolDirectories,
  desktopToolLocations,
  isCleanAbsolutePath,
  mergePathEntries,
  pathDelimiter,
  readEnvironmentValue,
  safeDirectory,
  splitPath,
  type Environment,
} from "./searchPath.ts";

const DEFAULT_PATHEXT = ".COM;.EXE;.BAT;.CMD";

/** Tells the platform's own programs that the desktop, and no person at a terminal, reads their output. */
export const LAUNCH_VARIABLES = { CORVANE_LAUNCHED_BY: "desktop", NO_COLOR: "1", FORCE_COLOR: "0" } as const;

/**
 * Empty on Linux, or where the base directory is unknown or can't stand on a search path.
 */
function managedToolDirectories(environment: Environment, platform: NodeJS.Platform): string[] {
  const locations = desktopToolLocations(environment, platform);
  return locations ? [locations.nodeBin, locations.npmBin] : [];
}

function unixSearchPath(
  environment: Environment,
  platform: NodeJS.Platform,
  home: string,
  managedDirectories: readonly string[],
  loginPath?: string,
): string {
  const delimiter = pathDelimiter(platform);
  // Users' own tools go first, then the terminal's order, then the inherited one. The managed
  // tools come late, so they serve only where nothing earlier has the program; `/usr/bin` and
  // `/bin` are there even if the inherited path is empty.
  return mergePathEntries(
    [
      ...commonUnixToolDirectories(environment, platform, home),
      ...splitPath(loginPath, delimiter),
      ...splitPath(readEnvironmentValue(environment, "PATH"), delimiter),
      ...managedDirectories,
      "/usr/bin",
      "/bin",
    ],
    delimiter,
    false,
  );
}

/** Puts the directories where users' tools are installed on the search path, whether they exist or not. */
export function ensureAgenticToolPath(
  environment: Environment,
  platform: NodeJS.Platform,
  fallbackHome?: string,
): void {
  if (platform === "win32") {
    const entries = [
      ...commonWindowsToolDirectories(environment, fallbackHome),
      ...splitPath(readEnvironmentValue(environment, "PATH"), pathDelimiter(platform)),
      ...managedToolDirectories(environment, platform),
    ];
    environment.PATH = mergePathEntries(entries, pathDelimiter(platform), true);
    // A blank value counts as missing, since Windows finds commands without an extension through
    // this list.
    environment.PATHEXT = readEnvironmentValue(environment, "PATHEXT")?.trim() || DEFAULT_PATHEXT;
    return;
  }
  const home =
    safeDirectory(readEnvironmentValue(environment, "HOME"), platform) ??
    safeDirectory(fallbackHome, platform);
  // Without a usable home the path is left wholly as it was, even without the system's
  // directories.
  if (home === undefined) return;
  const managed = managedToolDirectories(environment, platform);
  environment.PATH = unixSearchPath(environment, platform, home, managed);
}

/**
 * Gives the application, and so every program that it starts, the search path and the places of tools
 * that the user's terminal has: a start from the desktop comes without them.
 */
export async function repairDesktopProcessPath(
  environment: Environment,
  platform: NodeJS.Platform,
  home: string,
  readLoginEnvironment: (shell: string) => Promise<Environment | undefined> = readLoginShellEnvironment,
): Promise<void> {
  // Windows needs no login shell, so none is started.
  if (platform === "win32") return ensureAgenticToolPath(environment, platform, home);
  const { SHELL: configured } = environment;
  const shell =
    configured !== undefined && isCleanAbsolutePath(configured, platform)
      ? configured
      : platform === "darwin"
        ? "/bin/zsh"
        : "/bin/sh";
  // A shell that fails or takes too long gives nothing; the path is then built from the other
  // sources.
  const login = (await readLoginEnvironment(shell)) ?? {};
  // Must come before the path is built, which reads such places from the environment. A value that
  // is set wins; an empty one counts as missing.
  for (const key of TOOL_PLACE_KEYS) if (!environment[key] && login[key]) environment[key] = login[key];
  // The environment is spread last, so its own `HOME` wins over the argument here.
  const managed = managedToolDirectories({ HOME: home, ...environment }, platform);
  environment.PATH = unixSearchPath(environment, platform, home, managed, login.PATH);
}

/** The environment of agents and command-line tools: an allow-list, never the application's own. */
export function createAgenticChildEnvironment(
  source: Environment,
  agenticNodePath: string,
  platform: NodeJS.Platform = process.platform,
): Environment {
  if (!isCleanAbsolutePath(agenticNodePath, platform)) throw new Error("WORKBENCH_AGENTIC_NODE_PATH_INVALID");
  const environment: Environment = {};
  for (const key of AGENTIC_ENVIRONMENT_KEYS) {
    const value = readEnvironmentValue(source, key);
    // Stored under the list's spelling: a source's `Path` arrives as `PATH`.
    if (value !== undefined) environment[key] = value;
  }
  for (const [key, value] of Object.entries(source)) {
    if (/^LC_[A-Z0-9_]+$/.test(key) && value !== undefined) environment[key] = value;
  }
  // No fallback home is given, so the path is only extended on Unix if `HOME` was copied above.
  ensureAgenticToolPath(environment, platform);
  // Assigned last, so that values from the source can't replace these.
  return Object.assign(environment, { CORVANE_AGENTIC_NODE_PATH: agenticNodePath }, LAUNCH_VARIABLES);
}
