/*
 * Names the installers in the updates folder and clears out those that a given version has made
 * useless. A name holds version, platform and architecture, and the cleanup reads the version back
 * out of it, so the way names are built and the way they are parsed have to change together.
 */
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

/** Installers, and what was received of them, of this and older versions. */
export async function removeOldInstallers(
  root: string,
  version: string,
  system: UpdateSystem,
  keptName?: string,
): Promise<void> {
  const suffix = installerName("", system);
  for (const name of await readdir(root).catch(() => [])) {
    // With the suffix -darwin-arm64.dmg, 1.2.0-darwin-arm64.dmg.part.json first loses .part.json
    // and then 17 characters, which leaves 1.2.0.
    const offered = name.replace(/\.part(?:\.json)?$/, "").slice(0, -suffix.length);
    const isInstaller = name.includes(suffix) && parseVersion(offered) !== undefined;
    // The given version's own files go too, unless the name equals keptName exactly; its .part
    // file isn't covered by that.
    if (!isInstaller || name === keptName || compareVersions(offered, version) > 0) continue;
    await rm(path.join(root, name), { force: true }).catch(() => undefined);
  }
}
