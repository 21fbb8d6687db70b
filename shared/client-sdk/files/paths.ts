import { hasControlCharacter, textOf } from "../validation/values.ts";

/** Whether a file's name leads to no other folder. */
export const isBareFileName = (name: string): boolean =>
  name !== "." && name !== ".." && !/[\\/]/.test(name) && !hasControlCharacter(name);

/** Windows has other uses for these names, or leaves a part of them out: no program can open or delete such a file. */
export const isRefusedOnWindows = (name: string): boolean =>
  /[<>:"|?*]|[. ]$|^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³])(?:\.|$)/i.test(name);

/** The path below a folder with slashes between its parts, or nothing for one that leads out of it. */
export function relativeFilePath(given: string): string | undefined {
  const path = given.replaceAll("\\", "/");
  const isInside = !/^[a-z]:\//i.test(path) && path.split("/").every((part) => !/^\.{0,2}$/.test(part));
  return isInside ? path : undefined;
}

export const isMediaType = textOf(/^[a-z\d][\w!#$&^.+-]*\/[a-z\d][\w!#$&^.+-]*$/i);
