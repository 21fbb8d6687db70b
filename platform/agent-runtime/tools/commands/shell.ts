import { spawn, type ChildProcess } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { Socket } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import { windowsPowerShell, windowsProgram } from "@corvane/node/systemPrograms.ts";
import { endLeftovers, type EndedShell } from "./windowsLeftovers.ts";

/**
 * Runs a command so that nothing of it outlives this program, however that ends. Outside Windows each
 * command leads a process group, with a guard that reads a pipe whose other end is here. When the pipe
 * closes, the guard ends the group and every process that has left it, which it recognises by:
 *
 * - a mark in the environment;
 * - on Linux, the same mark as the limit on file locks, which the kernel no longer enforces but which is
 *   inherited through `setsid` and `env -i`;
 * - descent from a process of the group or a marked one.
 *
 * The guard is not a job of the shell, so a command may `wait` for its own jobs.
 */
const MARK = "CORVANE_COMMAND";
const IS_LINUX = process.platform === "linux";
const PS = process.platform === "darwin" ? "ps -AEww" : "ps axeww";

const DESCENDANTS = `
  { parent[$1] = $2; if ($1 == leader || index($0, mark)) found[$1] = 1 }
  END {
    do {
      grown = 0
      for (pid in parent) if (!(pid in found) && (parent[pid] in found)) grown = found[pid] = 1
    } while (grown)
    for (pid in found) print pid
  }`;
const BY_ENVIRONMENT = `${PS} -o pid= -o ppid= -o command= | awk -v leader=$$ -v mark="${MARK}=$mark" '${DESCENDANTS}'`;
const BY_LIMIT = `grep -l "^Max file locks  *$mark " /proc/[0-9]*/limits | cut -d/ -f3`;

const GUARD = `
  trap "" HUP INT TERM
  mark=$2
  members() { ${BY_ENVIRONMENT}; ${IS_LINUX ? BY_LIMIT : ":"}; }
  any_alive() { for pid in $pids; do kill -0 $pid && return; done; false; }
  read -r _ <&3
  pids=$(members)
  if any_alive; then
    kill -TERM $pids; kill -TERM -$$
    for _ in 1 2 3 4 5 6; do sleep 0.05; any_alive || break; done
    kill -KILL $pids $(members)
  fi
  kill -KILL -$$`;
// bash calls the limit -x, dash -w.
const SET_LIMIT = IS_LINUX ? `{ ulimit -S -x $2 || ulimit -S -w $2; } 2>/dev/null;` : "";
const START_GUARD = `( (${GUARD}) </dev/null >/dev/null 2>&1 & ); exec 3<&-; ${SET_LIMIT} export ${MARK}="$2"`;
const GUARDED = `${START_GUARD}; eval "$1"`;
/** The shell reads neither the program nor its arguments. */
const GUARDED_PROGRAM = `${START_GUARD}; program=$1; shift 2; exec "$program" "$@"`;
const SHELL = existsSync("/bin/bash") ? "/bin/bash" : "/bin/sh";

/** All marks have the same length, so none is the prefix of another. */
const newMark = (): string => String(randomInt(1e14, 2e14));

const SECRET = /^CORVANE_|_API_KEY$/i;

/** Tools get the user's variables, but not the application's addresses and tokens. */
function toolEnvironment(): NodeJS.ProcessEnv {
  const entries = Object.entries(process.env).filter(([name]) => !SECRET.test(name));
  return {
    ...Object.fromEntries(entries),
    GIT_TERMINAL_PROMPT: "0",
    PAGER: "cat",
    GIT_PAGER: "cat",
    // An editor would open on the user's screen, and the command wait for it. This one keeps the text as it is.
    EDITOR: ":",
    VISUAL: ":",
    GIT_EDITOR: ":",
    GIT_SEQUENCE_EDITOR: ":",
  };
}

export const shellName = process.platform === "win32" ? "Windows PowerShell 5.1 (which has no &&)" : SHELL;

/** The command's own exit code, or 1 when its last step failed without one. */
const WINDOWS_END = "if (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE }; exit 1 }";
/** Otherwise programs write in the encoding of the system's language. Some companies forbid to set it. */
const WINDOWS_START = `$ProgressPreference = 'SilentlyContinue'
try { [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false } catch {}`;

/** Connectors' skills, too, give their commands as PowerShell takes them. */
export const windowsScript = (command: string): string => `${WINDOWS_START}\n${command}\n${WINDOWS_END}`;

const endedShells = new WeakMap<ChildProcess, EndedShell>();

/** `variables` are the command's own. */
export function startCommand(command: string, cwd: string, variables: NodeJS.ProcessEnv = {}): ChildProcess {
  const options = { cwd, env: { ...toolEnvironment(), ...variables }, windowsHide: true } as const;
  if (process.platform === "win32") {
    const flags = ["-NoLogo", "-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass"];
    const startedAt = Date.now();
    const child = spawn(windowsPowerShell(), [...flags, "-Command", windowsScript(command)], {
      ...options,
      stdio: ["ignore", "pipe", "pipe"],
    });
    const { pid: id } = child;
    if (id !== undefined)
      child.once("exit", () => endedShells.set(child, { id, startedAt, endedAt: Date.now() }));
    return child;
  }
  return spawn(SHELL, ["-c", GUARDED, "command", command, newMark()], {
    ...options,
    detached: true,
    stdio: ["ignore", "pipe", "pipe", "pipe"],
  });
}

/** Starts a program with exactly this environment and an open input, guarded like a command. Not for Windows. */
export function startProgram(
  program: string,
  args: readonly string[],
  cwd: string,
  env: NodeJS.ProcessEnv,
): ChildProcess {
  // Not bash, which reads the user's start-up files when its input is a socket.
  return spawn("/bin/sh", ["-c", GUARDED_PROGRAM, "program", program, newMark(), ...args], {
    cwd,
    env,
    detached: true,
    stdio: ["pipe", "pipe", "pipe", "pipe"],
  });
}

const hasEnded = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode !== null || signalCode !== null;

const TASKKILL_WAIT_MS = 500;

async function stopOnWindows(child: ChildProcess): Promise<void> {
  const shell = endedShells.get(child);
  // Without PowerShell, or where a company restricts it, they stay.
  if (shell) return endLeftovers(shell).catch(() => undefined);
  // The id of an ended process may belong to another one by now.
  if (hasEnded(child)) return;
  spawn(windowsProgram("taskkill.exe"), ["/PID", String(child.pid), "/T", "/F"], {
    stdio: "ignore",
    windowsHide: true,
  })
    .on("error", () => child.kill())
    .on("exit", (code) => code !== 0 && child.kill());
  await Promise.race([once(child, "exit"), delay(TASKKILL_WAIT_MS)]);
}

/** Ends a command with all that it has started; what ignores SIGTERM for a moment is killed. */
export async function stopCommand(child: ChildProcess): Promise<void> {
  if (child.pid === undefined) return;
  if (process.platform === "win32") return stopOnWindows(child);
  const guard = child.stdio[3];
  if (guard instanceof Socket && !guard.closed) await once(guard.resume().end(), "close");
  if (hasEnded(child)) return;
  try {
    // The command may have killed its guard.
    process.kill(-child.pid, "SIGKILL");
  } catch {
    // It has just ended.
  }
}
