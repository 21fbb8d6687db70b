import { spawn, type ChildProcess, type SpawnOptions } from "node:child_process";
import { windowsPowerShell } from "@corvane/node/systemPrograms.ts";
import { executeFile } from "./programs.ts";
import type { Environment } from "./searchPath.ts";

/** A text as a PowerShell literal; it takes the typographic quotes for straight ones. */
export const powerShellLiteral = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, "$&$&")}'`;

/** A script as `-EncodedCommand` takes it, where no other program's quoting rules can change it. */
export const encodePowerShell = (script: string): string => Buffer.from(script, "utf16le").toString("base64");

export const resolveWindowsPowerShellExecutable = (environment: Environment): string =>
  windowsPowerShell(environment);

const hiddenArguments = (script: string): string[] => [
  "-NoLogo",
  "-NoProfile",
  "-NonInteractive",
  "-ExecutionPolicy",
  "Bypass",
  "-EncodedCommand",
  encodePowerShell(script),
];

/** Starts a script that goes on by itself, without a window. */
export const startPowerShell = (script: string, options: SpawnOptions = {}): ChildProcess =>
  spawn(resolveWindowsPowerShellExecutable(process.env), hiddenArguments(script), {
    windowsHide: true,
    ...options,
  });

/** Runs a script to its end, without a window, and gives what it printed. */
export async function runPowerShell(
  script: string,
  options: { readonly timeoutMs: number; readonly env?: Environment; readonly cwd?: string },
): Promise<string> {
  const executable = resolveWindowsPowerShellExecutable(process.env);
  const { stdout } = await executeFile(executable, hiddenArguments(script), {
    windowsHide: true,
    timeout: options.timeoutMs,
    cwd: options.cwd,
    env: options.env ?? process.env,
  });
  return stdout;
}
