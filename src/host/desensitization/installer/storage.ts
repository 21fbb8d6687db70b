import { lstat, mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { createFileAtomically } from "../../files/atomicWrite.ts";
import { hasCode } from "../../files/durable.ts";
import { isMissing } from "../../files/readText.ts";

/** In the compact layout a component's directory has its code for a name. */
export const componentCodes = {
  python: "p",
  hanlp: "h",
  ocr: "o",
  office: "l",
  fonts: "f",
  engine: "e",
} as const;
export type ComponentName = keyof typeof componentCodes;
export const componentNames = Object.keys(componentCodes) as ComponentName[];
export const dependencyNames = componentNames.filter((name) => name !== "engine");

/** Short names keep deep trees usable on Windows; a marker beside the directory holds the whole id. */
export type ComponentLayout = "compact-v1" | "legacy";
export const defaultComponentLayout: ComponentLayout = process.platform === "win32" ? "compact-v1" : "legacy";

/** In UTF-16 code units, whether or not the computer knows longer paths. */
export const WINDOWS_PATH_BUDGET = 247;

const SHORT_ID_LENGTH = 16;
export const isDigest = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{64}$/.test(value);

export interface StorageRoots {
  /** Holds the components. */
  readonly home: string;
  /** Holds private state. */
  readonly stateHome: string;
  /** Where earlier versions kept components on Windows. */
  readonly legacyHome?: string;
}

export function desensitizationStorageRoots(
  profile: string,
  userData: string,
  variant: string,
  platform: NodeJS.Platform = process.platform,
): StorageRoots {
  if (platform !== "win32") {
    const home = path.join(userData, "desensitization");
    return { home, stateHome: home };
  }
  const stateHome = path.win32.join(userData, "desensitization");
  const home = path.win32.join(profile, ".cv", variant === "development" ? "d" : "p");
  return { home, stateHome, legacyHome: stateHome };
}

const invalid = () => new Error("DESENSITIZATION_MANIFEST_INVALID");

export function componentPath(
  home: string,
  name: ComponentName,
  id: string,
  layout = defaultComponentLayout,
): string {
  if (!isDigest(id) || !Object.hasOwn(componentCodes, name)) throw invalid();
  return path.join(componentsDirectory(home, name, layout), layout === "legacy" ? id : shortId(id));
}

/** Holds all versions of one component. */
export const componentsDirectory = (home: string, name: ComponentName, layout: ComponentLayout): string =>
  layout === "legacy" ? path.join(home, "components", name) : path.join(home, "c", componentCodes[name]);

const shortId = (id: string) => id.slice(0, SHORT_ID_LENGTH);

const markerOf = (directory: string) => `${directory}.id`;

/** Nothing when there is nothing of that name; links are not followed. */
export const statusIfPresent = (file: string) =>
  lstat(file).catch((failure) => {
    if (isMissing(failure)) return undefined;
    throw failure;
  });

export const isRealDirectory = async (directory: string): Promise<boolean> =>
  (await statusIfPresent(directory))?.isDirectory() ?? false;

async function makeRealDirectory(directory: string, withParents = false): Promise<void> {
  await mkdir(directory, { recursive: withParents, mode: 0o700 }).catch((failure) => {
    if (!hasCode(failure, "EEXIST")) throw failure;
  });
  if (!(await isRealDirectory(directory))) throw new Error("DESENSITIZATION_PATH_UNAVAILABLE");
}

/**
 * Prepares the place that a verified component is moved to. The marker comes before the directory, so a
 * directory without one is somebody else's and stays as it is.
 */
export async function claimComponentPath(
  home: string,
  name: ComponentName,
  id: string,
  layout = defaultComponentLayout,
): Promise<string> {
  const directory = componentPath(home, name, id, layout);
  const parent = path.dirname(directory);
  for (const each of [home, path.dirname(parent), parent]) await makeRealDirectory(each);
  if (layout === "legacy") return directory;
  const marker = await statusIfPresent(markerOf(directory));
  if (!marker && (await statusIfPresent(directory))) throw invalid();
  if (!marker) await createFileAtomically(markerOf(directory), id);
  if (!(await componentPathMatches(home, name, id, layout))) throw invalid();
  return directory;
}

/** Whether the directory belongs to this id, and not to another one that begins alike. */
export async function componentPathMatches(
  home: string,
  name: ComponentName,
  id: string,
  layout = defaultComponentLayout,
): Promise<boolean> {
  const marker = markerOf(componentPath(home, name, id, layout));
  if (layout === "legacy") return true;
  const status = await statusIfPresent(marker);
  return status?.isFile() === true && status.size === id.length && (await readFile(marker, "utf8")) === id;
}

export function assertWindowsPathBudget(
  root: string,
  paths: readonly string[],
  platform: NodeJS.Platform = process.platform,
): void {
  if (platform !== "win32") return;
  for (const each of paths) {
    const resolved = path.win32.resolve(root, each);
    if (resolved.startsWith("\\\\?\\") || resolved.length > WINDOWS_PATH_BUDGET) {
      throw new Error("DESENSITIZATION_PATH_TOO_LONG");
    }
  }
}

export async function ensureStorageDirectory(home: string): Promise<void> {
  assertWindowsPathBudget(home, [
    path.join("downloads", `${"0".repeat(64)}.part.json`),
    path.join(".i-000000", "current.json"),
  ]);
  await makeRealDirectory(path.dirname(home), true);
  await makeRealDirectory(home);
}
