import { existsSync } from "node:fs";
import path from "node:path";
import { binaryName } from "../manifest.ts";

/** The directory that holds the host program; the shell's resources directory when none does. */
export function resolveDesktopResourcesRoot(
  resourcesPath: string,
  appPath: string,
  platform: NodeJS.Platform,
  packaged: boolean,
  exists: (file: string) => boolean = existsSync,
): string {
  const candidates = [resourcesPath, path.dirname(appPath), path.join(appPath, "resources")];
  const holdsProgram = (root: string) =>
    [binaryName(platform), "manifest.json"].every((name) => exists(path.join(root, "bin", name)));
  return (packaged ? candidates : candidates.toReversed()).find(holdsProgram) ?? resourcesPath;
}
