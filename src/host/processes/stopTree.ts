import { spawn, type ChildProcess } from "node:child_process";
import { windowsProgram } from "@corvane/node/systemPrograms.ts";
import { waitFor } from "../../shared/async/waitFor.ts";

type Signal = "SIGTERM" | "SIGKILL";
type Ending = Pick<ChildProcess, "exitCode" | "signalCode">;
type Child = Ending & Pick<ChildProcess, "pid" | "kill">;

export const hasEnded = ({ exitCode, signalCode }: Ending): boolean =>
  exitCode !== null || signalCode !== null;

/** Whether there was anybody in the group. */
function signalGroup(leader: number, signal: Signal): boolean {
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}

/**
 * `taskkill` fails for a program without a window unless forced, and when it cannot end a descendant. Only
 * then is the child signalled alone, which would leave running what it has started.
 */
function taskkill(child: Child, pid: number, signal: Signal, isForced = signal === "SIGKILL"): void {
  const options = { stdio: "ignore", windowsHide: true } as const;
  spawn(windowsProgram("taskkill.exe"), ["/PID", String(pid), "/T", ...(isForced ? ["/F"] : [])], options)
    .on("error", () => hasEnded(child) || child.kill(signal))
    .on("exit", (code) => {
      if (code === 0 || hasEnded(child)) return;
      if (isForced) child.kill(signal);
      else taskkill(child, pid, signal, true);
    });
}

/**
 * Signals a child and everything that it has started. Outside Windows the child must lead a process
 * group of its own (`detached`). Never fails, and does nothing once the child has ended.
 */
export function signalProcessTree(child: Child, signal: Signal): void {
  const { pid } = child;
  if (pid === undefined || hasEnded(child)) return;
  if (process.platform === "win32") taskkill(child, pid, signal);
  else if (!signalGroup(pid, signal)) child.kill(signal);
}

/**
 * Ends what a child that has ended left running, which may hold the child's output open. Windows ends a
 * program's children with it.
 */
export function killLeftovers({ pid }: Child): void {
  if (pid !== undefined && process.platform !== "win32") signalGroup(pid, "SIGKILL");
}

/**
 * Ends a child and everything that it has started: first gracefully, and what is left after the wait
 * is killed. Gives whether the child has ended, which takes two waits at most.
 */
export async function stopProcessTree(child: ChildProcess, waitMilliseconds: number): Promise<boolean> {
  if (child.pid === undefined) return true;
  const ended = Promise.withResolvers<void>();
  if (hasEnded(child)) ended.resolve();
  else child.once("exit", () => ended.resolve());
  signalProcessTree(child, "SIGTERM");
  const hasObeyed = await waitFor(ended.promise, waitMilliseconds);
  signalProcessTree(child, "SIGKILL");
  if (hasObeyed) killLeftovers(child);
  return hasObeyed || waitFor(ended.promise, waitMilliseconds);
}
