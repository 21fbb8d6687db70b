/*
 * Installs the vendor's command line tool with npm under a prefix of the application's own, proves
 * that it starts, and makes its directories known to the search path. A run takes the user's npm
 * or else unpacks a private runtime, installs the tool if its files are missing, checks it through
 * the resolver, and then publishes and verifies the commands. The stages run inside `runStep`, so
 * that a failure names its step. Publishing changes the shared `options.environment`, which is why
 * it must come before the final verification.
 */
import { hash } from "node:crypto";
import { mkdir, mkdtemp, readdir, readFile, realpath, rm } from "node:fs/promises";
import path from "node:path";
import { OstrelCliInstallationFailure } from "../../../main/externalTodos/cliInstallation.ts";
import { runPowerShell } from "../../processes/powerShell.ts";
import { executeFile } from "../../processes/programs.ts";
import type { DesktopToolLocations } from "../../processes/searchPath.ts";
import {
  CLI_PACKAGE,
  cliCommand,
  isFile,
  managedEntry,
  nodeExecutable,
  npmEntry,
  prefixOf,
  searchPathOf,
  toolLocations,
  userHome,
  type OstrelCliOptions,
} from "./layout.ts";
import { installOstrelUserNode } from "./nodeRuntime.ts";
import {
  findUserNode,
  findUserNpm,
  npmEnvironment,
  npmRunner,
  PROBE_TIMEOUT_MS,
  type RunNpm,
} from "./npm.ts";
import { resolveInstalledOstrelCli } from "./resolve.ts";
import { codedFailure, INSTALLATION_INVALID, runStep, versionLines } from "./steps.ts";
import { mergePath, publishOstrelUserPath, removeManagedPowerShellShim } from "./userPath.ts";

/**
 * "install" keeps what is there and fails if it is broken; "repair" may also replace the runtime
 * and force the tool's installation.
 */
export type InstallationPhase = "install" | "repair";

/**
 * Compared with the major version only.
 */
const MIN_NODE_VERSION = 18;
/** For three programs. */
const TERMINAL_TIMEOUT_MS = 3 * PROBE_TIMEOUT_MS;
/**
 * The chain ends at the first command that fails, so a full run prints three versions.
 */
const ALL_COMMANDS = `node --version && npm --version && ${CLI_PACKAGE} --version`;

/**
 * Gives the user's npm only if both Node.js and npm answer with a usable version; a rejection
 * makes `install` turn to the private runtime.
 */
async function checkUserNpm(options: OstrelCliOptions): Promise<RunNpm> {
  await runStep("node --version", async () => {
    const node = await findUserNode(options);
    if (node === undefined) throw codedFailure("ENOENT");
    const limits = { env: { ...options.environment }, windowsHide: true, timeout: PROBE_TIMEOUT_MS };
    const { stdout } = await executeFile(node, ["--version"], limits);
    // `v16.20.0` becomes 16 and is refused, `v24.14.0` becomes 24 and passes. Output without a
    // version line counts as 0 and is refused too.
    const [version = "0"] = versionLines(stdout.trim());
    if (Number.parseInt(version.replace("v", ""), 10) < MIN_NODE_VERSION)
      throw codedFailure("NODE_VERSION_INVALID");
  });
  return runStep("npm --version", async () => {
    const npm = await findUserNpm(options);
    if (!npm) throw codedFailure("ENOENT");
    if (versionLines(await npm(["--version"], true)).length === 0) throw codedFailure("NPM_VERSION_INVALID");
    return npm;
  });
}

/** The npm that has just been unpacked, and never one that the search path leads to. */
function managedNpm(options: OstrelCliOptions, programs: string): RunNpm {
  // A new object, so that the change to PATH reaches this npm alone and not the application.
  const environment = npmEnvironment(options.environment);
  environment["PATH"] = mergePath([searchPathOf(options.environment)], programs, options.platform);
  // In the macOS layout, programs in `/x/bin` give the prefix `/x` and the entry
  // `/x/lib/node_modules/npm/bin/npm-cli.js`.
  const entry = npmEntry(options, prefixOf(options, programs));
  return npmRunner(options, nodeExecutable(options, programs), [entry], environment);
}

/**
 * Installs the one archive that the release names. Its scripts don't run, and it brings along whatever it
 * needs: npm gets nothing else.
 */
