import type { ChildProcess } from "node:child_process";
import spawn from "cross-spawn";
import type { Launch } from "./stdioChannel.ts";

/** On Windows `npx` and its like are batch files, which start only through `cmd.exe` with every argument escaped. */
export const startWindowsProgram = ({ command, args, env }: Launch, cwd: string): ChildProcess =>
  spawn(command, args, { cwd, env, windowsHide: true });
