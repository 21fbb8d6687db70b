/*
 * Holds the rules for search paths on which the rest of the process code builds: reading
 * variables, splitting and merging entries, listing the usual tool directories and finding a
 * program. Most functions take the platform as an argument and work on text alone, so listed
 * directories may not exist. `findOnSearchPath` is the exception: it asks the file system and
 * follows the running platform. Directories taken from variables pass through `safeDirectory`,
 * which keeps out values that would break the path.
 */
import { access, constants } from "node:fs/promises";
import path from "node:path";

export type Environment = Record<string, string | undefined>;

export const desktopToolNodeVersion = "24.14.0";

const rules = (platform: NodeJS.Platform) => (platform === "win32" ? path.win32 : path.posix);

export const pathDelimiter = (platform: NodeJS.Platform) => rules(platform).delimiter;

/**
 * Empty entries go, because Unix shells read one as the current directory.
 */
export const splitPath = (text: string | undefined, delimiter: string) =>
  (text ?? "").split(delimiter).filter((entry) => entry !== "");

/** Variable names differ in letter case between systems and shells; the exact name wins. */
export function readEnvironmentValue(environment: Environment, key: string): string | undefined {
  // An empty string counts as set, so it also hides other spellings. Among the others, the first
  // one with a value is taken.
  if (environment[key] !== undefined) return environment[key];
  const wanted = key.toLowerCase();
  const name = Object.keys(environment).find(
    (candidate) => candidate.toLowerCase() === wanted && environment[candidate] !== undefined,
  );
  return name === undefined ? undefined : environment[name];
}

export function isCleanAbsolutePath(value: string, platform: NodeJS.Platform): boolean {
  // Null characters can't be passed to a program, and line breaks would spoil text that is read by
  // lines.
  return rules(platform).isAbsolute(value) && !/[\0\r\n]/.test(value);
}

/** A directory that can stand on a search path. */
export function safeDirectory(value: string | undefined, platform: NodeJS.Platform): string | undefined {
  if (value === undefined || !isCleanAbsolutePath(value, platform)) return undefined;
  // `/odd:home` would become two entries on Unix. On Windows the delimiter is a semicolon, so the
  // colon after a drive letter does no harm.
  return value.includes(pathDelimiter(platform)) ? undefined : value;
}

export function mergePathEntries(
  entries: readonly string[],
  delimiter: string,
  caseInsensitive: boolean,
): string {
  // A map keeps the order of insertion, so the first spelling stays at its first place:
  // `C:\Tools`, `c:\tools`, `C:\Windows` give two entries if case is ignored. Paths aren't
  // normalised, so a trailing slash makes a different entry.
  const kept = new Map<string, string>();
  for (const entry of entries) {
    const key = caseInsensitive ? entry.toLowerCase() : entry;
    if (entry !== "" && !kept.has(key)) kept.set(key, entry);
  }
  return [...kept.values()].join(delimiter);
}

/** Directories below a base that may be unknown, which leaves them out. */
function below(platform: NodeJS.Platform, entries: readonly (readonly [string | undefined, ...string[]])[]) {
  return entries.flatMap(([base, ...segments]) => {
    const directory = safeDirectory(base, platform);
    return directory === undefined
      ? []
      : [segments.length ? rules(platform).join(directory, ...segments) : directory];
  });
}

export function commonUnixToolDirectories(
  environment: Environment,
  platform: NodeJS.Platform,
  home: string | undefined,
): string[] {
  const read = (key: string) => readEnvironmentValue(environment, key);
  // Places that the user set by variable precede the defaults below the home, so a moved
  // installation wins over a leftover one.
  return [
    ...below(platform, [
      [read("NPM_CONFIG_PREFIX"), "bin"],
      [read("PNPM_HOME")],
      [read("VOLTA_HOME"), "bin"],
      [read("BUN_INSTALL"), "bin"],
      [read("CARGO_HOME"), "bin"],
      [read("XDG_DATA_HOME"), "pnpm"],
      [home, ".local/bin"],
      [home, "npm-global/bin"],
      [home, ".npm-global/bin"],
      [home, ".local/share/pnpm"],
      [home, ".volta/bin"],
      [home, ".bun/bin"],
      [home, ".cargo/bin"],
      ...(platform === "darwin" ? [[home, "Library/pnpm"] as const] : []),
    ]),
    "/opt/homebrew/bin",
    "/usr/local/bin",
    ...(platform === "linux" ? ["/home/linuxbrew/.linuxbrew/bin"] : []),
  ];
}