async function installPackage(
  { release }: OstrelCliOptions,
  npm: RunNpm,
  npmPrefix: string,
  flags: readonly string[],
): Promise<void> {
  const { registry, version, integrity } = release;
  // Checked before a folder is made, so an incomplete release leaves no trace.
  if (!registry || !version || !integrity) throw codedFailure("OSTREL_KELT_CLI_RELEASE_MISSING");
  await mkdir(npmPrefix, { recursive: true, mode: 0o700 });
  // The parent exists by now, because the prefix was created with all folders above it. The random
  // ending keeps runs apart.
  const staging = await mkdtemp(path.join(path.dirname(npmPrefix), ".cli-staging-"));
  try {
    const source = ["--registry", registry, "--ignore-scripts"];
    await npm(["pack", `${CLI_PACKAGE}@${version}`, "--pack-destination", staging, ...source]);
    // npm chooses the file's name. The folder was empty, so its one entry is the archive.
    const [name = ""] = await readdir(staging);
    const archive = path.join(staging, name);
    const digest = hash("sha512", await readFile(archive), "base64");
    // The comparison is of whole strings, so an integrity with another algorithm never matches. It
    // must precede the installation, which reads this very file.
    if (`sha512-${digest}` !== integrity) throw codedFailure("OSTREL_KELT_CLI_ARCHIVE_INVALID");
    await npm(["install", "-g", "--prefix", npmPrefix, archive, ...source, "--offline", ...flags]);
  } finally {
    await rm(staging, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Reads the search path as a new terminal would get it. */
const WINDOWS_TERMINAL_SCRIPT = `$env:Path = [Environment]::GetEnvironmentVariable('Path', 'Machine') + ';' + [Environment]::GetEnvironmentVariable('Path', 'User')
node --version
if ($LASTEXITCODE -ne 0) { exit 1 }
npm --version
if ($LASTEXITCODE -ne 0) { exit 1 }
${CLI_PACKAGE} --version
if ($LASTEXITCODE -ne 0) { exit 1 }
& "$env:SystemRoot\\System32\\cmd.exe" /d /c "${ALL_COMMANDS}"
exit $LASTEXITCODE`;

/** Proves that the user's next terminal finds the commands; where terminals stay as they are, that we do. */
async function verifyCommands(options: OstrelCliOptions): Promise<void> {
  const { environment, platform, publishesToTerminals } = options;
  const cwd = userHome(options);
  if (platform === "win32") {
    const limits = { timeoutMs: TERMINAL_TIMEOUT_MS, env: environment, ...(cwd && { cwd }) };
    // Blanks at the ends of lines are cut first, so that they can't keep a version from being
    // recognised.
    const lines = versionLines(
      (await runPowerShell(WINDOWS_TERMINAL_SCRIPT, limits)).replace(/[ \t]+$/gm, ""),
    );
    // Three versions from PowerShell itself and three more from cmd.exe, which looks commands up
    // in its own way.
    if (lines.length < 6) throw new Error(INSTALLATION_INVALID);
    return;
  }
  const { SHELL = "" } = environment;
  // A login shell starts from the bare system directories, so it finds the commands only if the
  // user's startup files add them. Otherwise a plain shell gets the application's own search path.
  const [shell, flag, PATH] = publishesToTerminals
    ? [path.isAbsolute(SHELL) ? SHELL : "/bin/zsh", "-ilc", "/usr/bin:/bin:/usr/sbin:/sbin"]
    : ["/bin/sh", "-c", searchPathOf(environment)];
  const limits = { cwd, env: { ...environment, PATH }, windowsHide: true, timeout: TERMINAL_TIMEOUT_MS };
  const { stdout } = await executeFile(shell, [flag, ALL_COMMANDS], limits);
  // More than three lines are fine, since startup files can print something as well.
  if (versionLines(stdout).length < 3) throw new Error(INSTALLATION_INVALID);
}

async function install(
  options: OstrelCliOptions,
  { npmPrefix, npmBin, nodeBin }: DesktopToolLocations,
  phase: InstallationPhase,
): Promise<void> {
  const published = [npmBin];
  // Whatever is wrong with the user's programs leads here, and the reason is dropped: only a
  // failure of the fallback is reported.
  const npm = await checkUserNpm(options).catch(async () => {
    const programs = await runStep("Node.js + npm", () =>
      installOstrelUserNode(options, runStep, phase === "repair"),
    );
    published.push(programs);
    return managedNpm(options, programs);
  });

  const installTool = (...flags: string[]) =>
    runStep(
      "npm install",
      async () => {
        await installPackage(options, npm, npmPrefix, flags);
        await removeManagedPowerShellShim(options, npmBin, CLI_PACKAGE);
      },
      npmPrefix,
    );
  const check = () =>
    runStep(
      "ostrel-work-cli --version",
      async () => {
        // The resolver's text stays a message, and the code is a fixed one.
        const found = await resolveInstalledOstrelCli(options).catch((failure: Error) => {
          throw codedFailure(failure.message, INSTALLATION_INVALID);
        });
        // A working tool is not enough: the resolver must lead to the managed copy, and not to one
        // elsewhere.
        if (found !== (await realpath(managedEntry(options, npmPrefix))))
          throw codedFailure("NPM_GLOBAL_ROOT_CHANGED");
      },
      npmPrefix,
    );

  const files = [managedEntry(options, npmPrefix), cliCommand(options, npmBin)];
  // Looks only at presence. A damaged file passes here and is found by the check below.
  if (!(await Promise.all(files.map(isFile))).every(Boolean)) await installTool();
  await check().catch(async (failure: unknown) => {
    if (phase !== "repair") throw failure;
    await installTool("--force");
    await check();
  });

  // An earlier run may have left a private runtime although the user's npm served this time; its
  // directory is still published, but not twice.
  if (!published.includes(nodeBin) && (await isFile(nodeExecutable(options, nodeBin))))
    published.push(nodeBin);
  await runStep("PATH", () => publishOstrelUserPath(options, published), npmBin);
  await runStep("verifyCommands", () => verifyCommands(options));
}

/** One run at a time: the same phase joins it, the other waits for its end. */
export function createOstrelCliInstaller(options: OstrelCliOptions) {
  let pending: { readonly phase: InstallationPhase; readonly run: Promise<void> } | undefined;

  return async function installManagedOstrelCli(phase: InstallationPhase): Promise<void> {
    // A loop, because another waiting call may have started a run by the time this one wakes. The
    // other run's failure belongs to its own caller.
    while (pending && pending.phase !== phase) await pending.run.catch(() => undefined);
    if (pending) return pending.run;
    const locations = toolLocations(options);
    if (!locations)
      throw new OstrelCliInstallationFailure("Node.js + npm", "OSTREL_KELT_NODE_USER_DIRECTORY_INVALID");
    // The clean-up runs asynchronously at the earliest, so it can't come before `pending` is set
    // on the next line.
    const run = install(options, locations, phase).finally(() => (pending = undefined));
    pending = { phase, run };
    return run;
  };
}
