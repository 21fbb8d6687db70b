/*
 * Fetches the Node.js archive for this machine, compares its digest, unpacks it in a staging
 * folder and moves the result among the user's tools. A runtime that is already there and passes
 * its probes is returned without a download; one that fails is replaced only on repair. The new
 * runtime is probed in staging before the old one is touched, so a bad download leaves the
 * installed one as it was. Staging lies beside the final place and is removed at the end, whether
 * or not the installation succeeded.
 */
import { mkdir, mkdtemp, readFile, realpath, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { runPowerShell } from "../../processes/powerShell.ts";
import { executeFile } from "../../processes/programs.ts";
import { desktopToolNodeVersion, type Environment } from "../../processes/searchPath.ts";
import { nodeExecutable, npmEntry, toolLocations, type OstrelCliOptions } from "./layout.ts";
import { PROBE_TIMEOUT_MS } from "./npm.ts";
import { codedFailure, type runStep } from "./steps.ts";
import { removeManagedPowerShellShim } from "./userPath.ts";

/** A script runtime of the product's own, for users without one: the official archive, known by its digest. */

const TARGETS = ["win-x64.zip", "win-arm64.zip", "darwin-x64.tar.gz", "darwin-arm64.tar.gz"];
/**
 * Also becomes part of the name of a replaced runtime's backup.
 */
const STAGING = ".node-staging-";
const DOWNLOAD_TIMEOUT_MS = 120_000;
const EXTRACT_TIMEOUT_MS = 60_000;

const DIRECTORY_INVALID = "OSTREL_KELT_NODE_USER_DIRECTORY_INVALID";
const INVALID = "OSTREL_KELT_NODE_INSTALLATION_INVALID";

/**
 * `darwin` and `arm64` give `darwin-arm64.tar.gz`. `linux` and `x64` give a name too, but one that
 * `TARGETS` lacks, so the installation refuses it.
 */
export const nodeTarget = (platform: NodeJS.Platform, architecture: string): string =>
  platform === "win32" ? `win-${architecture}.zip` : `${platform}-${architecture}.tar.gz`;

/**
 * These could change how the probed programs start or which configuration they read. Case is
 * ignored, as npm's variables are usually written in lower case.
 */
const HIDDEN_FROM_PROBES =
  /^(?:ELECTRON_RUN_AS_NODE|NODE_OPTIONS|NODE_PATH|NPM_CONFIG_(?:PREFIX|GLOBALCONFIG|USERCONFIG))$/i;

/** Apart from the application's own runtime and the user's settings. */
const probeEnvironment = (environment: Environment): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => !HIDDEN_FROM_PROBES.test(name)));

/**
 * The Windows archive has its programs at the top, the others in `bin`.
 */
const executablesOf = ({ platform }: OstrelCliOptions, runtime: string): string =>
  platform === "win32" ? runtime : path.join(runtime, "bin");

/**
 * Serves both the unpacked and the installed runtime. The programs are started by their full
 * paths, so a Node.js on the search path can't answer in their place.
 */
async function verifyRuntime(options: OstrelCliOptions, runtime: string, step: typeof runStep) {
  const executable = nodeExecutable(options, executablesOf(options, runtime));
  const probe = async (...args: string[]) => {
    const env = probeEnvironment(options.environment);
    const limits = { env, windowsHide: true, timeout: PROBE_TIMEOUT_MS };
    return (await executeFile(executable, args, limits)).stdout.trim();
  };
  await step("verifyNode", async () => {
    // Exactly this version: another one fails even if it runs well.
    if ((await probe("--version")) !== `v${desktopToolNodeVersion}`) throw codedFailure(INVALID);
    // Only has to be readable, as a sign that the archive was unpacked beyond its programs.
    await readFile(path.join(runtime, "LICENSE"));
  });
  await step("verifyNpm", async () => {
    const version = await probe(npmEntry(options, runtime), "--version");
    // A pre-release such as `11.0.0-rc.1` is refused.
    if (!/^\d+\.\d+\.\d+$/.test(version)) throw codedFailure(INVALID);
  });
}

async function download(
  { release, fetchImpl = fetch }: OstrelCliOptions,
  archive: string,
): Promise<Uint8Array> {
  const { nodeServer, nodeDigest } = release;
  // Nothing is fetched that could not be recognised.
  if (!nodeServer || !nodeDigest) throw codedFailure("OSTREL_KELT_NODE_RELEASE_MISSING");
  // The leading slash starts at the server's root, so a path within `nodeServer` is dropped.
  const url = new URL(`/dist/v${desktopToolNodeVersion}/${archive}`, nodeServer);
  // The signal also covers reading the body, so a stalled transfer ends as well.
  const signal = AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS);
  // A redirect is a failure and is not followed.
  const response = await fetchImpl(url, { redirect: "error", signal });
  if (response.ok) return new Uint8Array(await response.arrayBuffer());
  // Releases the connection, as nobody will read the body. The status lives on in the code, for
  // instance as `HTTP_503`.
  await response.body?.cancel();
  throw codedFailure("OSTREL_KELT_NODE_DOWNLOAD_FAILED", `HTTP_${response.status}`);
}

/**
 * The paths come through the environment, so quotes or spaces in them can't alter the script.
 */
const EXPAND_SCRIPT = `$ErrorActionPreference = 'Stop'
Expand-Archive -LiteralPath $env:CORVANE_NODE_ARCHIVE -DestinationPath $env:CORVANE_NODE_STAGING`;