export function commonWindowsToolDirectories(environment: Environment, fallbackHome?: string): string[] {
  const read = (key: string) => safeDirectory(readEnvironmentValue(environment, key), "win32");
  // The fallback isn't checked here, but `below` checks it and leaves it out if it can't be used.
  const profile = read("USERPROFILE") ?? read("HOME") ?? fallbackHome;
  return below("win32", [
    [read("NPM_CONFIG_PREFIX")],
    [read("PNPM_HOME")],
    [read("VOLTA_HOME"), "bin"],
    [read("BUN_INSTALL"), "bin"],
    [read("CARGO_HOME"), "bin"],
    [read("APPDATA"), "npm"],
    [read("LOCALAPPDATA"), "pnpm"],
    [read("LOCALAPPDATA"), "Microsoft", "WinGet", "Links"],
    [profile, ".volta", "bin"],
    [profile, ".bun", "bin"],
    [profile, ".cargo", "bin"],
    [profile, "scoop", "shims"],
  ]);
}

export interface DesktopToolLocations {
  readonly node: string;
  readonly nodeBin: string;
  readonly npmPrefix: string;
  readonly npmBin: string;
}

/** Where the tools that the application installs for the user live; nowhere but on Windows and macOS. */
export function desktopToolLocations(
  environment: Environment,
  platform: NodeJS.Platform = process.platform,
  architecture: string = process.arch,
): DesktopToolLocations | undefined {
  const windows = platform === "win32";
  if (!windows && platform !== "darwin") return undefined;
  const { join } = rules(platform);
  const root = safeDirectory(readEnvironmentValue(environment, windows ? "LOCALAPPDATA" : "HOME"), platform);
  if (root === undefined) return undefined;
  const base = windows ? join(root, "Programs", "Corvane") : join(root, ".local", "share", "corvane");
  // On macOS with the home `/Users/li` and arm64, this is
  // `/Users/li/.local/share/corvane/nodejs/v24.14.0-arm64`. Version and architecture in the name
  // keep different installations apart.
  const node = join(base, "nodejs", `v${desktopToolNodeVersion}-${architecture}`);
  const npmPrefix = join(base, "npm-global");
  // Node for Windows has its programs at the top of its folder, and npm puts global commands right
  // into the prefix there; elsewhere both use `bin`.
  return {
    node,
    nodeBin: windows ? node : join(node, "bin"),
    npmPrefix,
    npmBin: windows ? npmPrefix : join(npmPrefix, "bin"),
  };
}

/** The program that starts by this name, if it is installed. */
export async function findOnSearchPath(
  name: string,
  environment: Environment = process.env,
): Promise<string | undefined> {
  // A name with an extension, or a name on other systems, is tried as it stands.
  const extensions =
    process.platform === "win32" && path.extname(name) === ""
      ? splitPath(readEnvironmentValue(environment, "PATHEXT") ?? ".EXE;.CMD;.BAT", ";")
      : [""];
  // An absolute name is tried alone, as joining it to an empty folder leaves it whole. Relative
  // entries of the path are skipped, since their meaning would change with the working directory.
  const folders = path.isAbsolute(name)
    ? [""]
    : splitPath(readEnvironmentValue(environment, "PATH"), path.delimiter).filter((each) =>
        path.isAbsolute(each),
      );
  // All extensions are tried in one folder before the next: with `.EXE;.CMD`, a `rg.CMD` in the
  // first folder wins over a `rg.EXE` in the second.
  for (const file of folders.flatMap((folder) => extensions.map((end) => path.join(folder, name + end))))
    if (
      await access(file, constants.X_OK).then(
        () => true,
        () => false,
      )
    )
      return file;
  return undefined;
}
