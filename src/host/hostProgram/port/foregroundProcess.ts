import { spawn, type StdioOptions } from "node:child_process";
import { waitForChildSpawn } from "../../processes/programs.ts";
import type { Environment } from "../../processes/searchPath.ts";

export interface ProcessExit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

export interface ForegroundProcess {
  readonly pid: number;
  /** Proof that the process has ended. Never fails. */
  readonly exited: Promise<ProcessExit>;
  terminate(signal: NodeJS.Signals): void;
}

/** Not detached: the child stays in the application's process tree. */
export async function spawnDesktopHostForegroundProcess(
  executable: string,
  commandLine: readonly string[],
  { env, windowsHide }: { readonly env: Environment; readonly windowsHide: boolean },
): Promise<ForegroundProcess> {
  // Windows ends a process at any signal, unheard. There the end of a channel asks it to stop.
  const stdio: StdioOptions = process.platform === "win32" ? ["ignore", "ignore", "ignore", "ipc"] : "ignore";
  const child = spawn(executable, commandLine, { env, windowsHide, stdio });
  const exited = new Promise<ProcessExit>((resolve) =>
    child.once("exit", (code, signal) => resolve({ code, signal })),
  );
  // A signal that cannot be delivered is reported as an error, and says nothing about the child's end.
  child.on("error", () => undefined);
  await waitForChildSpawn(child);
  if (!child.pid) throw new Error("DESKTOP_TASK_RUNTIME_PID_MISSING");
  return {
    pid: child.pid,
    exited,
    terminate(signal) {
      if (signal === "SIGTERM" && child.connected) child.disconnect();
      else child.kill(signal);
    },
  };
}

export type SpawnForeground = typeof spawnDesktopHostForegroundProcess;
