/*
 * Decides which folders may be a wiki. The first check works on the path alone, by the rules of
 * the given platform; usableDirectory applies it before and after links are resolved, then asks
 * the disk.
 */
import { access, constants, realpath, stat } from "node:fs/promises";
import path from "node:path";

export const LOCATION_DENIED = "DESKTOP_PERSONAL_WIKI_REPOSITORY_LOCATION_DENIED";
const UNAVAILABLE = "DESKTOP_PERSONAL_WIKI_REPOSITORY_UNAVAILABLE";

/**
 * Passed in rather than read from the process, so that one system's rules can be applied on
 * another.
 */
export interface LocationRules {
  readonly platform: NodeJS.Platform;
  readonly environment: NodeJS.ProcessEnv;
}

const UNIX_FOLDERS = ["etc", "usr", "bin", "sbin", "lib", "lib64", "boot", "dev", "proc", "sys"];
const MAC_FOLDERS = ["/System", "/Library", "/Applications", "/private/etc"];
const WINDOWS_VARIABLES = [
  "SystemRoot",
  "windir",
  "ProgramFiles",
  "ProgramW6432",
  "ProgramFiles(x86)",
  "ProgramData",
];

function systemFolders(root: string, { platform, environment }: LocationRules): string[] {
  if (platform !== "win32")
    return [...UNIX_FOLDERS.map((name) => `/${name}`), ...(platform === "darwin" ? MAC_FOLDERS : [])];
  // Variables that are unset or empty drop out here; an empty one would otherwise resolve to the
  // current folder.
  const named = WINDOWS_VARIABLES.flatMap((name) => environment[name] || []);
  return [`${root}$Recycle.Bin`, `${root}System Volume Information`, ...named];
}

/** Refuses the system's own folders, what lies in them, and what holds them. */
export function requireWikiLocation(folder: string, rules: LocationRules): void {
  const { platform } = rules;
  const paths = platform === "win32" ? path.win32 : path.posix;
  const absolute = paths.resolve(folder);
  const { root } = paths.parse(absolute);
  // The separator at the end keeps /usrlocal from matching /usr, as "/usr/" is no start of
  // "/usrlocal/".
  const fold = (file: string) =>
    (platform === "win32" || platform === "darwin" ? file.toLowerCase() : file).replace(/[\\/]$/, "") +
    paths.sep;
  const own = fold(absolute);
  const isDenied =
    own === fold(root) ||
    (platform === "win32" && /^[\\/]{2}[?.][\\/]/.test(folder)) ||
    (platform === "darwin" && own === "/volumes/") ||
    systemFolders(root, rules).some((system) => {
      const other = fold(paths.resolve(system));
      // The first test finds what lies in a system folder, the second what holds one: "/private/"
      // begins "/private/etc/".
      return own.startsWith(other) || other.startsWith(own);
    });
  if (isDenied) throw new Error(LOCATION_DENIED);
}

/** The real path of a folder that may be a wiki, or that may get a new one of the given name. */
export async function usableDirectory(folder: string, rules: LocationRules, newName = ""): Promise<string> {
  const unavailable = (cause?: unknown) => new Error(UNAVAILABLE, { cause });
  requireWikiLocation(path.join(folder, newName), rules);
  const real = await realpath(folder).catch((cause: unknown) => {
    throw unavailable(cause);
  });
  // A harmless path may be a link to a system folder, so the real one is checked too.
  requireWikiLocation(path.join(real, newName), rules);
  const status = await stat(real);
  if (!status.isDirectory()) throw unavailable();
  // The top of a disk holds more than notes.
  if (newName === "" && (await stat(path.dirname(real))).dev !== status.dev) throw new Error(LOCATION_DENIED);
  // A missing permission is passed on with the file system's own error.
  await access(real, constants.R_OK | constants.W_OK);
  return real;
}
