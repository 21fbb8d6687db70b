import { readdir, rm } from "node:fs/promises";
import path from "node:path";
import { compareVersions, parseVersion } from "@corvane/client-sdk/text/versions.ts";

export const updateCacheRoot = (userData: string): string => path.join(userData, "updates");

export interface UpdateSystem {
  readonly platform: NodeJS.Platform;
  readonly architecture: string;
}

const EXTENSIONS: Partial<Record<NodeJS.Platform, string>> = { win32: ".exe", darwin: ".dmg" };

/** The extension of an installer that this platform can run. */
export function allowedInstallerExtension(platform: NodeJS.Platform, addressPath: string): string {
  const extension = path.posix.extname(addressPath).toLowerCase();
  if (extension === "" || EXTENSIONS[platform] !== extension) {
    throw new Error("UPDATE_INSTALLER_FORMAT_DENIED");
  }
  return extension;
}

export const installerName = (version: string, { platform, architecture }: UpdateSystem): string =>
  `${version}-${platform}-${architecture}${EXTENSIONS[platform] ?? ""}`;

/** Installers, and what was received of them, that offer nothing new to the running version. */
export async function removeOldInstallers(
  root: string,
  currentVersion: string,
  system: UpdateSystem,
): Promise<void> {
  const suffix = installerName("", system);
  for (const name of await readdir(root).catch(() => [])) {
    const version = name.replace(/\.part(?:\.json)?$/, "").slice(0, -suffix.length);
    const isInstaller = name.includes(suffix) && parseVersion(version) !== undefined;
    if (!isInstaller || compareVersions(version, currentVersion) > 0) continue;
    await rm(path.join(root, name), { force: true }).catch(() => undefined);
  }
}
