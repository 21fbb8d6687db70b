/*
 * Starts the CLI and merges its two output streams, a start failure and its end into one queue of
 * events. launchCli fills the queue from the child's callbacks while the caller iterates over it;
 * the exit event comes last and closes the queue, which ends the caller's loop.
 */
import { spawn } from "node:child_process";
import { PassThrough } from "node:stream";
import { LAUNCH_VARIABLES } from "../../processes/childEnvironment.ts";

export type CliEvent =
  | { readonly kind: "stdout" | "stderr"; readonly value: string }
  | { readonly kind: "exit"; readonly value: number };

/** Readers get every queued event, also after `close`; a push after `close` is ignored. */
export class CliEventQueue implements AsyncIterable<CliEvent> {
  /**
   * The stream holds events until someone reads them, so a reader may attach after the child has
   * begun to write.
   */
  readonly #events = new PassThrough({ objectMode: true });

  push(event: CliEvent): void {
    // Writing to an ended stream would raise an error on it.
    if (!this.#events.writableEnded) this.#events.write(event);
  }

  close(): void {
    this.#events.end();
  }

  [Symbol.asyncIterator](): AsyncIterator<CliEvent> {
    // A reader that leaves its loop early does not destroy the stream, so the remaining events can
    // still be read later.
    return this.#events.iterator({ destroyOnReturn: false });
  }
}

export interface CliLaunchRequest {
  readonly executable: string;
  readonly arguments: readonly string[];
  readonly cwd: string;
}

export interface LaunchedCli {
  readonly events: CliEventQueue;
  /** Does not wait for the exit. */
  stop(): Promise<void>;
}

export function launchCli({ executable, arguments: commandLine, cwd }: CliLaunchRequest): LaunchedCli {
  const events = new CliEventQueue();
  const child = spawn(executable, commandLine, {
    cwd,
    env: { ...process.env, ...LAUNCH_VARIABLES },
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  for (const kind of ["stdout", "stderr"] as const) {
    // With an encoding set, a character split between two chunks is held back until it is whole.
    child[kind].setEncoding("utf8").on("data", (value: string) => events.push({ kind, value }));
  }
  child.on("error", ({ message }) => events.push({ kind: "stderr", value: `CLI 启动失败：${message}` }));
  // Unlike "exit", "close" waits for both output streams to end, so no output can follow the exit
  // event. A child ended by a signal has a null code, reported as 1.
  child.on("close", (exitCode) => {
    events.push({ kind: "exit", value: exitCode ?? 1 });
    events.close();
  });
  return {
    events,
    async stop() {
      if (!child.killed) child.kill("SIGTERM");
    },
  };
}
