import { spawn, type ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { Socket } from "node:net";
import { setTimeout as delay } from "node:timers/promises";

/**
 * Runs a command so that nothing of it outlives this program, however that ends. Outside Windows every
 * command leads a process group of its own, and what it starts has a mark among its variables. A guard in
 * that group reads from a pipe whose other end is here. When the pipe ends, because the command is to be
 * stopped or this program is gone, the guard kills whoever has the mark, also outside the group, and then
 * the group with itself. It is no job of the shell, so that a command may wait for its own.
 */
const MARK = "CORVANE_COMMAND";
const LIST = process.platform === "darwin" ? "ps -AEww" : "ps axeww";
const MARKED = `$(${LIST} -o pid= -o command= | awk -v mark="${MARK}=$2" 'index($0, mark) { print $1 }')`;
const GUARD = `trap "" HUP INT TERM; read -r _ <&3; kill -KILL ${MARKED}; kill -KILL -$$`;
const GUARDED = `( (${GUARD}) </dev/null >/dev/null 2>&1 & ); exec 3<&-; export ${MARK}="$2"; eval "$1"`;
const SHELL = existsSync("/bin/bash") ? "/bin/bash" : "/bin/sh";

const SECRET = /^CORVANE_|_API_KEY$/i;

/** Tools get the user's variables; the application's own, with its addresses and tokens, are not for them. */
function toolEnvironment(): NodeJS.ProcessEnv {
  const entries = Object.entries(process.env).filter(([name]) => !SECRET.test(name));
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
  return spawn(SHELL, ["-c", GUARDED, "command", command, randomUUID()], {
    ...options,
    detached: true,
    stdio: ["ignore", "pipe", "pipe", "pipe"],
  });
}

const hasEnded = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode !== null || signalCode !== null;

function signalTree(child: ChildProcess, pid: number): void {
  if (process.platform === "win32") {
    const options = { stdio: "ignore", windowsHide: true } as const;
    spawn("taskkill", ["/PID", String(pid), "/T", "/F"], options).on("error", () => child.kill());
    return;
  }
  try {
    process.kill(-pid, "SIGTERM");
  } catch {
    // It has just ended.
  }
}

const STOP_GRACE_MS = 500;

/** Ends a command with all that it has started; what isn't gone after a moment is killed. */
export async function stopCommand(child: ChildProcess): Promise<void> {
  const { pid, stdio } = child;
  if (pid === undefined) return;
  // On Windows an ended process can't be told from whoever has its id now.
  if (!hasEnded(child)) {
    signalTree(child, pid);
    await Promise.race([once(child, "exit"), delay(STOP_GRACE_MS)]);
  }
  const guard = stdio[3];
  if (!(guard instanceof Socket) || guard.closed) return;
  guard.resume().end();
  await once(guard, "close");
}
