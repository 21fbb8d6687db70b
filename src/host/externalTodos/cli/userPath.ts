/*
 * Adds directories to the user's search path, in the lasting settings that new terminals read and
 * in the environment of this process. `publishOstrelUserPath` checks the directories first, then
 * publishes them through PowerShell on Windows or the shell profile elsewhere, and changes the
 * environment last. When publishing fails, the environment's `PATH` therefore stays as it was.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { ensureMacUserToolPath } from "../../hostProgram/terminal/shellProfile.ts";
import { runPowerShell } from "../../processes/powerShell.ts";
import { mergePathEntries, pathDelimiter, splitPath } from "../../processes/searchPath.ts";
import { searchPathOf, userHome, type OstrelCliOptions } from "./layout.ts";
import { PROBE_TIMEOUT_MS } from "./npm.ts";

const DIRECTORY_INVALID = "OSTREL_KELT_NODE_USER_DIRECTORY_INVALID";
const PROFILE_MARKER = "# Corvane Kelt 用户命令路径";

/** Writes the user's own setting, and only when it changes. The directories come as data. */
const PUBLISH_SCRIPT = `$ErrorActionPreference = 'Stop'
[string[]]$added = ConvertFrom-Json $env:CORVANE_OSTREL_USER_PATH
$current = [Environment]::GetEnvironmentVariable('Path', 'User')
$kept = @("$current".Split(';') | Where-Object { $_ -and ($added -notcontains $_) })
$result = @($kept + $added | Select-Object -Unique) -join ';'
if ($result -cne $current) { [Environment]::SetEnvironmentVariable('Path', $result, 'User') }`;

/**
 * Existing entries go in front of the added ones, so a command that the user already has is still
 * found first.
 */
export const mergePath = (
  paths: readonly string[],
  existing: string,
  platform: NodeJS.Platform = process.platform,
): string => {
  const delimiter = pathDelimiter(platform);
  return mergePathEntries([...splitPath(existing, delimiter), ...paths], delimiter, platform === "win32");
};

/** Makes directories part of the search path of new terminals and of this process. */
export async function publishOstrelUserPath(
  options: OstrelCliOptions,
  paths: readonly string[],
): Promise<void> {
  if (paths.length === 0) return;
  const { environment, platform, publishesToTerminals } = options;
  // A directory that holds the delimiter would be read as two: `/a:b` becomes `/a` and `b` where
  // the delimiter is a colon. One bad directory refuses the whole list before anything is written.
  const isUsable = (directory: string) =>
    path.isAbsolute(directory) && !/[\r\n\0]/.test(directory) && !directory.includes(pathDelimiter(platform));
  if (!paths.every(isUsable)) throw new Error(DIRECTORY_INVALID);
  const before = searchPathOf(environment);
  if (publishesToTerminals && platform === "win32") {
    const env = { ...environment, CORVANE_OSTREL_USER_PATH: JSON.stringify(paths) };
    await runPowerShell(PUBLISH_SCRIPT, { timeoutMs: PROBE_TIMEOUT_MS, env });
  } else if (publishesToTerminals) {
    // The profile lies in the home directory, so without one there is nothing to publish to.
    const home = userHome(options);
    if (home === undefined) throw new Error(DIRECTORY_INVALID);
    // Awaited one by one, so calls for the same home and shell don't overlap. `||` makes an empty
    // `SHELL` fall back to zsh as well.
    for (const directory of paths)
      await ensureMacUserToolPath(home, environment["SHELL"] || "/bin/zsh", directory, PROFILE_MARKER);
  }
  environment["PATH"] = mergePath(paths, before, platform);
}

/** Terminals that may not run scripts would find it first, and fail. */
export async function removeManagedPowerShellShim(
  { platform }: Pick<OstrelCliOptions, "platform">,
  directory: string,
  command: string,
): Promise<void> {
  // `force` makes a script that is already gone count as removed.
  if (platform === "win32") await rm(path.join(directory, `${command}.ps1`), { force: true });
}
