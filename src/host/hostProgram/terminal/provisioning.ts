/*
 * Installs the application's command line program for the user's terminal on macOS and Windows,
 * and records what was installed so that later calls can skip the work. A plan names the sources,
 * their targets and the installer command. The sources' digests and the desktop version form the
 * expected state, which is compared with the state file and then with the files on disk. A
 * mismatch runs the installer, and the files must pass the same checks before the new state is
 * written. Errors thrown on the way end in the exported function, which turns them into a `failed`
 * result.
 */
import { access, constants, readFile } from "node:fs/promises";
import { agentRuntimeDigest } from "@corvane/client-sdk/hostProgram/manifests.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord, isVersion, parseJson, toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { verifyAgentRuntime } from "../../agentRuntime/cliPort/runtimeVerification.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { sha256 } from "../../files/digests.ts";
import { readTextIfPresent } from "../../files/readText.ts";
import { executeFile } from "../../processes/programs.ts";
import type { Environment } from "../../processes/searchPath.ts";
import { hasDigest } from "../files.ts";
import { requireCleanPath, type InstallerRun, type TerminalCliProvisioningOptions } from "./options.ts";
import { installerEnvironment, macPlan, windowsPlan, type InstallationPlan } from "./plans.ts";
import { ensureMacUserCliPath } from "./shellProfile.ts";

/**
 * `pathConfigured` is separate from `kind`: on macOS a shell profile that cannot be changed gives
 * `false` there, while the installation still counts as `current` or `installed`.
 */
export type TerminalCliProvisioningResult =
  | { readonly kind: "skipped" | "current" | "installed"; readonly pathConfigured: boolean }
  | { readonly kind: "failed"; readonly message: string };

const runScript = ({ executable, arguments: commandLine, cwd, env }: InstallerRun) =>
  executeFile(executable, commandLine, {
    cwd,
    env,
    timeout: 120_000,
    maxBuffer: 2 * 1024 * 1024,
    windowsHide: true,
  });

const probe = async (executable: string, environment: Environment) =>
  (await verifyAgentRuntime(executable, environment)).kind === "verified";

/**
 * Rejects when the file cannot be read. The caller decides whether that is an error or just means
 * that nothing usable is installed.
 */
async function readRuntimeSha256(manifestFile: string): Promise<string> {
  const manifest = parseJson(await readFile(manifestFile, "utf8"));
  return parse(agentRuntimeDigest, manifest, "DESKTOP_CLI_RUNTIME_MANIFEST_INVALID").sha256;
}

async function expectedState(
  desktopVersion: string,
  { program, runtimeManifest, node, nodePath }: InstallationPlan,
) {
  if (!isVersion(desktopVersion)) throw new Error("DESKTOP_CLI_VERSION_INVALID");
  // Each field is compared with the stored one, so a new field with a value or a higher
  // `schemaVersion` makes earlier state files outdated and causes one reinstallation. Without a
  // `node` in the plan, `nodeSha256` is undefined: JSON leaves it out, and the missing key
  // compares equal on the next run.
  return {
    schemaVersion: 3,
    desktopVersion,
    nodePath,
    cliSha256: await sha256(program.source),
    runtimeSha256: await readRuntimeSha256(runtimeManifest.source),
    nodeSha256: node && (await sha256(node.source)),
  };
}

type ProvisioningState = Awaited<ReturnType<typeof expectedState>>;

/**
 * For the runtime manifest this checks only that it is readable; `provision` compares the digest
 * written inside it.
 */
async function hasExpectedFiles(plan: InstallationPlan, expected: ProvisioningState): Promise<boolean> {
  const { program, runtimeManifest, node, library, otherFiles } = plan;
  const isReadable = (file: string) =>
    access(file, constants.R_OK).then(
      () => true,
      () => false,
    );
  // An absent `node` or `library` passes. The library's digest is not part of the state, so it is
  // taken from the source each time.
  const checks = await Promise.all([
    ...[runtimeManifest.installed, ...otherFiles].map(isReadable),
    hasDigest(program.installed, expected.cliSha256),
    !node || hasDigest(node.installed, expected.nodeSha256 ?? ""),
    !library || sha256(library.source).then((digest) => hasDigest(library.installed, digest)),
  ]);
  return checks.every(Boolean);
}

