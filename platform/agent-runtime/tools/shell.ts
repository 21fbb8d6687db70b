import { spawn, type ChildProcess } from "node:child_process";
import { existsSync } from "node:fs";

/**
 * Runs a command so that nothing of it outlives this program, however that ends. Outside Windows every
 * command leads a process group of its own. A guard in that group reads from a pipe whose other end is
 * here: when this program is gone, the pipe ends, and the guard kills its group. It is no job of the
 * shell, so that a command may wait for its own.
 */
const GUARDED = `( (read -r _ <&3; kill -KILL -$$) </dev/null >/dev/null 2>&1 & ); exec 3<&-; eval "$1"`;
const SHELL = existsSync("/bin/bash") ? "/bin/bash" : "/bin/sh";

/** Tools get the user's variables; the application's own, with its addresses and tokens, are not for them. */
function toolEnvironment(): NodeJS.ProcessEnv {
  const entries = Object.entries(process.env).filter(([name]) => !name.toUpperCase().startsWith("CORVANE_"));
  return { ...Object.fromEntries(entries), GIT_TERMINAL_PROMPT: "0", PAGER: "cat", GIT_PAGER: "cat" };
}

export const shellName = process.platform === "win32" ? "cmd.exe" : SHELL;

export function startCommand(command: string, cwd: string): ChildProcess {
  const options = { cwd, env: toolEnvironment(), windowsHide: true } as const;
  if (process.platform === "win32") {
    // Otherwise programs write in the encoding of the system's language.
    return spawn(`chcp 65001>nul & ${command}`, {
      ...options,
      shell: true,
      stdio: ["ignore", "pipe", "pipe"],
    });
  }
  return spawn(SHELL, ["-c", GUARDED, "command", command], {
    ...options,
    detached: true,
    stdio: ["ignore", "pipe", "pipe", "pipe"],
  });
}

const hasEnded = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode !== null || signalCode !== null;

/** A group lives on after its leader; on Windows an ended process can't be told from whoever has its id now. */
function signalTree(child: ChildProcess, signal: "SIGTERM" | "SIGKILL"): void {
  const { pid } = child;
  if (pid === undefined) return;
  if (process.platform === "win32") {
    if (hasEnded(child)) return;
    const options = { stdio: "ignore", windowsHide: true } as const;
    spawn("taskkill", ["/PID", String(pid), "/T", "/F"], options).on("error", () => child.kill());
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    // Nobody of the group is left.
  }
}

const STOP_GRACE_MS = 500;

/** Ends a command with all that it has started; what isn't gone after a moment is killed. */
export async function stopCommand(child: ChildProcess): Promise<void> {
  if (!hasEnded(child)) {
    signalTree(child, "SIGTERM");
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, STOP_GRACE_MS);
      child.once("exit", () => {
        clearTimeout(timer);
        resolve();
      });
    });
  }
  signalTree(child, "SIGKILL");
}
