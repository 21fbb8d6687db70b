/*
 * Picks the configuration folder by variant and platform, from the values passed in and without
 * touching the disk. The variant's own variable wins everywhere, then comes the platform's usual
 * place.
 */
import path from "node:path";

const CONFIG_ROOTS = {
  production: { variable: "CORVANE_CONFIG_DIR", windows: "Corvane", unix: "corvane" },
  development: { variable: "CORVANE_DEV_CONFIG_DIR", windows: "Corvane Dev", unix: "corvane-dev" },
};

/** Where the host program keeps its configuration when it runs from a terminal. */
export function resolveSharedCliConfigRoot(
  platform: NodeJS.Platform,
  environment: Readonly<Record<string, string | undefined>>,
  homeDirectory: string,
  { variant }: { readonly variant: keyof typeof CONFIG_ROOTS },
): string {
  const { variable, windows, unix } = CONFIG_ROOTS[variant];
  const explicit = environment[variable]?.trim();
  if (explicit) return explicit;
  if (platform !== "win32") {
    // A blank variable counts as unset: for production and the home folder `/home/a` this gives
    // `/home/a/.config/corvane`.
    return path.join(environment["XDG_CONFIG_HOME"]?.trim() || path.join(homeDirectory, ".config"), unix);
  }
  const appData = environment["APPDATA"]?.trim();
  // Windows has no fallback to the home folder.
  if (!appData) throw new Error("DESKTOP_HOST_CONFIG_DIRECTORY_MISSING");
  return path.win32.join(appData, windows);
}