async function extract(options: OstrelCliOptions, file: string, staging: string, repairs: boolean) {
  const { environment, platform } = options;
  const env = probeEnvironment(environment);
  // A repair on Windows unpacks by another means than the first installation, so it doesn't depend
  // on `tar.exe`.
  if (platform === "win32" && repairs) {
    const places = { CORVANE_NODE_ARCHIVE: file, CORVANE_NODE_STAGING: staging };
    await runPowerShell(EXPAND_SCRIPT, { timeoutMs: EXTRACT_TIMEOUT_MS, env: { ...env, ...places } });
    return;
  }
  const windows = environment["SystemRoot"] ?? "C:\\Windows";
  const tar = platform === "win32" ? path.join(windows, "System32", "tar.exe") : "/usr/bin/tar";
  const limits = { env, windowsHide: true, timeout: EXTRACT_TIMEOUT_MS };
  // No compression is named, because tar recognises it when reading; the one in Windows opens zip
  // files too.
  await executeFile(tar, ["-xf", file, "-C", staging], limits);
}

/** Puts the new runtime in the place of a broken one, or of none. */
async function moveIntoPlace(
  options: OstrelCliOptions,
  unpacked: string,
  installed: string,
  replaces: boolean,
  step: typeof runStep,
): Promise<void> {
  if (replaces) {
    // The staging folder's random name makes the backup's name unique, as in
    // `<installed>.previous-.node-staging-Ab12Cd`.
    const backup = `${installed}.previous-${path.basename(path.dirname(unpacked))}`;
    // A folder can't be renamed onto one that has contents, so the old runtime has to step aside
    // first.
    await moveWhenFree(installed, backup);
    try {
      await moveWhenFree(unpacked, installed);
    } catch (failure) {
      // Puts the old runtime back, so that a failed replacement changes nothing, and then reports
      // the first failure.
      await moveWhenFree(backup, installed);
      throw failure;
    }
    // The new runtime is in place by now; a backup that can't be deleted must not turn that into a
    // failure.
    await rm(backup, { recursive: true, force: true, maxRetries: 5 }).catch(() => undefined);
    return;
  }
  try {
    await moveWhenFree(unpacked, installed);
  } catch (failure) {
    // The codes by which systems report that the target is already there. Others are real
    // failures.
    if (!["EEXIST", "ENOTEMPTY", "EPERM"].includes(failureCode(failure) ?? "")) throw failure;
    // Another run of the application has installed it meanwhile.
    await verifyRuntime(options, installed, step);
  }
}

/** Gives the directory of the runtime's programs. */
export async function installOstrelUserNode(
  options: OstrelCliOptions,
  step: typeof runStep,
  repairs: boolean,
): Promise<string> {
  const { nodeTarget: target, release } = options;
  if (!TARGETS.includes(target)) throw codedFailure("OSTREL_KELT_NODE_PLATFORM_UNSUPPORTED");
  const locations = toolLocations(options);
  if (!locations) throw codedFailure(DIRECTORY_INVALID);
  const parent = path.dirname(locations.node);
  await mkdir(parent, { recursive: true, mode: 0o700 });
  // Links above the runtime are resolved here, so the comparison further down notices only a link
  // at the runtime itself.
  const root = await realpath(parent);
  const installed = path.join(root, path.basename(locations.node));
  const programs = executablesOf(options, installed);

  // Only a missing entry counts as not installed. A denied access, say, is thrown and not answered
  // with a download.
  const isInstalled = await stat(installed).then(
    () => true,
    (failure: unknown) => {
      if (failureCode(failure) === "ENOENT") return false;
      throw failure;
    },
  );
  if (isInstalled) {
    // Stands before the `try`, so a linked folder is refused on repair too, and never replaced.
    if ((await realpath(installed)) !== installed) throw new Error(DIRECTORY_INVALID);
    try {
      await verifyRuntime(options, installed, step);
      await removeManagedPowerShellShim(options, programs, "npm");
      return programs;
    } catch (failure) {
      // On repair, control falls through to a fresh download, and `isInstalled` makes the move
      // replace the old runtime.
      if (!repairs) throw failure;
    }
  }

  const staging = await mkdtemp(path.join(root, STAGING));
  try {
    const archive = `node-v${desktopToolNodeVersion}-${target}`;
    const bytes = await step("downloadNode", () => download(options, archive));
    await step("verifyArchive", async () => {
      // Compared in memory, before a byte is written or unpacked.
      if (sha256Bytes(bytes) !== release.nodeDigest) throw codedFailure("OSTREL_KELT_NODE_ARCHIVE_INVALID");
    });
    await step("extractNode", async () => {
      const file = path.join(staging, archive);
      await writeFile(file, bytes, { flag: "wx", mode: 0o600 });
      await extract(options, file, staging, repairs);
    });
    // The archive's top folder bears its name without the ending: `node-v1.2.3-darwin-x64.tar.gz`
    // unpacks to `node-v1.2.3-darwin-x64`.
    const unpacked = path.join(staging, archive.replace(/\.(?:zip|tar\.gz)$/, ""));
    await verifyRuntime(options, unpacked, step);
    await removeManagedPowerShellShim(options, executablesOf(options, unpacked), "npm");
    await moveIntoPlace(options, unpacked, installed, isInstalled, step);
    return programs;
  } finally {
    await rm(staging, { recursive: true, force: true, maxRetries: 5 });
  }
}
