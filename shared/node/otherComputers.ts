import path from "node:path";

/**
 * Whether a resolved path leads to a computer that the folder isn't on. Merely to look whether something is there,
 * Windows signs in to it as the user, so whoever names it gets to know what opens their account.
 */
export const isOnOtherComputer = (folder: string, file: string, platform = process.platform): boolean =>
  platform === "win32" &&
  file.startsWith("\\\\") &&
  path.win32.parse(file).root.toLowerCase() !== path.win32.parse(folder).root.toLowerCase();
