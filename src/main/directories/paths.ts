import path from "node:path";

const DRIVE = /^[a-z]:\//i;

/** An absolute path with "/" separators, a lower-case drive letter and no "." or ".." segments. */
export function canonicalPath(input: string): string {
  const value = input.trim().replaceAll("\\", "/");
  const prefix = /^(?:[a-z]:\/|\/\/?)/i.exec(value)?.[0];
  if (!prefix) throw new Error("DIRECTORY_PATH_INVALID");
  const segments: string[] = [];
  for (const segment of value.slice(prefix.length).split("/")) {
    if (segment === "..") segments.pop();
    else if (segment !== "" && segment !== ".") segments.push(segment);
  }
  return prefix.toLowerCase() + segments.join("/");
}

/** The form in which canonical paths compare: without case wherever Windows names them. */
export function projectPathKey(canonical: string, platform: NodeJS.Platform = process.platform): string {
  const ignoresCase = DRIVE.test(canonical) || (platform === "win32" && canonical.startsWith("//"));
  return ignoresCase ? canonical.toLowerCase() : canonical;
}

export const samePath = (one: string, other: string): boolean =>
  projectPathKey(one) === projectPathKey(other);

/** A drive root contains its whole drive; "/" contains only itself, so choosing it opens no whole system. */
export function within(root: string, candidate: string): boolean {
  const key = projectPathKey(root);
  const prefix = DRIVE.test(key) && key.endsWith("/") ? key : `${key}/`;
  return samePath(root, candidate) || projectPathKey(candidate).startsWith(prefix);
}

/** The tree in which the application is installed: on macOS its bundle. */
export function desktopInstallationRoot(
  platform: NodeJS.Platform,
  executablePath: string,
  resourcesPath: string,
): string {
  if (platform === "darwin") return path.posix.resolve(resourcesPath, "../..");
  return (platform === "win32" ? path.win32 : path.posix).dirname(executablePath);
}
