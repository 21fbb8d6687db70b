import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { withTimeout } from "../../../shared/async/withTimeout.ts";
import { startPowerShell } from "../../processes/powerShell.ts";

const START_TIMEOUT_MS = 8000;
const STOP_TIMEOUT_MS = 3000;
const MAX_ERRORS_LENGTH = 2000;

interface Run {
  readonly sessionId: string;
  /** Missing while an earlier program still ends. */
  child?: ChildProcessWithoutNullStreams;
  readonly ended: PromiseWithResolvers<void>;
}

export interface ListeningOptions {
  readonly sessionId: string;
  readonly script: string;
  /** Takes a line of the program's output, and returns whether it says that the program listens. */
  readonly onLine: (line: string) => boolean;
  readonly timeoutCode: string;
  /** `exit` is the exit code, or "signal"; `errors` the end of what the program complained about. */
  readonly startFailure: (exit: string, errors: string) => Error;
  /** It had listened, and nobody has ended it. */
  readonly onLost?: (exitCode: number | null) => void;
}

/**
 * A script that listens for one recording at a time. It ends at a line on its standard input, or when that
 * closes, as it does with this process.
 */
export class ListeningProgram {
  #active: Run | undefined;

  /** Settles once the script listens. The latest start or stop wins over those that still wait. */
  async start(options: ListeningOptions): Promise<void> {
    const { sessionId, startFailure, timeoutCode } = options;
    const run: Run = { sessionId, ended: Promise.withResolvers() };
    const previous = this.#active;
    this.#active = run;
    if (previous) await this.#end(previous);
    if (this.#active !== run) throw startFailure("signal", "");
    try {
      await withTimeout(this.#launch(run, options), START_TIMEOUT_MS, timeoutCode);
    } catch (failure) {
      run.child?.kill("SIGKILL");
      if (this.#active === run) this.#active = undefined;
      throw failure;
    }
  }

  async stop(sessionId: string): Promise<void> {
    const run = this.#active;
    if (run?.sessionId !== sessionId) return;
    this.#active = undefined;
    await this.#end(run);
  }

  dispose(): void {
    const run = this.#active;
    this.#active = undefined;
    run?.child?.kill("SIGKILL");
  }

  async #launch(run: Run, { script, onLine, startFailure, onLost }: ListeningOptions): Promise<void> {
    const started = Promise.withResolvers<void>();
    const lines = new LineSplitter();
    let listens = false;
    let errors = "";
    const child = startPowerShell(script, { stdio: "pipe" }) as ChildProcessWithoutNullStreams;
    run.child = child;
    child.stdin.on("error", () => undefined);
    child.stdout.setEncoding("utf8").on("data", (text: string) => {
      lines.append(text);
      for (let line = lines.next(); line !== undefined; line = lines.next()) {
        if (!onLine(line)) continue;
        listens = true;
        started.resolve();
      }
    });
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      errors = (errors + text).slice(-MAX_ERRORS_LENGTH);
    });
    child.once("error", started.reject);
    child.once("close", (exitCode) => {
      started.reject(startFailure(String(exitCode ?? "signal"), errors));
      run.ended.resolve();
      if (this.#active !== run) return;
      this.#active = undefined;
      if (listens) onLost?.(exitCode);
    });
    await started.promise;
  }

  async #end({ child, ended }: Run): Promise<void> {
    if (!child) return;
    child.stdin.end("stop\n");
    await withTimeout(ended.promise, STOP_TIMEOUT_MS, "").catch(() => child.kill("SIGKILL"));
  }
}
