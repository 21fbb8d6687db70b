import { spawn, type ChildProcess } from "node:child_process";

/**
 * Signals a child and everything that it has started. Outside Windows the child must lead a process
 * group of its own (`detached`). Never fails, and does nothing once the child has ended.
 */
export function signalProcessTree(child: ChildProcess, signal: "SIGTERM" | "SIGKILL"): void {
  const { pid } = child;
  if (pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  if (process.platform !== "win32") {
    try {
      process.kill(-pid, signal);
    } catch {
      child.kill(signal);
    }
    return;
  }
  const force = signal === "SIGKILL" ? ["/F"] : [];
  const taskkill = spawn("taskkill", ["/PID", String(pid), "/T", ...force], {
    stdio: "ignore",
    windowsHide: true,
  });
  taskkill.on("error", () => child.kill(signal));
  taskkill.on("exit", (code) => {
    if (code !== 0) child.kill(signal);
  });
}
