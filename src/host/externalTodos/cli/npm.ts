/*
 * Finds the Node.js and npm that the user already has and wraps npm as one function, however it
 * has to be started. The search goes through the directories in the order of the search path, and
 * the first that offers an npm wins. It only looks at files; nothing is started until the caller
 * uses the function. npm then runs in the user's home with a filtered environment, and its output
 * comes back trimmed.
 */
import { readFile, realpath } from "node:fs/promises";
import path from "node:path";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { runPowerShell } from "../../processes/powerShell.ts";
import { executeFile } from "../../processes/programs.ts";
import type { Environment } from "../../processes/searchPath.ts";
import {
  isFile,
  nodeExecutable,
  npmEntry,
  pathDirectories,
  prefixOf,
  userHome,
  type OstrelCliOptions,
} from "./layout.ts";

/** Only ends what hangs: on a busy computer, npm can need a quarter of a minute to tell its version. */
export const PROBE_TIMEOUT_MS = 60_000;

/** Runs npm and gives what it printed; a short call has a deadline. */
export type RunNpm = (args: readonly string[], isShort?: boolean) => Promise<string>;

/**
 * A list of what may pass, so a new variable stays out until it is named here. Case is ignored
 * because Windows writes `Path`.
 */
const PASSED =
  /^(?:PATH|HOME|USERPROFILE|APPDATA|LOCALAPPDATA|SYSTEMROOT|WINDIR|COMSPEC|PATHEXT|TEMP|TMP|TMPDIR|HTTP_PROXY|HTTPS_PROXY|NO_PROXY|npm_config_(?:prefix|userconfig|globalconfig))$/i;

/** Without the application's own keys and settings. */
export const npmEnvironment = (environment: Environment): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => PASSED.test(name)));

/**
 * `first` holds npm's script when `file` is Node.js, and is empty when `file` is npm itself. A
 * timeout of 0 means no deadline, as an installation may take long.
 */
export function npmRunner(
  options: OstrelCliOptions,
  file: string,
  first: readonly string[],
  env = npmEnvironment(options.environment),
): RunNpm {
  return async (args, isShort = false) => {
    const { stdout } = await executeFile(file, [...first, ...args], {
      cwd: userHome(options),
      env,
      windowsHide: true,
      timeout: isShort ? PROBE_TIMEOUT_MS : 0,
    });
    return stdout.trim();
  };
}

/** The command and its arguments come as data, and never as part of the script. */
const NPM_SCRIPT = `$call = ConvertFrom-Json $env:CORVANE_OSTREL_NPM
$arguments = @($call.args)
& $call.command @arguments
exit $LASTEXITCODE`;

/** For version managers, whose command finds the runtime by itself. */
const powerShellNpm =
  (options: OstrelCliOptions, command: string): RunNpm =>
  async (args, isShort = false) => {
    const env = {
      ...npmEnvironment(options.environment),
      CORVANE_OSTREL_NPM: JSON.stringify({ command, args }),
    };
    const cwd = userHome(options);
    const output = await runPowerShell(NPM_SCRIPT, {
      timeoutMs: isShort ? PROBE_TIMEOUT_MS : 0,
      env,
      ...(cwd && { cwd }),
    });
    return output.trim();
  };

/**
 * `bin/npm` is often a link to `npm-cli.js`, so the link is resolved first. A wrapper script fails
 * the test of the name, and a missing or unreadable file counts as no match, so the search goes
 * on.
 */
async function realNpmEntry(candidate: string): Promise<string | undefined> {
  try {
    const entry = await realpath(candidate);
    if (path.basename(entry) !== "npm-cli.js") return undefined;
    // The file's name counts as a segment: `/x/npm/bin/npm-cli.js` leads to `/x/npm/package.json`.
    const manifest = parseJson(await readFile(path.join(entry, "../../package.json"), "utf8"));
    return valueAt(manifest, "name") === "npm" ? entry : undefined;
  } catch {
    return undefined;
  }
}

async function firstFile(files: readonly string[]): Promise<string | undefined> {
  // One after the other, since the order decides which file wins.
  for (const file of files) if (await isFile(file)) return file;
  return undefined;
}

const userDirectories = (options: OstrelCliOptions): string[] => {
  const { environment, platform } = options;
  const programs = platform === "win32" && environment["ProgramFiles"];
  // The usual Windows folder comes last, so it counts only where the search path offers nothing.
  return [...pathDirectories(options), ...(programs ? [path.join(programs, "nodejs")] : [])];
};

export const findUserNode = (options: OstrelCliOptions): Promise<string | undefined> =>
  firstFile(userDirectories(options).map((directory) => nodeExecutable(options, directory)));

async function npmIn(
  options: OstrelCliOptions,
  directory: string,
  firstNode: string,
): Promise<RunNpm | undefined> {
  const isWindows = options.platform === "win32";
  const own = nodeExecutable(options, directory);
  // On Windows the `node.exe` beside npm goes first; elsewhere it is the first Node.js on the
  // search path.
  const node = isWindows && (await isFile(own)) ? own : firstNode;
  const native = path.join(directory, isWindows ? "npm.exe" : "npm");
  if (isWindows && (await isFile(native))) return npmRunner(options, native, []);
  // For `/usr/local/bin` these are `npm` in it and then
  // `/usr/local/lib/node_modules/npm/bin/npm-cli.js`.
  const entries = [...(isWindows ? [] : [native]), npmEntry(options, prefixOf(options, directory))];
  for (const candidate of entries) {
    const entry = await realNpmEntry(candidate);
    if (entry !== undefined) return npmRunner(options, node, [entry]);
  }
  // An `npm` that isn't npm's own script, such as a version manager's wrapper, is started as it
  // is.
  if (!isWindows) return (await isFile(native)) ? npmRunner(options, native, []) : undefined;
  const command = path.join(directory, "npm.cmd");
  return (await isFile(command)) ? powerShellNpm(options, command) : undefined;
}

/** The npm that the user's own terminal would start. */
export async function findUserNpm(options: OstrelCliOptions): Promise<RunNpm | undefined> {
  const node = await findUserNode(options);
  // Without Node.js an npm would be of no use, so the directories aren't searched.
  if (node === undefined) return undefined;
  for (const directory of userDirectories(options)) {
    const npm = await npmIn(options, directory, node);
    if (npm) return npm;
  }
  return undefined;
}
