/*
 * Locates the programs delivered with the application and gathers their paths in one object. The
 * script runtime is verified first, because its outcome decides two things: which executable runs
 * scripts, and whether on Windows the host program gets a private mirror. Loading only works out
 * where that mirror belongs; the copying waits until the `VerifiedDesktopHostCliPort` calls for
 * it.
 */
import path from "node:path";
import { sha256 } from "../../files/digests.ts";
import type { Environment } from "../../processes/searchPath.ts";
import { resolveInstalledDesktopCliPath, type DetectionOptions } from "../cli/detection.ts";
import { VerifiedDesktopHostCliPort } from "../cli/verifiedCliPort.ts";
import { binaryName, readBundledManifest } from "../manifest.ts";
import { resolveDesktopAgenticNodePath, type VerifiedNodeRuntime } from "./nodeRuntime.ts";
import { resolveDesktopResourcesRoot } from "./root.ts";
import { prepareTrustedDesktopRuntimeMirror } from "./trustedMirror.ts";

/** The programs that come with the application, for host supervision and the workbench runtime alike. */
export interface HostProgramResources {
  readonly resourcesRoot: string;
  readonly desktopHostCli: VerifiedDesktopHostCliPort;
  readonly agenticRuntimePath: string;
  /** The standalone script runtime, or else the shell's own executable. */
  readonly agenticNodePath: string;
  /** Without it this desktop cannot be a requester runtime. */
  readonly requesterV2AgenticNode?: VerifiedNodeRuntime;
}

export interface ResourcesOptions {
  /**
   * `executable` serves twice: the script runtime must not be this same file, and it is the
   * substitute when there is no verified runtime.
   */
  readonly paths: { readonly resources: string; readonly application: string; readonly executable: string };
  readonly packaged: boolean;
  readonly platform: NodeJS.Platform;
  readonly environment: Environment;
  /**
   * The mirrors lie below it, in `trusted-runtime-v1`.
   */
  readonly storageRoot: string;
}

/**
 * Gives either a mirror path with the function that fills it, or just the path of an installed
 * program with nothing to prepare.
 */
async function mirrorOptions(
  { packaged, platform, environment, storageRoot }: ResourcesOptions,
  resourcesRoot: string,
  node: VerifiedNodeRuntime | undefined,
): Promise<Pick<DetectionOptions, "mirroredPath" | "prepareMirroredPath">> {
  const bundledDirectory = path.join(resourcesRoot, "bin");
  const manifest =
    platform === "win32" && (await readBundledManifest(path.join(bundledDirectory, "manifest.json")));
  // A mirror needs a copy of the verified script runtime, so without one there is no mirror, even
  // on Windows with a valid manifest.
  if (!manifest || !node) return { mirroredPath: resolveInstalledDesktopCliPath(platform, environment) };

  const bundledAgenticRuntimeRoot = path.join(resourcesRoot, "agentic-cli");
  // Read at load time, as the path depends on it: if this manifest cannot be read, the whole load
  // rejects.
  const agentDigest = await sha256(path.join(bundledAgenticRuntimeRoot, "manifest.json"));
  // A change in any of the three gives a new directory, so an update never writes into a mirror in
  // use. Shortening keeps the Windows path short: 64 + 16 + 16 hex digits and two hyphens make 98
  // characters, where full digests would take 194.
  const name = [manifest.sha256.toLowerCase(), node.sha256.slice(0, 16), agentDigest.slice(0, 16)].join("-");
  const trustedRuntimeRoot = path.join(storageRoot, "trusted-runtime-v1", name);
  // Belongs to this one call: loading the resources again allows another attempt.
  let preparation: Promise<void> | undefined;
  return {
    mirroredPath: path.join(trustedRuntimeRoot, "bin", binaryName(platform)),
    // Once a process: a failure stands until the next launch.
    prepareMirroredPath: () =>
      (preparation ??= prepareTrustedDesktopRuntimeMirror({
        manifest,
        platform,
        packaged,
        bundledDirectory,
        bundledAgenticRuntimeRoot,
        bundledAgenticNodePath: node.path,
        trustedRuntimeRoot,
      })),
  };
}

export async function loadHostProgramResources(options: ResourcesOptions): Promise<HostProgramResources> {
  const { paths, packaged, platform, environment } = options;
  // A checkout's programs are build output.
  const programs = packaged ? paths.resources : path.join(paths.application, "dist");
  // When no candidate holds both program and manifest, this is `programs` itself, and the paths
  // below may name files that do not exist.
  const resourcesRoot = resolveDesktopResourcesRoot(programs, paths.application, platform, packaged);
  // Comes before the mirror options, which need its result.
  const node = await resolveDesktopAgenticNodePath(resourcesRoot, platform, paths.executable);
  return {
    resourcesRoot,
    desktopHostCli: new VerifiedDesktopHostCliPort({
      platform,
      bundledPath: path.join(resourcesRoot, "bin", binaryName(platform)),
      bundledManifestPath: path.join(resourcesRoot, "bin", "manifest.json"),
      approvedPath: environment["CORVANE_DESKTOP_CLI_PATH"],
      approvedSha256: environment["CORVANE_DESKTOP_CLI_SHA256"],
      ...(await mirrorOptions(options, resourcesRoot, node)),
    }),
    agenticRuntimePath: path.join(resourcesRoot, "agentic-cli", "dist", "index.js"),
    agenticNodePath: node?.path ?? paths.executable,
    requesterV2AgenticNode: node,
  };
}
