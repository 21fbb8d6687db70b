import path from "node:path";

type Environment = Readonly<Record<string, string | undefined>>;

/**
 * One of the system's own programs by its full path, where the system names its folder: Windows looks for a bare
 * name in the current folder first, which may be somebody else's.
 */
export function windowsProgram(name: string, environment: Environment = process.env): string {
  const root = environment["SystemRoot"]?.trim() || environment["WINDIR"]?.trim() || "";
  return path.win32.isAbsolute(root) ? path.win32.join(root, "System32", name) : path.win32.basename(name);
}

export const windowsPowerShell = (environment?: Environment): string =>
  windowsProgram("WindowsPowerShell\\v1.0\\powershell.exe", environment);
