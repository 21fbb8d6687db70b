/*
 * Works out two file locations from the platform, the environment and the values passed in,
 * without touching the disk. Both functions let an explicit variable win, trimmed and otherwise
 * unchanged, and derive a path only when it is absent or blank. They differ when nothing can be
 * derived: the configuration root throws on Windows, while the key file comes back as undefined.
 */
import path from "node:path";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopApplicationIdentity } from "../../../main/shell/applicationIdentity.ts";
import type { Environment } from "../../processes/searchPath.ts";

const CONFIG_ROOTS = {
  production: { variable: "CORVANE_CONFIG_DIR", windows: "Corvane", unix: "corvane" },
  development: { variable: "CORVANE_DEV_CONFIG_DIR", windows: "Corvane Dev", unix: "corvane-dev" },
};

/** Where the host program keeps its configuration when it runs from a terminal. */
export function resolveSharedCliConfigRoot(
  platform: NodeJS.Platform,
  environment: Environment,
  homeDirectory: string,
  { variant }: Pick<DesktopApplicationIdentity, "variant">,
): string {
  const { variable, windows, unix } = CONFIG_ROOTS[variant];
  const explicit = environment[variable]?.trim();
  if (explicit) return explicit;
  if (platform !== "win32") {
    // A blank XDG_CONFIG_HOME counts as unset: with the home /home/a, production then gives
    // /home/a/.config/corvane.
    return path.join(environment["XDG_CONFIG_HOME"]?.trim() || path.join(homeDirectory, ".config"), unix);
  }
  const appData = environment["APPDATA"]?.trim();
  if (!appData) throw new Error("DESKTOP_HOST_CONFIG_DIRECTORY_MISSING");
  // The win32 variant joins with backslashes whatever system the code runs on.
  return path.win32.join(appData, windows);
}

/** The key that a development build shares with a control plane on this machine. The desktop never reads it. */
export function resolveDesktopExecutionSigningKeyFile(
  serverUrl: string,
  environment: Environment,
  packaged: boolean,
  temporaryDirectory: string,
  userId: number | undefined,
): string | undefined {
  const explicit = environment["CORVANE_EXECUTION_SIGNING_KEY_FILE"]?.trim();
  if (explicit) return explicit;
  const url = URL.parse(serverUrl);
  const isLocal = url?.protocol === "http:" && ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname);
  // The user id is part of the directory name, so without a usable one there is no path to give.
  if (packaged || !isCount(userId) || !isLocal) return undefined;
  return path.join(temporaryDirectory, `corvane-development-secrets-${userId}`, "execution-signing.key");
}
