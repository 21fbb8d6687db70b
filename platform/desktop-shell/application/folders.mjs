// Plain JavaScript: what starts the application from a checkout runs it on whatever Node the machine has.
import { homedir } from "node:os";
import path from "node:path";

/**
 * A folder of the XDG rules, which have relative paths ignored.
 * @param {string | undefined} value
 */
export const xdgFolder = (value) => (value !== undefined && path.isAbsolute(value) ? value : undefined);

/**
 * Where the user's applications keep their data.
 * @param {NodeJS.Platform} platform
 * @param {NodeJS.ProcessEnv} environment
 */
export function applicationDataFolder(platform, environment) {
  const home = homedir();
  if (platform === "win32") return environment.APPDATA || path.join(home, "AppData", "Roaming");
  if (platform === "darwin") return path.join(home, "Library", "Application Support");
  return xdgFolder(environment.XDG_CONFIG_HOME) ?? path.join(home, ".config");
}
