/** On Windows the host program runs from a verified private copy, not from the installation directory. */
import { randomUUID } from "node:crypto";
import { copyFile, cp, lstat, mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import path from "node:path";
import type { DesktopHostManifest } from "@corvane/client-sdk/hostProgram/manifests.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { sha256 } from "../../files/digests.ts";
import { isDirectRegularFile } from "../../processes/programs.ts";
import { hasDigest } from "../files.ts";
import { binaryName, readAgenticRuntimeMirrorManifest } from "../manifest.ts";

const STAGING_PREFIX = ".install-";
/** Older ones are what a kill has left. */
const MAX_STAGING_MS = 60 * 60_000;

export interface TrustedMirrorInput {
  readonly manifest: DesktopHostManifest;
  readonly platform: NodeJS.Platform;
  /** A development build of the host program has no runtime library. */
  readonly packaged: boolean;
  readonly bundledDirectory: string;
  readonly bundledAgenticRuntimeRoot: string;
  readonly bundledAgenticNodePath: string;
  readonly trustedRuntimeRoot: string;
}

const mirrorLayout = (root: string, platform: NodeJS.Platform) => ({
  bin: path.join(root, "bin"),
  program: path.join(root, "bin", binaryName(platform)),
  node: path.join(root, "bin", platform === "win32" ? "node.exe" : "node"),
  agentRuntime: path.join(root, "agentic-cli"),
});

export async function verifyBundledRuntimeLibraries(
  { platform, runtimeLibraries = [] }: DesktopHostManifest,
  directory: string,
  requireWindowsRuntimeLibrary: boolean,
): Promise<boolean> {
  const isListed = runtimeLibraries.some(({ fileName }) => fileName.toLowerCase() === "libunwind.dll");
  if (platform === "win32" && requireWindowsRuntimeLibrary && !isListed) return false;
  const matches = runtimeLibraries.map((library) =>
    hasDigest(path.join(directory, library.fileName), library.sha256),
  );
  return (await Promise.all(matches)).every(Boolean);
}

/** Only the manifest and the entry file are hashed, never the whole tree. */
async function agentRuntimeMatches(bundled: string, mirrored: string): Promise<boolean> {
  const manifestFile = path.join(mirrored, "manifest.json");
  const expected = await sha256(path.join(bundled, "manifest.json")).catch(() => undefined);
  if (!expected || !(await hasDigest(manifestFile, expected))) return false;
  const manifest = await readAgenticRuntimeMirrorManifest(manifestFile);
  return !!manifest && hasDigest(path.join(mirrored, manifest.entrypoint), manifest.entrypointSha256);
}

export async function trustedDesktopRuntimeMirrorReady(
  input: TrustedMirrorInput,
  root: string,
): Promise<boolean> {
  const { manifest, platform } = input;
  const { bin, program, node, agentRuntime } = mirrorLayout(root, platform);
  return (
    (await isDirectRegularFile(program, platform)) &&
    (await isDirectRegularFile(node, platform)) &&
    (await hasDigest(program, manifest.sha256)) &&
    (await verifyBundledRuntimeLibraries(manifest, bin, input.packaged)) &&
    manifest.nodeRuntime !== undefined &&
    (await hasDigest(node, manifest.nodeRuntime.sha256)) &&
    agentRuntimeMatches(input.bundledAgenticRuntimeRoot, agentRuntime)
  );
}

async function copyResources(input: TrustedMirrorInput, staging: string): Promise<void> {
  const { manifest, platform, bundledDirectory } = input;
  const { bin, program, node, agentRuntime } = mirrorLayout(staging, platform);
  await mkdir(bin, { recursive: true, mode: 0o700 });
  // All copies must have ended before a failure leads to the removal of their directory.
  const outcomes = await Promise.allSettled([
    copyFile(path.join(bundledDirectory, binaryName(platform)), program),
    copyFile(input.bundledAgenticNodePath, node),
    cp(input.bundledAgenticRuntimeRoot, agentRuntime, { recursive: true, force: false }),
    ...(manifest.runtimeLibraries ?? []).map(({ fileName }) =>
      copyFile(path.join(bundledDirectory, fileName), path.join(bin, fileName)),
    ),
  ]);
  const failed = outcomes.find((outcome) => outcome.status === "rejected");
  if (failed) throw failed.reason;
}

/** What still runs from a mirror keeps Windows from moving it: then it stays until the next update. */
async function removeOtherVersions(root: string): Promise<void> {
  const folder = path.dirname(root);
  for (const name of await readdir(folder)) {
    const old = path.join(folder, name);
    const isBeingMade =
      name.startsWith(STAGING_PREFIX) && (await stat(old)).mtimeMs > Date.now() - MAX_STAGING_MS;
    if (old === root || isBeingMade) continue;
    const removed = path.join(folder, `.removed-${randomUUID()}`);
    await rename(old, removed)
      .then(() => rm(removed, { recursive: true }))
      .catch(() => undefined);
  }
}

/** A mirror that exists but fails its check is never repaired, replaced or removed. */
export async function prepareTrustedDesktopRuntimeMirror(input: TrustedMirrorInput): Promise<void> {
  const root = input.trustedRuntimeRoot;
  // Existence first: another process may move its mirror into place at any moment, but only a whole one.
  if (await lstat(root).catch(() => undefined)) {
    if (await trustedDesktopRuntimeMirrorReady(input, root)) return;
    throw new Error("DESKTOP_TRUSTED_RUNTIME_MIRROR_INVALID");
  }
  const staging = path.join(path.dirname(root), STAGING_PREFIX + randomUUID());
  try {
    await copyResources(input, staging);
    if (!(await trustedDesktopRuntimeMirrorReady(input, staging))) {
      throw new Error("DESKTOP_TRUSTED_RUNTIME_MIRROR_COPY_FAILED");
    }
    await moveWhenFree(staging, root).catch(async (failure: unknown) => {
      if (!(await trustedDesktopRuntimeMirrorReady(input, root))) throw failure;
    });
    removeOtherVersions(root).catch(() => undefined);
  } finally {
    await rm(staging, { recursive: true, force: true }).catch(() => undefined);
  }
}
