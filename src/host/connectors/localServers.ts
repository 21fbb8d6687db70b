import { spawn, type ChildProcess } from "node:child_process";
import type { McpChannel } from "@corvane/mcp/channel.ts";
import { stdioChannel, type BuiltinServers, type Launch } from "@corvane/mcp/stdioChannel.ts";
import { startWindowsProgram } from "@corvane/mcp/windowsProgram.ts";
import { killLeftovers, stopProcessTree } from "../processes/stopTree.ts";

const STOP_WAIT_MS = 1_000;

export interface LocalServerOptions extends BuiltinServers {
  readonly workDirectory: string;
}

const running = new Set<ChildProcess>();
// Each leads a process group of its own, and would outlive a quit.
process.once("exit", () => running.forEach(killLeftovers));

/** A server as a child of the host. No shell interprets its arguments. */
export function localServerChannel(launch: Launch, cwd: string): McpChannel {
  return stdioChannel(
    () => {
      const child =
        process.platform === "win32"
          ? startWindowsProgram(launch, cwd)
          : spawn(launch.command, launch.args, { cwd, env: launch.env, detached: true });
      running.add(child);
      return child;
    },
    (child) => stopProcessTree(child, STOP_WAIT_MS).finally(() => running.delete(child)),
  );
}
