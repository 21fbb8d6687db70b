/*
 * Decides whether the bundled script runtime may be used, and returns its path, version and
 * digest, or undefined on any mismatch. Platform, architecture and path are compared with the
 * manifest before the file itself is examined.
 */
import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { NODE_RUNTIME_PATHS } from "@corvane/client-sdk/hostProgram/manifests.ts";
import { isDirectRegularFile } from "../../processes/programs.ts";
import { executableExists, hasDigest } from "../files.ts";
import { readBundledManifest } from "../manifest.ts";

export interface VerifiedNodeRuntime {
  readonly path: string;
  readonly version: string;
  readonly sha256: string;
}

/**
 * Compares device and inode numbers first, then the resolved paths, which also covers file systems
 * that report an inode of 0.
 */
async function sameFile(one: string, other: string): Promise<boolean> {
  try {
    // As plain numbers, Windows' are rounded, and two files can have the same.
    const exact = { bigint: true } as const;
    const [first, second] = await Promise.all([stat(one, exact), stat(other, exact)]);
    if (first.ino !== 0n && first.dev === second.dev && first.ino === second.ino) return true;
    return (await realpath(one)) === (await realpath(other));
  } catch {
    // Reached when either file cannot be examined; then only the spelling of the paths is left to
    // compare.
    return path.resolve(one) === path.resolve(other);
  }
}

/** The standalone script runtime, once it has proved to be the very file that the host manifest names. */
export async function resolveDesktopAgenticNodePath(
  resourcesRoot: string,
  platform: NodeJS.Platform,
  shellExecutable: string,
): Promise<VerifiedNodeRuntime | undefined> {
  if (platform !== "darwin" && platform !== "win32") return undefined;
  const manifest = await readBundledManifest(path.join(resourcesRoot, "bin", "manifest.json"));
  // A missing manifest is refused here too, since undefined differs from both platforms.
  if (manifest?.platform !== platform || manifest.architecture !== process.arch) return undefined;
  const { nodeRuntime } = manifest;
  const relativePath = NODE_RUNTIME_PATHS[platform];
  // The manifest can only confirm the fixed path, never choose another.
  if (nodeRuntime?.relativePath !== relativePath) return undefined;
  const file = path.join(resourcesRoot, relativePath);
  // The checks stop at the first failure, and the digest, which needs the whole file, comes last.
  const isVerified =
    nodeRuntime.fileName.toLowerCase() === path.basename(file) &&
    (await isDirectRegularFile(file, platform)) &&
    (await executableExists(file, platform)) &&
    !(await sameFile(file, shellExecutable)) &&
    (await hasDigest(file, nodeRuntime.sha256));
  if (!isVerified) return undefined;
  return Object.freeze({
    path: file,
    version: nodeRuntime.version,
    sha256: nodeRuntime.sha256.toLowerCase(),
  });
}
