/*
 * Finds a usable copy of the CLI by trying candidates in order of preference and asking each for
 * its version. The mirrored copy comes first, then the bundled one, and a success with either is
 * reported with "bundled" trust. The override has its own path at the end, with a digest check
 * before it is started. Problems come back as "missing" or "unverified" results with a message for
 * the user.
 */
import path from "node:path";
import { JSON_OUTPUT, versionResponse } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { CliDetection } from "../../../main/hostProgram/hostPort.ts";
import { executeFile } from "../../processes/programs.ts";
import type { Environment } from "../../processes/searchPath.ts";
import { executableExists, hasDigest } from "../files.ts";
import { readBundledManifest } from "../manifest.ts";

const VERSION_TIMEOUT_MS = 15_000;
const MAX_VERSION_OUTPUT_BYTES = 256 * 1024;

export interface DetectionOptions {
  readonly platform: NodeJS.Platform;
  readonly bundledPath: string;
  readonly bundledManifestPath: string;
  /** Preferred over the bundled copy: the trusted mirror or, without one, the installed terminal program. */
  readonly mirroredPath?: string;
  /**
   * When present, this takes the place of the manifest digest check: the mirror is accepted as
   * soon as the promise resolves.
   */
  readonly prepareMirroredPath?: () => Promise<void>;
  /** A development override, tried only when no other copy exists. */
  readonly approvedPath?: string;
  /** The override runs only with this digest. */
  readonly approvedSha256?: string;
  /**
   * Replaces readCliVersion; an undefined or empty result counts as a copy that does not start.
   */
  readonly readVersion?: (executable: string) => Promise<string | undefined>;
}

/**
 * A failed start, a timeout, too much output and a reply of the wrong shape all end as undefined,
 * so the caller needs no error handling of its own.
 */
export async function readCliVersion(executable: string): Promise<string | undefined> {
  try {
    const { stdout } = await executeFile(executable, [...JSON_OUTPUT, "version", "show"], {
      timeout: VERSION_TIMEOUT_MS,
      maxBuffer: MAX_VERSION_OUTPUT_BYTES,
      windowsHide: true,
    });
    return tryParse(versionResponse, parseJson(stdout))?.data.version;
  } catch {
    return undefined;
  }
}

export function resolveInstalledDesktopCliPath(
  platform: NodeJS.Platform,
  environment: Environment,
): string | undefined {
  const localAppData = environment["LOCALAPPDATA"]?.trim();
  // An unset or blank variable, or one with a NUL or line break, gives no path. The join below
  // uses the win32 rules explicitly, so the separators do not depend on the system that runs this
  // code.
  if (platform !== "win32" || !localAppData || /[\0\r\n]/.test(localAppData)) return undefined;
  return path.win32.join(localAppData, "Corvane", "bin", "corvane.exe");
}

/** The mirrored copy lies in a folder that any of the user's programs can write: it runs only once verified. */
async function verifiedMirror(options: DetectionOptions): Promise<string | undefined> {
  const { mirroredPath, prepareMirroredPath } = options;
  if (!mirroredPath?.trim()) return undefined;
  // Without a preparation step the mirror must match the digest in the bundled manifest; if no
  // manifest can be had, the mirror is not used.
  if (!prepareMirroredPath) {
    const manifest = await readBundledManifest(options.bundledManifestPath);
    return manifest && (await hasDigest(mirroredPath, manifest.sha256)) ? mirroredPath : undefined;
  }
  try {
    await prepareMirroredPath();
    return mirroredPath;
  } catch (failure) {
    // An error with an empty message also gets the fallback code, so the warning always has a
    // reason. The failure is not passed on, because the bundled copy can still serve.
    const reason = (failure instanceof Error && failure.message) || "DESKTOP_RUNTIME_MIRROR_PREPARE_FAILED";
    console.warn("[desktop-runtime] 私有镜像准备失败，继续尝试包内 CLI:", reason);
    return undefined;
  }
}

/** Finds a copy that really starts and reports its version. Never fails, and caches nothing. */
export async function detectHostCli(options: DetectionOptions): Promise<CliDetection> {
  const { platform, readVersion = readCliVersion } = options;
  let isPresent = false;
  // The set keeps a mirror path equal to the bundled path from being started twice. An unusable
  // mirror is undefined here and is skipped.
  for (const executable of new Set([await verifiedMirror(options), options.bundledPath])) {
    if (!executable || !(await executableExists(executable, platform))) continue;
    // Set before the version is read: a copy that exists but does not start must end the search as
    // "unverified" and not let the override take over.
    isPresent = true;
    const version = await readVersion(executable);
    if (version) return { kind: "ready", executable, version, trust: "bundled" };
  }
  if (isPresent) return { kind: "unverified", message: "内置 CLI 存在但无法实际启动" };

  const executable = options.approvedPath?.trim();
  if (!executable) return { kind: "missing", message: "尚未安装 Corvane CLI" };
  if (!(await executableExists(executable, platform))) {
    return { kind: "unverified", message: "开发 CLI 路径不存在或不可执行" };
  }
  const digest = options.approvedSha256?.trim().toLowerCase();
  // The digest has to be compared before readVersion, since reading the version already runs the
  // program. An override without a digest is refused.
  if (!digest || !(await hasDigest(executable, digest))) {
    return { kind: "unverified", message: "开发 CLI 未通过 SHA-256 校验" };
  }
  const version = await readVersion(executable);
  if (!version) return { kind: "unverified", message: "开发 CLI 无法实际启动" };
  return { kind: "ready", executable, version, trust: "approved" };
}
