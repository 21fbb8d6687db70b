import { hasControlCharacter, textOf } from "../validation/values.ts";

/** Whether a file's name leads to no other folder. */
export const isBareFileName = (name: string): boolean =>
  name !== "." && name !== ".." && !/[\\/]/.test(name) && !hasControlCharacter(name);

/** Windows has other uses for these names, or leaves a part of them out: no program can open or delete such a file. */
export const isRefusedOnWindows = (name: string): boolean =>
  /[<>:"|?*]|[. ]$|^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³])(?:\.|$)/i.test(name);

/** Whether a path leads to something below a folder, on every system. */
export const isRelativeFilePath = (path: string): boolean =>
  !/^[a-z]:[\\/]/i.test(path) && path.split(/[\\/]/).every((part) => !/^\.{0,2}$/.test(part));

/**
 * The path below a folder with slashes between its parts, or nothing for one that leads out of it. Only on
 * Windows does a backslash part folders; elsewhere it belongs to a name.
 */
export function relativeFilePath(path: string, platform: string): string | undefined {
  if (!isRelativeFilePath(path)) return undefined;
  return platform === "win32" ? path.replaceAll("\\", "/") : path;
}

export const isMediaType = textOf(/^[a-z\d][\w!#$&^.+-]*\/[a-z\d][\w!#$&^.+-]*$/i);
