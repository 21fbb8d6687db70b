import { spawn, type ChildProcessWithoutNullStreams } from "node:child_process";
import type { Writable } from "node:stream";
import type { Environment } from "./searchPath.ts";

/**
 * The guard reads a pipe whose other end is here. A line ends it; the end of this program ends the pipe
 * without one, and then the guard ends the child's process group.
 */
const GUARDED = `( ( read -r _ <&3 || kill -KILL -$$ ) </dev/null >/dev/null 2>&1 & )
exec 3<&-; program=$1; shift; exec "$program" "$@"`;

/** With these codes the shell reports a program that is missing or can't be run. */
export const NOT_STARTED: readonly (number | null)[] = [126, 127];

/**
 * Starts a tool that must not outlive this program, even if that is killed: one that waits for a sign-in
 * would wait on. It leads a process group. Windows has no such guard.
 */
export function startGuardedChild(
  executable: string,
  args: readonly string[],
  env: Environment,
): ChildProcessWithoutNullStreams {
  if (process.platform === "win32") return spawn(executable, args, { env, windowsHide: true });
  const child = spawn("/bin/sh", ["-c", GUARDED, "tool", executable, ...args], {
    env,
    detached: true,
    stdio: ["pipe", "pipe", "pipe", "pipe"],
  });
  const guard = child.stdio[3] as Writable;
  guard.on("error", () => undefined);
  child.once("exit", () => guard.end("\n"));
  return child as unknown as ChildProcessWithoutNullStreams;
}