async function provision(options: TerminalCliProvisioningOptions): Promise<TerminalCliProvisioningResult> {
  const { home, resourcesRoot, statePath, runInstaller = runScript, probeInstallation = probe } = options;
  requireCleanPath(home, "DESKTOP_CLI_HOME_INVALID");
  requireCleanPath(resourcesRoot, "DESKTOP_CLI_RESOURCES_INVALID");
  requireCleanPath(options.executablePath, "DESKTOP_CLI_NODE_INVALID");
  requireCleanPath(statePath, "DESKTOP_CLI_STATE_INVALID");
  const isWindows = options.platform === "win32";
  const plan = isWindows ? windowsPlan(options) : macPlan(options);
  // A missing source rejects here, before the installer can touch an existing installation.
  await Promise.all(plan.sources.map(([file, mode]) => access(file, mode)));
  const expected = await expectedState(options.desktopVersion, plan);
  const env = installerEnvironment(options, plan.nodePath);
  // A function rather than a value, because the manifest is read again after the installer has
  // run.
  const installedRuntime = () => readRuntimeSha256(plan.runtimeManifest.installed);

  const stored = parseJson((await readTextIfPresent(statePath)) ?? "");
  // Ordered by cost: files are hashed only if the stored state matches, and on Windows the
  // installed program is probed last. An unreadable installed manifest counts as outdated, so it
  // leads to a reinstallation and not to a failure.
  const isCurrent =
    isRecord(stored) &&
    Object.entries(expected).every(([key, value]) => stored[key] === value) &&
    (await hasExpectedFiles(plan, expected)) &&
    (await installedRuntime().catch(() => undefined)) === expected.runtimeSha256 &&
    (!isWindows || (await probeInstallation(plan.program.installed, env)));

  if (!isCurrent) {
    const [executable, ...commandLine] = plan.commandLine();
    await runInstaller({ executable, arguments: commandLine, cwd: resourcesRoot, env });
    // After an installation on Windows an unreadable manifest rejects with its own error; on macOS
    // it becomes undefined and is reported as incomplete below.
    const readDigest = () => (isWindows ? installedRuntime() : installedRuntime().catch(() => undefined));
    // An installer that ends without an error is not enough; the files themselves must match.
    if (!(await hasExpectedFiles(plan, expected)) || (await readDigest()) !== expected.runtimeSha256) {
      throw new Error("DESKTOP_CLI_INSTALL_INCOMPLETE");
    }
    // Written last, so that an installation that failed or was interrupted is not recorded as
    // done.
    await writeFileAtomically(statePath, `${JSON.stringify(expected, undefined, 2)}\n`);
  }
  // On Windows the PATH is the install script's business.
  const pathConfigured =
    isWindows ||
    (await ensureMacUserCliPath(home, options.environment?.["SHELL"], options.variant).catch(() => false));
  return { kind: isCurrent ? "current" : "installed", pathConfigured };
}

/** Keeps the user's terminal copy of the host program identical to the application's. Never fails. */
export async function provisionDesktopTerminalCli(
  options: TerminalCliProvisioningOptions,
): Promise<TerminalCliProvisioningResult> {
  const isSupported = options.platform === "darwin" || options.platform === "win32";
  if (!options.packaged || !isSupported) return { kind: "skipped", pathConfigured: false };
  return provision(options).catch((failure: unknown) => {
    // The message is cut to 2000 characters, and an empty one gives way to a fixed code.
    const text = toPlainText(failure instanceof Error ? failure.message : String(failure));
    return { kind: "failed", message: text.slice(0, 2000) || "DESKTOP_CLI_INSTALL_FAILED" };
  });
}
